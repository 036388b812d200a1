/*
 * Turns what is dropped on a conversation into references and attachments of its composer. A drag
 * is matched to one known data type, and a table leads from this type to the function that takes
 * it, so the hint during the drag and the handling of the drop rest on the same match. Drags from
 * within the app are parsed from their data, and unreadable data is told in a toast. Files from
 * the system are read through the browser's drag items, with folders kept apart.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { addFiles, addStoredFile } from "#src/chat/runtime/chatAttachments.ts";
import {
  ATTACHMENT_DRAG_TYPE,
  CONTEXT_DRAG_TYPE,
  DRAWING_DRAG_TYPE,
  SELECTION_DRAG_TYPE,
} from "#src/chat/runtime/constants.ts";
import {
  parseChatAttachmentDragData,
  parseContextDragData,
  parseDrawingDragData,
  parseSelectionDragData,
} from "#src/chat/runtime/dragData.ts";
import i18n from "#src/services/i18n.ts";
import { DropZone } from "#src/ui/dropZone.tsx";
import { toast } from "#src/ui/toast.tsx";
import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import { addDroppedFolder, type DropPlace } from "./references/droppedFolder.ts";

export interface ComposerDropZoneProps extends DropPlace {
  className?: string;
  children: ReactNode;
}

/** What is dropped anywhere on a conversation goes with its next message: files, open tabs, files of messages. */
export function ComposerDropZone({ className, children, ...place }: ComposerDropZoneProps) {
  const { t } = useTranslation("chat");
  return (
    <DropZone
      className={className}
      hintOf={(dragged) => {
        // Goes by the types alone, as browsers withhold the data until the drop. For a drag such
        // as plain text both type and hint are undefined; the `!` in onTake counts on not being
        // called then.
        const type = dragTypeOf(dragged);
        if (type === "Files") return t("input.dropHint", "松开鼠标即可添加文件");
        return type && t("input.dropToChatHint", "松开鼠标即可添加到对话");
      }}
      onTake={(dropped) => TAKE[dragTypeOf(dropped)!](place, dropped)}
    >
      {children}
    </DropZone>
  );
}

/** The first that a drag carries counts. */
const TAKE = {
  [CONTEXT_DRAG_TYPE]: addReference,
  [ATTACHMENT_DRAG_TYPE]: addAttachment,
  [DRAWING_DRAG_TYPE]: addDrawing,
  [SELECTION_DRAG_TYPE]: addSelection,
  Files: ingestDroppedFiles,
};
type DragType = keyof typeof TAKE;

/**
 * The order of TAKE decides, not that of the drag: one that lists Files before the attachment type
 * still counts as an attachment.
 */
const dragTypeOf = ({ types }: DataTransfer) =>
  (Object.keys(TAKE) as DragType[]).find((type) => types.includes(type));

/**
 * The text "null" stands for a tab that can't be referred to and gets its own message, apart from
 * data that is broken.
 */
function addReference({ scopeKey }: DropPlace, transfer: DataTransfer): void {
  const ref = parseContextDragData(transfer);
  if (ref) addContextRef(scopeKey, ref);
  else if (transfer.getData(CONTEXT_DRAG_TYPE) === "null")
    toast.warning(i18n.t("context:tab.menu.addToChatFailedTitle", "当前标签不支持加入对话"));
  else tellUnreadable();
}

function addAttachment({ scopeKey }: DropPlace, transfer: DataTransfer): void {
  const dragged = parseChatAttachmentDragData(transfer);
  if (dragged) void addStoredFile(scopeKey, dragged);
  else tellUnreadable();
}

function addDrawing({ scopeKey }: DropPlace, transfer: DataTransfer): void {
  const file = parseDrawingDragData(transfer);
  // A drawing arrives as a File, so it takes the path of files from the system and not that of
  // stored ones.
  if (file) addFiles(scopeKey, [file]);
  else tellUnreadable();
}

function addSelection({ scopeKey }: DropPlace, transfer: DataTransfer): void {
  const { refs, files, hasFolders } = parseSelectionDragData(transfer);
  for (const ref of refs) addContextRef(scopeKey, ref);
  for (const file of files) void addStoredFile(scopeKey, file);
  // At most one of the two messages appears. One reference plus a folder adds the reference and
  // warns about the folder; the complaint about unreadable data needs all three to be missing.
  if (hasFolders)
    toast.warning(
      i18n.t(
        "chat:input.cloudFolderDropUnsupported",
        "云盘文件夹不能添加到对话，请拖入文件夹内的表格、文档或文件",
      ),
    );
  else if (refs.length + files.length === 0) tellUnreadable();
}

const tellUnreadable = () =>
  toast.warning(i18n.t("chat:input.contextDropInvalid", "上下文拖拽数据无效，未能添加到对话"));

function ingestDroppedFiles(place: DropPlace, { items }: DataTransfer): void {
  const files: File[] = [];
  const folders: FileSystemDirectoryEntry[] = [];
  for (const item of items) {
    // Entries and files must be taken before anything is awaited, because the browser empties the
    // drag's items once the event is over.
    const entry = item.webkitGetAsEntry();
    if (entry?.isDirectory) folders.push(entry as FileSystemDirectoryEntry);
    else files.push(...[item.getAsFile()].filter((file) => file !== null));
  }
  addFiles(place.scopeKey, files);
  // Not awaited: the files above are already handed over and don't wait for questions about
  // folders.
  void addFolders(place, folders);
}

/** Adds dropped folders, with one question after the other. */
async function addFolders(place: DropPlace, folders: readonly FileSystemDirectoryEntry[]): Promise<void> {
  // One at a time on purpose; started together, the folders would put their questions at once.
  for (const folder of folders) await addDroppedFolder(place, folder);
}
