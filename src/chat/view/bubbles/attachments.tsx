/*
 * Shows a file attached to a message as a picture or as a chip with its name, and lets it be
 * dragged as a copy. Opening and dragging both depend on a file id; an attachment with only an
 * address can be seen but not opened. A picture starts with the address that came with the message
 * and asks the storage service for another one when that is missing or fails to load.
 */
import { useQuery } from "@tanstack/react-query";
import { File, ImageOff } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { MessageAttachment } from "#protocol/agent/messages.ts";
import { STORAGE } from "#protocol/api/storage.ts";
import { writeAttachmentDragData } from "#src/chat/runtime/dragData.ts";
import { serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { apiService } from "#src/services/api.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { Chip } from "#src/ui/chips.tsx";

export interface AttachmentProps {
  attachment: MessageAttachment;
  tabScopeKey: string | null;
}

/** A file that went with a message. Dragged to the composer, it goes with the next one, too. */
export function Attachment(props: AttachmentProps) {
  const { attachment } = props;
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- at the keyboard it opens as a tab, which the composer's menu offers
    <div
      className="flex max-w-full min-w-0"
      draggable={Boolean(attachment.file_id)}
      onDragStart={({ dataTransfer }) => {
        // selected text can be dragged from anywhere
        if (!attachment.file_id) return;
        writeAttachmentDragData(dataTransfer, attachment);
        dataTransfer.effectAllowed = "copy";
      }}
    >
      <AttachmentLook {...props} />
    </div>
  );
}

/** A picture shows itself, all others their names. */
function AttachmentLook({ attachment, tabScopeKey }: AttachmentProps) {
  const open = openerOf(attachment, tabScopeKey);
  // A picture needs an address or an id to fetch one with. An image that has neither falls through
  // to the chip.
  if (attachment.type === "image" && (attachment.url || attachment.file_id))
    return <AttachedPicture attachment={attachment} open={open} />;
  // A size of 0 gives false here, so the chip shows no size instead of an empty one.
  return (
    <Chip
      icon={<File aria-hidden />}
      label={attachment.filename}
      trailing={attachment.size > 0 && formatFileSize(attachment.size)}
      {...(open && { onPress: open })}
    />
  );
}

function AttachedPicture({
  attachment,
  open,
}: {
  attachment: MessageAttachment;
  open?: (() => void) | undefined;
}) {
  const { t } = useTranslation("chat");
  const { filename, file_id: fileId, url, preview_url } = attachment;
  // Holds the address that failed and not just a flag, so a failure counts only against that
  // address and a different one still gets its try.
  const [failed, setFailed] = useState<string>();
  // The smaller claim comes first: the preview if there is one, else the full address. An empty
  // string counts as missing.
  const given = preview_url || url;
  // addresses of stored files hold for a while only
  const isExpired = Boolean(fileId) && (!given || failed === given);
  // Runs only while the given address is of no use. The answer never goes stale, so another
  // picture with the same file id takes it from the cache.
  const { data: stored } = useQuery({
    queryKey: ["stored-file", fileId],
    // The id is certain here, since isExpired is false without one.
    queryFn: () => apiService.call(STORAGE.FILE(fileId!)),
    enabled: isExpired,
    staleTime: Number.POSITIVE_INFINITY,
  });
  // If "a" was given and fails, failed becomes "a", isExpired turns true and the address comes
  // from storage. Until that answer arrives the address is undefined and the frame below stays
  // empty.
  const address = isExpired ? stored?.access_url : given;
  // Without a file id there is nothing to fall back on, so a given address that fails ends here at
  // once.
  if (address && failed === address)
    return (
      <Chip
        icon={<ImageOff aria-hidden />}
        label={filename}
        trailing={t("attachment.imageLoadFailed", "图片加载失败")}
      />
    );
  return (
    <button
      type="button"
      disabled={!open}
      onClick={open}
      title={filename}
      aria-label={t("preview.openImage", "查看图片：{{name}}", { name: filename })}
      className="flex min-h-24 min-w-30 items-center justify-center overflow-hidden rounded-card border border-line bg-sunken"
    >
      {address && (
        <img
          src={address}
          alt=""
          loading="lazy"
          draggable={false}
          onError={() => setFailed(address)}
          className="max-h-60 max-w-80 animate-fade-in object-contain"
        />
      )}
    </button>
  );
}

/**
 * Returns undefined instead of a function that does nothing, so callers can leave out the press
 * handler or disable the button.
 */
function openerOf({ file_id, filename }: MessageAttachment, tabScopeKey: string | null) {
  if (!file_id) return undefined;
  const link = serializeSelfFormat({ type: "file", id: file_id, meta: { title: filename } });
  return () => void openResourceUrlInSpace(link, tabScopeKey);
}
