/*
 * Draws the blocks of an answer that stand for a picture, a document, a film or file, or a cited
 * source. Each view gets its block untyped, so fields go through `text`, `isRecord` or a type
 * check before they are shown or passed on. `BlockImage` only works out an address and leaves the
 * drawing to `RichImageCard`, which also serves pictures handed over by an agent. The other views
 * map their fields onto a `Chip` or a `MessageAttachmentView`. The one piece of state is whether a
 * stored picture failed to load.
 */
import { FileText, ImageOff, Quote } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { isRecord, text } from "#src/bridge/values.ts";
import { writeAttachmentDragData } from "#src/chat/runtime/dragData.ts";
import type { EntryViewProps } from "#src/chat/runtime/entryViews.ts";
import { toLocalFileUrl } from "#src/files/localFileUrl.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { Chip } from "#src/ui/chips.tsx";
import { LargerAtPress, Picture } from "#src/ui/picture.tsx";
import { MessageAttachmentView } from "../bubbles/messageAttachmentView.tsx";
import { isOpenable } from "../tools/webAddress.ts";
import type { Payload } from "./resultLink.ts";

/** A picture that an agent hands over: a stored one, or one of the web, which the person lets in. */
export function RichImageCard({ payload, fallback }: { payload: Payload; fallback?: ReactNode }) {
  const { t } = useTranslation("chat");
  // Set only by the stored picture's `onError` and never set back, so a card that failed keeps its
  // fallback until it is mounted anew.
  const [isBroken, setBroken] = useState(false);
  const fileId = text(payload["file_id"]);
  const url = text(payload["access_url"]) ?? text(payload["url"]);
  const caption = text(payload["caption"]);
  // The first non-empty text wins, so a picture with only a caption is named by it. The name is
  // also the alt text and the filename in a drag.
  const name =
    [payload["filename"], payload["alt_text"], payload["title"], caption, payload["summary"]]
      .map(text)
      .find(Boolean) ?? "";
  if (isBroken || (!fileId && (!url || url.startsWith("norvane://"))))
    return (
      fallback ?? (
        <Chip
          icon={<ImageOff aria-hidden />}
          label={name || t("blockTimeline.image.unavailable", "图片暂不可用")}
        />
      )
    );
  // A stored picture goes before an address: with both `file_id` and `url`, the `url` is not used.
  const stored = fileId && `norvane-file://asset/${fileId}`;
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- who has no pointer saves and attaches it
    <figure
      draggable={Boolean(fileId)}
      onDragStart={({ dataTransfer }) => {
        // A drag that begins on a child bubbles up to the figure even when the figure itself is
        // not draggable, and without a stored file there is nothing to attach.
        if (!fileId) return;
        const [mime, size] = [text(payload["mime_type"]) ?? "image/png", payload["file_size"]];
        writeAttachmentDragData(dataTransfer, {
          type: "image",
          filename: name || "image",
          mime_type: mime,
          size: typeof size === "number" ? size : 0,
          file_id: fileId,
        });
        dataTransfer.effectAllowed = "copy";
      }}
    >
      {stored ? (
        <LargerAtPress
          src={toLocalFileUrl(stored)}
          address={stored}
          alt={name}
          onError={() => setBroken(true)}
          className="max-h-120 max-w-full rounded-card"
        />
      ) : (
        <Picture src={url!} alt={name} />
      )}
      {caption && <figcaption className="mt-1 text-sm text-muted">{caption}</figcaption>}
    </figure>
  );
}

/** A picture that a model has made, with its bytes or its address. */
export function BlockImage({ entry: { block } }: EntryViewProps) {
  // The cast drops the block's own type, so nothing read from `fields` is known to be a string
  // yet.
  const fields = block as unknown as Payload;
  const source = isRecord(fields["source"]) ? fields["source"] : {};
  const data = text(source["data"]);
  // Bytes go before an address: `media_type` "image/jpeg" with `data` "AAAA" gives
  // "data:image/jpeg;base64,AAAA". Without bytes, the source's `url` is tried before the block's.
  const url = data
    ? `data:${text(source["media_type"]) ?? "image/png"};base64,${data}`
    : (text(source["url"]) ?? fields["url"]);
  const file_id = text(source["file_id"]) ?? fields["file_id"];
  // The spread comes first so that the `url` and `file_id` worked out here replace the block's
  // own.
  return <RichImageCard payload={{ ...fields, url, file_id }} />;
}

/**
 * Shows title and context as a label only: the chip gets no `onPress`, so the document cannot be
 * opened from it.
 */
export function BlockDocument({ entry: { block } }: EntryViewProps) {
  const { t } = useTranslation("chat");
  const { title, context } = block as unknown as Payload;
  return (
    <Chip
      icon={<FileText aria-hidden />}
      label={text(title) ?? t("blockTimeline.document.untitled", "文档")}
      trailing={text(context)}
    />
  );
}

/** A film or file that stands in the answer itself. */
export function FileEntry({ entry: { block }, messageId, sessionId, tabScopeKey }: EntryViewProps) {
  const { t } = useTranslation("chat");
  const fields = block as unknown as Payload;
  const { file_id: fileId, url, preview_url: preview, size } = fields;
  // The three optional keys are left out altogether when they hold no text, instead of being
  // present as undefined. A size that is not a number becomes 0.
  const attachment = {
    type: block.type,
    filename:
      text(fields["filename"]) ?? text(fields["title"]) ?? t("blockTimeline.document.untitled", "文档"),
    mime_type: text(fields["mime_type"]) ?? "",
    size: typeof size === "number" ? size : 0,
    ...(text(fileId) && { file_id: text(fileId)! }),
    ...(text(url) && { url: text(url)! }),
    ...(text(preview) && { preview_url: text(preview)! }),
  };
  return (
    <MessageAttachmentView
      attachment={attachment}
      message={{ id: messageId, sessionId }}
      tabScopeKey={tabScopeKey}
    />
  );
}

/** A source from which the words before it are taken. */
export function SourceRefChip({ entry: { block }, tabScopeKey }: EntryViewProps) {
  const { t } = useTranslation("chat");
  const { snapshot, ref_kind: kind } = block as unknown as Payload;
  const source = isRecord(snapshot) ? snapshot : {};
  // The order is the preference, and empty texts are passed over: a `title` of "" with a `url`
  // labels the chip with the `url`.
  const name = ["title", "url", "doc_id", "table_id", "file_path", "memo_id"]
    .map((field) => text(source[field]))
    .find(Boolean);
  // Read apart from the name, since a chip labelled by its title still opens the `url`. An address
  // that `isOpenable` turns down leaves the chip without `onPress`.
  const address = text(source["url"]);
  return (
    <Chip
      icon={<Quote aria-hidden />}
      label={name ?? t("blockTimeline.sourceRef.unknownTitle", "引用源")}
      trailing={text(kind)}
      {...(address &&
        isOpenable(address) && { onPress: () => void openResourceUrlInSpace(address, tabScopeKey) })}
    />
  );
}
