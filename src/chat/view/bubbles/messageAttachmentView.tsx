/*
 * Shows a file attached to a message as a picture, a film or a named chip, with a preview on
 * press, dragging, and a context menu. The menu, the dragging and the download button need a
 * stored file, that is, an attachment with a file id. The preview goes by the resource made from
 * the attachment, so it can exist on other terms. Pictures and films begin with the address that
 * came with the message and turn to the storage service when it is missing or fails.
 */
import { useQuery } from "@tanstack/react-query";
import { CirclePlay, Copy, Download, ExternalLink, File, ImageOff, PanelRight } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import type { MessageAttachment } from "#protocol/agent/messages.ts";
import { STORAGE } from "#protocol/api/storage.ts";
import { writeAttachmentDragData } from "#src/chat/runtime/dragData.ts";
import {
  openStoredFile,
  openStoredFileOutside,
  saveStoredFile,
  type StoredFile,
} from "#src/opening/storedFiles.ts";
import { copyStoredImage } from "#src/files/copyImage.ts";
import { resourceFromAttachment, useResourceLightboxStore } from "#src/files/useResourceLightboxStore.ts";
import { apiService } from "#src/services/api.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { labelled } from "#src/services/phrases.ts";
import { Chip } from "#src/ui/chips.tsx";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";

export interface MessageAttachmentViewProps {
  attachment: MessageAttachment;
  /** The message with which the attachment went. */
  message: { id: string; sessionId: string };
  tabScopeKey: string | null;
}

/** A file that went with a message. Dragged to the composer, it goes with the next one, too. */
export function MessageAttachmentView(props: MessageAttachmentViewProps) {
  const { attachment, tabScopeKey } = props;
  // Serves as the open state and the place in one: null means closed, and coordinates mean open at
  // that point.
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  // Undefined for an attachment without a file id. The element then can't be dragged, and a right
  // click on it brings the browser's usual menu.
  const stored = storedFileOf(attachment);
  const openMenu = (event: MouseEvent) => {
    // Without this the browser's own menu would open along with the one drawn here.
    event.preventDefault();
    setMenu({ x: event.clientX, y: event.clientY });
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- at the keyboard it opens as a tab, which the composer's menu offers
    <div
      className="flex max-w-full min-w-0"
      draggable={Boolean(stored)}
      {...(stored && { onContextMenu: openMenu })}
      onDragStart={({ dataTransfer }) => {
        // selected text can be dragged from anywhere
        if (!attachment.file_id) return;
        writeAttachmentDragData(dataTransfer, attachment);
        // The drag offers a copy only, never a move, as the attachment stays with its message.
        dataTransfer.effectAllowed = "copy";
      }}
    >
      <AttachmentLook {...props} />
      {stored && (
        <StoredFileMenu
          file={stored}
          onCopy={
            attachment.type === "image"
              ? () => void copyStoredImage(stored.fileId, attachment.mime_type)
              : undefined
          }
          tabScopeKey={tabScopeKey}
          position={menu}
          onClose={() => setMenu(null)}
        />
      )}
    </div>
  );
}

interface StoredFileMenuProps {
  /**
   * Holds the id and the name, which is all that the menu's actions are given about the file.
   */
  file: StoredFile;
  /** Copies a picture. */
  onCopy: (() => void) | undefined;
  tabScopeKey: string | null;
  /**
   * Where the menu opens, in coordinates of the viewport; null keeps it closed.
   */
  position: { x: number; y: number } | null;
  onClose: () => void;
}

/**
 * Stays mounted while it is closed, and only the position opens it. The copy entry is undefined
 * for anything but a picture, so the list handed to ContextMenuEntries can have a gap at its end.
 */
function StoredFileMenu({ file, onCopy, tabScopeKey, position, onClose }: StoredFileMenuProps) {
  const { t } = useTranslation("chat");
  return (
    <ContextMenu open={position !== null} anchorPosition={position} onClose={onClose}>
      <ContextMenuEntries
        entries={[
          {
            label: t("card.openFile.previewInWorkbench", "在此预览"),
            icon: <PanelRight />,
            onSelect: () => openStoredFile(file, tabScopeKey),
          },
          {
            label: t("card.openFile.openWithDefault", "用系统默认应用打开"),
            icon: <ExternalLink />,
            onSelect: () => void openStoredFileOutside(file),
          },
          {
            label: t("context:file.saveAs", "另存为…"),
            icon: <Download />,
            onSelect: () => void saveStoredFile(file),
          },
          onCopy && {
            label: t("common:imagePreview.copy", "复制图片"),
            icon: <Copy />,
            onSelect: onCopy,
          },
        ]}
      />
    </ContextMenu>
  );
}

/** A picture shows itself, a film its first picture, all others their names. */
function AttachmentLook({ attachment, message }: MessageAttachmentViewProps) {
  const { t } = useTranslation("chat");
  const stored = storedFileOf(attachment);
  // Made with the message's id, and its own id is what picks it out among the conversation's other
  // resources when the preview opens.
  const shown = resourceFromAttachment(attachment, message.id);
  // Falsy if no resource can be made from the attachment. The picture button is then disabled and
  // the chip gets no press handler.
  const open =
    shown &&
    (() => {
      // Read at the moment of the press, so the component doesn't subscribe to the store and isn't
      // drawn again when the preview changes.
      const preview = useResourceLightboxStore.getState();
      // with everything else that the conversation holds
      const isAmongOthers = preview.openFromMessage(message.sessionId, message.id, { resourceId: shown.id });
      // The fallback for when the conversation's resources don't include this one: the preview
      // opens with this single file.
      if (!isAmongOthers) preview.open([shown]);
    });
  const isSeen = attachment.type === "image" || attachment.type === "video";
  // Needs an address or an id with which to ask for one. A picture or film that has neither shows
  // as a chip with its name.
  if (isSeen && (attachment.url || attachment.file_id))
    return <AttachedPicture attachment={attachment} open={open} />;
  // The size is left out when it is 0, and the download button when there is no file id, so the
  // trailing part can be empty.
  return (
    <Chip
      icon={<File aria-hidden />}
      label={attachment.filename}
      trailing={
        <span className="flex items-center gap-1.5">
          {attachment.size > 0 && formatFileSize(attachment.size)}
          {stored && (
            <button
              type="button"
              title={t("input.download")}
              aria-label={labelled(t("input.download"), attachment.filename)}
              onClick={() => void saveStoredFile(stored)}
              className="hover:text-foreground"
            >
              <Download aria-hidden />
            </button>
          )}
        </span>
      }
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
  const isVideo = attachment.type === "video";
  // The address that failed, not a flag: a new address is tried even though an earlier one didn't
  // load.
  const [failed, setFailed] = useState<string>();
  // The order differs by kind. The address of a film goes into a video element, so the film itself
  // comes before its preview, while a picture takes the preview first. With only one of the two
  // present, both kinds use that one.
  const given = isVideo ? url || preview_url : preview_url || url;
  // addresses of stored files hold for a while only
  const isExpired = Boolean(fileId) && (!given || failed === given);
  // Asks only while the given address is missing or has failed, and keeps the answer for good. The
  // key holds just the file id, so several views of one file share a single answer.
  const { data: stored, isError } = useQuery({
    queryKey: ["stored-file", fileId],
    // isExpired can't be true without a file id, so the id is present whenever this runs on its
    // own.
    queryFn: () => apiService.call(STORAGE.FILE(fileId!)),
    enabled: isExpired,
    staleTime: Number.POSITIVE_INFINITY,
  });
  // A given "a" that fails sets failed to "a"; that makes isExpired true, and the address is taken
  // from storage. While that request runs there is no address, and the button below shows as an
  // empty frame.
  const address = isExpired ? stored?.access_url : given;
  // A failed request leaves no address to compare with, so isError has to be checked by itself;
  // otherwise the empty frame would stay for good.
  if (isError || (address && failed === address))
    return (
      <Chip
        icon={<ImageOff aria-hidden />}
        label={filename}
        trailing={
          isVideo
            ? t("attachment.videoLoadFailed", "视频加载失败")
            : t("attachment.imageLoadFailed", "图片加载失败")
        }
      />
    );
  // The minimum size keeps a place for the picture before it has loaded. The button holds no
  // readable text, so its label carries the file's name.
  return (
    <button
      type="button"
      disabled={!open}
      onClick={open}
      title={filename}
      aria-label={
        isVideo
          ? labelled(t("preview.openVideoShort", "查看视频"), filename)
          : t("preview.openImage", "查看图片：{{name}}", { name: filename })
      }
      className="relative flex min-h-24 min-w-30 items-center justify-center overflow-hidden rounded-card border border-line bg-sunken"
    >
      {address && isVideo && (
        <>
          <video
            src={address}
            muted
            preload="metadata"
            onError={() => setFailed(address)}
            className="max-h-60 max-w-80 object-contain"
          />
          <CirclePlay size={36} aria-hidden className="absolute rounded-full bg-raised/80" />
        </>
      )}
      {address && !isVideo && (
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
 * The one test for whether a file is stored. An empty id counts as none, just like a missing one.
 */
const storedFileOf = ({ file_id, filename }: MessageAttachment): StoredFile | undefined =>
  file_id ? { fileId: file_id, name: filename } : undefined;
