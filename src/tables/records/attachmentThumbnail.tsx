import { type ReactNode, useState } from "react";
import type { AttachmentReference } from "#protocol/tables/model.ts";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { resolvePreviewKind } from "#src/files/previewKinds.ts";
import { AttachmentApiService as api, type AttachmentPlace } from "./files/attachmentApi.ts";

const isPicture = ({ name, url, mime_type: mimeType }: AttachmentReference) =>
  resolvePreviewKind({ mimeType, filename: name, url })?.previewKind === "image";

/** The one of several files that a card shows. */
export const pictureAmong = (files: readonly AttachmentReference[]): AttachmentReference | undefined =>
  files.find((file) => isPicture(file) || file.lgThumbnailUrl || file.thumbnail_url);

interface AttachmentThumbnailProps {
  file: AttachmentReference;
  place: AttachmentPlace;
  /** Whether the picture is as wide as a card. */
  isLarge?: boolean;
  /** Where no picture is to be had; by default the file's sign. */
  fallback?: ReactNode;
}

/** A small picture of the file, or its sign. */
export function AttachmentThumbnail({ file, place, isLarge = false, fallback }: AttachmentThumbnailProps) {
  const { name, url } = file;
  const whole = isPicture(file) ? url : undefined;
  const stored = isLarge
    ? (file.lgThumbnailUrl ?? whole ?? file.thumbnail_url)
    : (file.smThumbnailUrl ?? file.thumbnail_url ?? file.preview_url ?? whole);
  /** A fresh address of the picture; empty when there is none to be had. */
  const [fresh, setFresh] = useState<string>();
  const source = fresh ?? stored;
  if (!source) return fallback ?? <FileIcon name={name} />;
  return (
    <img
      src={source}
      alt=""
      draggable={false}
      loading="lazy"
      className="size-full object-cover dark:brightness-[0.88]"
      onError={() => {
        // the address in the cell holds for a while only
        if (fresh !== undefined || !isPicture(file)) return setFresh("");
        void api.resolveAccessUrl(place, file).then(setFresh, () => setFresh(""));
      }}
    />
  );
}
