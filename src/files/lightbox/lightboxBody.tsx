/*
 * Chooses how a thing is shown by its kind, after asking first where loading it would reach
 * another server unbidden. Pictures, players and widgets get the item and load by themselves.
 * Texts and documents go through the bytes frame, which fetches the content and passes it to a
 * format from the preview registry. What no format can draw ends as a card with its name and
 * facts.
 */
import { File, Globe } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { formatFileSize } from "#src/services/fileSize.ts";
import { Button } from "#src/ui/button.tsx";
import { MediaView } from "../formats/mediaView.tsx";
import { TEXT_BYTES_TO_READ } from "../formats/readText.ts";
import { localFilePreviewRegistry } from "../previewFormats.ts";
import { resolvePreviewKind } from "../previewKinds.ts";
import type { LightboxResource } from "../useResourceLightboxStore.ts";
import { LightboxBytesFrame } from "./bytesFrame.tsx";
import { displayAddressOf, isForeign } from "./displayAddress.ts";
import { LightboxImageView } from "./imageView.tsx";
import { LightboxNotice } from "./notice.tsx";
import type { LightboxImagePan } from "./useLightboxImagePan.ts";
import { LightboxWidgetPreview } from "./widgetPreview.tsx";

export interface LightboxResourceBodyProps {
  item: LightboxResource;
  scale: number;
  pan: LightboxImagePan;
  /** Whether the person has pressed on this very thing: it may load from wherever it lies. */
  isChosen: boolean;
}

/** What shows of a thing, by its kind. */
export function LightboxResourceBody({ item, scale, pan, isChosen }: LightboxResourceBodyProps) {
  // Only the first value of isChosen counts, and a yes given here lasts as long as the component.
  // The caller therefore needs a key for each thing, or permission for one would carry over to the
  // next.
  const [isAllowed, setAllowed] = useState(isChosen);
  if (!isAllowed && isForeign(item)) return <AskFirst item={item} onAllow={() => setAllowed(true)} />;
  switch (item.kind) {
    case "image":
      return <LightboxImageView item={item} scale={scale} pan={pan} />;
    case "video":
    case "audio":
      return <MediaView kind={item.kind} address={displayAddressOf(item)} name={item.name} isInDark />;
    case "widget":
      return <LightboxWidgetPreview item={item} scale={scale} />;
    case "txt":
    case "json":
    case "md":
    case "csv":
      return <LightboxTextPreview item={item} />;
    // PDF and office kinds come here, and so does the plain file kind, whose name may still tell
    // more.
    default:
      return <ViewedBody item={item} />;
  }
}

/** Going on to the next thing says nothing about where it comes from. */
function AskFirst({ item, onAllow }: { item: LightboxResource; onAllow: () => void }) {
  const { t } = useTranslation("chat");
  // Null for an address that can't be parsed, which leaves the host undefined instead of throwing
  // as the constructor would.
  const host = URL.parse(item.url)?.host;
  return (
    <LightboxNotice
      icon={<Globe />}
      title={item.name}
      description={t("preview.fromElsewhere", "来自 {{host}}。加载时，对方会知道有人在查看", { host })}
      action={<Button onClick={onAllow}>{t("preview.load", "加载")}</Button>}
    />
  );
}

/** A text as it reads, by its name; one that says nothing of its kind gets an ending. */
function LightboxTextPreview({ item }: { item: LightboxResource }) {
  // The name must lead to the same kind the item already has. A txt item called "all" is read as
  // "all.txt", while "notes.md" of kind md keeps its name. The ending matters because the format
  // gets only the bytes and a file name.
  const isNamed = resolvePreviewKind({ filename: item.name })?.previewKind === item.kind;
  const fileName = isNamed ? item.name : `${item.name}.${item.kind}`;
  const format = localFilePreviewRegistry.getByFileType("text");
  return (
    <LightboxBytesFrame key={item.id} item={item} beginning={TEXT_BYTES_TO_READ}>
      {(data) => format?.renderBinaryPreview?.({ data, fileName, className: "min-h-0 flex-1" })}
    </LightboxBytesFrame>
  );
}

/** PDF and office files, also those of older programs, which have no kind of their own. */
function ViewedBody({ item }: { item: LightboxResource }) {
  const formats = localFilePreviewRegistry;
  // The general file kind says nothing about the format, so there the name decides; any other kind
  // is looked up directly.
  const format = item.kind === "file" ? formats.getByPath(item.name) : formats.getByFileType(item.kind);
  // Without a limit there is no preview either: a format has to say how many bytes it can take
  // before a whole file is fetched for it.
  if (!format?.renderBinaryPreview || !format.maxBinaryPreviewBytes) return <LightboxFileCard item={item} />;
  return (
    <LightboxBytesFrame key={item.id} item={item} maxBytes={format.maxBinaryPreviewBytes}>
      {(data) => format.renderBinaryPreview?.({ data, fileName: item.name, className: "min-h-0 flex-1" })}
    </LightboxBytesFrame>
  );
}

function LightboxFileCard({ item }: { item: LightboxResource }) {
  // A missing type and an unknown size both drop out, so no dot is left standing alone. A size of
  // 0 is known and still goes to the formatter.
  const facts = [item.mimeType, item.size !== undefined && formatFileSize(item.size)].filter(Boolean);
  return <LightboxNotice icon={<File />} title={item.name} description={facts.join(" · ")} item={item} />;
}
