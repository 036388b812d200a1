/*
 * Shows what goes with the next message as a row of chips, context references first and then
 * attachments, both read from the composer's content for one `scopeKey`. Both kinds end in
 * `AttachedChip`, which draws the sign, label, remark and remove button and knows nothing of
 * uploads. `ComposerAttachmentChip` turns an attachment's status into those parts and decides what
 * a press does. Removing changes the composer's content, and the row follows from there.
 */
import { CircleAlert, FileText, X } from "lucide-react";
import { type ReactNode, useCallback } from "react";
import { useTranslation } from "react-i18next";
import { snapshotIn } from "#protocol/agent/pictures.ts";
import { removeAttachment, retryUpload } from "#src/chat/runtime/chatAttachments.ts";
import { changeComposer, useComposerContent } from "#src/chat/runtime/composerState.ts";
import { blockFromContextRef } from "#src/chat/runtime/contextReferences.ts";
import type { ChatAttachment, ComposerContextRef } from "#src/chat/runtime/types.ts";
import { SlideSnapshot } from "#src/chat/view/slideSnapshot.tsx";
import { openerOfReference } from "#src/chat/view/openReference.ts";
import { tryOpenPreviewableDirectUrl } from "#src/files/openPreview.ts";
import { resolveTabScopeSpaceId } from "#src/opening/tabScopes.ts";
import { openStoredFile } from "#src/opening/storedFiles.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { labelled, listed } from "#src/services/phrases.ts";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { Spoken } from "#src/ui/spoken.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { ContextRefIcon } from "../view/contextRefIcon.tsx";

/** What goes with the next message: files, and what the person points the agent to. */
export function ComposerParts({ scopeKey }: { scopeKey: string }) {
  const attachments = useComposerContent(scopeKey, (content) => content.attachments);
  const contextRefs = useComposerContent(scopeKey, (content) => content.contextRefs);
  const spaceId = resolveTabScopeSpaceId(scopeKey);
  // In the order of the chips, so what is spoken matches what is seen.
  const names = [...contextRefs.map(({ label }) => label), ...attachments.map(({ filename }) => filename)];
  // Filters the content as it is at the moment of the change, not the list of this render, so two
  // quick removals don't undo each other.
  const removeRef = (id: string) =>
    changeComposer(scopeKey, (content) => ({
      ...content,
      contextRefs: content.contextRefs.filter((ref) => ref.id !== id),
    }));
  const parts = names.length > 0 && (
    <ul className="flex flex-wrap gap-1.5 px-3 pt-2.5">
      {contextRefs.map((ref) => (
        <AttachedChip
          key={ref.id}
          sign={<ContextRefIcon type={ref.type} />}
          label={ref.label}
          explanation={explanationOf(ref)}
          remark={ref.spaceId !== spaceId && ref.spaceName && `· ${ref.spaceName}`}
          onPress={openerOfReference(ref, scopeKey)}
          onRemove={() => removeRef(ref.id)}
        />
      ))}
      {attachments.map((attachment) => (
        <ComposerAttachmentChip
          key={attachment.id}
          attachment={attachment}
          scopeKey={scopeKey}
          onRemove={() => removeAttachment(scopeKey, attachment.id)}
        />
      ))}
    </ul>
  );
  // `Spoken` stands outside `parts` and so stays mounted while the row is empty. Its key makes a
  // new one for another scope, so nothing is carried over from the last composer.
  return (
    <>
      <Spoken key={scopeKey} words={listed(names)} />
      {parts}
    </>
  );
}

/**
 * A snapshot is shown as a picture; without one the preview is used, and the label only when there
 * is no preview at all. An empty preview stays empty, as `??` passes over null and undefined
 * alone.
 */
function explanationOf(ref: ComposerContextRef): ReactNode {
  const block = blockFromContextRef(ref);
  const snapshot = block && snapshotIn(block);
  return snapshot ? <SlideSnapshot address={snapshot} /> : (ref.preview ?? ref.label);
}

interface ComposerAttachmentChipProps {
  attachment: ChatAttachment;
  scopeKey: string;
  onRemove: () => void;
}

/**
 * The status decides nearly everything here. A failed upload whose file is still at hand is
 * retried by a press; otherwise a press opens the stored file if there is a `fileId`, and without
 * one the chip can't be pressed.
 */
function ComposerAttachmentChip({ attachment, scopeKey, onRemove }: ComposerAttachmentChipProps) {
  const { t } = useTranslation("chat");
  const { id, filename, size, status, fileId, uploadProgress = 0, error } = attachment;
  const isPicture = attachment.type === "image";
  // Progress is a fraction: 0.426 shows as 43%, and a missing value counts as 0.
  const percent = Math.round(uploadProgress * 100);
  const isOnItsWay = status === "uploading" || status === "pending";
  // Only an attachment that still holds its `file` has something to send again. One without it
  // shows the failure but offers no retry.
  const canRetry = status === "error" && attachment.file !== undefined;
  // An error's own words go before progress and size. The same line serves the tooltip and the
  // screen reader's description.
  const details =
    error ??
    (isOnItsWay ? t("input.uploadingProgress", "上传中 {{percent}}%", { percent }) : formatFileSize(size));
  const open = () => {
    // `onPress` hands this over only with a `fileId`; the check also tells the types so for the
    // lines below.
    if (!fileId) return;
    const facts = { filename, mimeType: attachment.mimeType, fileId, size };
    const isShown = tryOpenPreviewableDirectUrl(`norvane-file://asset/${fileId}`, facts);
    // its tab says what else can be done with it
    if (!isShown) openStoredFile({ fileId, name: filename }, scopeKey);
  };
  // The order matters: a picture on its way shows the spinner and a failed one the warning, so the
  // small picture appears only after both are ruled out.
  const sign = () => {
    if (isOnItsWay) return <Spinner size={14} />;
    if (status === "error") return <CircleAlert size={14} />;
    return isPicture ? (
      <Picture attachment={attachment} className="-ml-1 size-5 rounded-[4px] object-cover" />
    ) : (
      <FileText size={14} />
    );
  };
  return (
    <AttachedChip
      sign={sign()}
      label={filename}
      isFailed={status === "error"}
      remark={isOnItsWay ? `${percent}%` : canRetry && t("common:retry")}
      onPress={canRetry ? () => retryUpload(id) : fileId ? open : undefined}
      explanation={
        <>
          {isPicture && (
            <Picture attachment={attachment} className="mb-1 max-h-48 max-w-full rounded-[4px]" />
          )}
          {filename}
          <br />
          {details}
        </>
      }
      description={details}
      onRemove={onRemove}
    />
  );
}

export interface AttachedChipProps {
  sign: ReactNode;
  label: string;
  /**
   * False is allowed so that a caller can write `condition && text`; false and an empty text both
   * leave the remark out.
   */
  remark?: string | false | undefined;
  explanation?: ReactNode;
  /** What a screen reader says in place of an explanation that isn't a text alone. */
  description?: string;
  isFailed?: boolean;
  /**
   * Without it the name is plain text instead of a button, and only the remove button can be
   * pressed.
   */
  onPress?: (() => void) | undefined;
  onRemove: () => void;
}

/** An attachment that goes with the next message, by its name. */
export function AttachedChip({
  sign,
  label,
  remark,
  explanation = label,
  description,
  isFailed = false,
  onPress,
  onRemove,
}: AttachedChipProps) {
  const { t } = useTranslation("chat");
  const name = (
    <>
      {sign}
      <span className="truncate">{label}</span>
      {remark && <span className="max-w-24 truncate tabular-nums">{remark}</span>}
    </>
  );
  // `min-w-0` lets the name shrink below its full width; without it a long label would push the
  // remove button out instead of being cut short.
  const look = "flex min-w-0 items-center gap-1.5 pl-2 [&_svg]:shrink-0";
  return (
    <li
      className={cx(
        "flex h-6 max-w-60 items-center rounded-control border text-sm",
        isFailed ? "border-danger/45 text-danger" : "border-line text-muted",
      )}
    >
      <Tooltip content={explanation}>
        {onPress ? (
          <button
            type="button"
            {...{ "aria-description": description }}
            onClick={onPress}
            className={cx(look, "hover:text-foreground")}
          >
            {name}
          </button>
        ) : (
          <span className={look}>{name}</span>
        )}
      </Tooltip>
      <button
        type="button"
        aria-label={labelled(t("input.remove", "移除"), label)}
        onClick={onRemove}
        className="flex size-6 shrink-0 items-center justify-center hover:text-foreground"
      >
        <X size={12} />
      </button>
    </li>
  );
}

/** A picture from this window's own copy, else from storage. */
function Picture({ attachment: { file, remoteUrl }, ...rest }: PictureProps) {
  // React calls this with the image and runs the returned function when the image leaves or `show`
  // changes. `useCallback` ties that to `file`: a new function in each render would make and
  // revoke an address every time.
  const show = useCallback(
    (image: HTMLImageElement | null) => {
      // Without a file of its own the image takes `remoteUrl` from the `src` below.
      if (!image || !file) return undefined;
      const address = URL.createObjectURL(file);
      image.src = address;
      return () => {
        // The image lets go of the address before it is revoked. Revoking is needed, since an
        // object URL otherwise keeps the file in memory as long as the document lives.
        image.removeAttribute("src");
        URL.revokeObjectURL(address);
      };
    },
    [file],
  );
  // With a file, `src` is left to `show`, so `remoteUrl` isn't loaded as well.
  return <img ref={show} src={file ? undefined : remoteUrl} alt="" {...rest} />;
}

interface PictureProps {
  attachment: ChatAttachment;
  className: string;
}
