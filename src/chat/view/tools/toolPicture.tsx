/*
 * Fetches a picture as a blob and draws it as a button that opens it in the lightbox. The blob
 * goes from the query's cache into an object URL, which a ref callback puts on the image and
 * revokes again. The image's own events then fill in its size in pixels or turn the view into the
 * failure text.
 */
import { useQuery } from "@tanstack/react-query";
import { useCallback, useState } from "react";
import { useTranslation } from "react-i18next";
import { useResourceLightboxStore } from "#src/files/useResourceLightboxStore.ts";
import { formatFileSize } from "#src/services/fileSize.ts";

export interface ToolPictureProps {
  name: string;
  /** The picture's address, which tells it from all others. */
  address: readonly string[];
  /** Loads the picture. Fails, or answers nothing, for one that is gone. */
  load: () => Promise<Blob | null | undefined>;
}

/** A picture that only this computer has. A press shows it as large as the window. */
export function ToolPicture({ name, address, load }: ToolPictureProps) {
  const { t } = useTranslation("chat");
  const { data, isPending } = useQuery({
    queryKey: ["tool-picture", ...address],
    // A query must not answer undefined, so a picture that is gone becomes null. It then counts as
    // loaded without data and shows the failure text.
    queryFn: async () => (await load()) ?? null,
    retry: false,
  });
  const [side, setSide] = useState("");
  const [isBroken, setBroken] = useState(false);
  // The returned function is the ref's cleanup. The callback changes only with `data`, so other
  // renders keep the object URL they have.
  const show = useCallback(
    (image: HTMLImageElement | null) => {
      if (!image || !data) return;
      const shown = URL.createObjectURL(data);
      image.src = shown;
      return () => URL.revokeObjectURL(shown);
    },
    [data],
  );
  if (isBroken || (!data && !isPending))
    return <p className="px-3 py-2 text-muted">{t("attachment.imageLoadFailed", "图片加载失败")}</p>;
  return (
    <button
      type="button"
      disabled={!data}
      aria-label={t("preview.openImage", "查看图片：{{name}}", { name })}
      title={data ? [side, formatFileSize(data.size)].filter(Boolean).join(" · ") : undefined}
      onClick={({ currentTarget }) => {
        // Without data the button is disabled, so a press finds both the image and the blob.
        const url = currentTarget.querySelector("img")!.src;
        const facts = { name, mimeType: data!.type, size: data!.size };
        useResourceLightboxStore.getState().open([{ id: url, kind: "image", url, ...facts }]);
      }}
      className="flex min-h-24 min-w-24 cursor-zoom-in items-center justify-center"
    >
      {data && (
        <img
          ref={show}
          alt={name}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            setSide(`${naturalWidth} × ${naturalHeight}`)
          }
          onError={() => setBroken(true)}
          className="max-h-80 max-w-full animate-fade-in object-contain"
        />
      )}
    </button>
  );
}
