import type { MessageAttachment } from "#protocol/agent/messages.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import {
  ATTACHMENT_DRAG_TYPE,
  CONTEXT_DRAG_TYPE,
  DRAWING_DRAG_TYPE,
  SELECTION_DRAG_TYPE,
} from "./constants.ts";
import { blockFromContextRef } from "./contextReferences.ts";
import type { ComposerContextRef } from "./types.ts";

/** What can be dragged to a composer. Any page may write such data, so that reading trusts none of it. */

type Carrier = Pick<DataTransfer, "setData">;
type Carried = Pick<DataTransfer, "getData">;

/** A file that went with a message and is stored. */
export interface ChatAttachmentDragData {
  name: string;
  file_id: string;
  mime_type: string;
  size: number;
}

/**
 * Puts a reference into what is dragged. Without one the drag still says that one was meant, so that the composer can
 * tell why it takes nothing.
 */
export function writeContextDragData(transfer: Carrier, ref: ComposerContextRef | undefined): void {
  transfer.setData(CONTEXT_DRAG_TYPE, JSON.stringify(ref ?? null));
}

/** Reads what is dragged; null for what no message can carry. */
export const parseContextDragData = (transfer: Carried): ComposerContextRef | null =>
  referenceIn(parse(transfer.getData(CONTEXT_DRAG_TYPE)));

function referenceIn(data: Record<string, unknown>): ComposerContextRef | null {
  const [type, resourceId, label] = [text(data.type), text(data.resourceId), text(data.label)];
  if (!type || !resourceId || !label) return null;
  const ref: ComposerContextRef = { id: `${type}:${resourceId}`, type, resourceId, label };
  for (const name of ["spaceId", "spaceName", "tabType", "preview"] as const) {
    const value = text(data[name]);
    if (value) ref[name] = value;
  }
  if (isRecord(data.meta)) ref.meta = data.meta;
  return blockFromContextRef(ref) && ref;
}

export function writeAttachmentDragData(
  transfer: Carrier,
  { filename, file_id, mime_type, size }: MessageAttachment,
): void {
  transfer.setData(ATTACHMENT_DRAG_TYPE, JSON.stringify({ name: filename, file_id, mime_type, size }));
}

export const parseChatAttachmentDragData = (transfer: Carried): ChatAttachmentDragData | null =>
  storedFileIn(parse(transfer.getData(ATTACHMENT_DRAG_TYPE)));

function storedFileIn(data: Record<string, unknown>): ChatAttachmentDragData | null {
  const [name, fileId] = [text(data.name), text(data.file_id)];
  if (!name || !fileId) return null;
  const size = typeof data.size === "number" && data.size >= 0 ? data.size : 0;
  return { name, file_id: fileId, mime_type: text(data.mime_type) ?? "application/octet-stream", size };
}

/** Several things that lie in the library. */
export interface SelectionDragData {
  refs: ComposerContextRef[];
  files: ChatAttachmentDragData[];
  /** Whether folders are among the things, which no message can carry. */
  hasFolders: boolean;
}

export const writeSelectionDragData = (transfer: Carrier, selection: SelectionDragData): void =>
  transfer.setData(SELECTION_DRAG_TYPE, JSON.stringify(selection));

export function parseSelectionDragData(transfer: Carried): SelectionDragData {
  const { refs, files, hasFolders } = parse(transfer.getData(SELECTION_DRAG_TYPE));
  const records = (list: unknown) => (Array.isArray(list) ? list.filter((entry) => isRecord(entry)) : []);
  return {
    refs: records(refs).flatMap((entry) => referenceIn(entry) ?? []),
    files: records(files).flatMap((entry) => storedFileIn(entry) ?? []),
    hasFolders: hasFolders === true,
  };
}

/** Lets a drawing be dragged, though browsers don't carry files that a page has made. */
export function writeDrawingDragData(transfer: Carrier, name: string, svg: string): void {
  transfer.setData(DRAWING_DRAG_TYPE, JSON.stringify({ name, svg }));
}

export function parseDrawingDragData(transfer: Carried): File | null {
  const data = parse(transfer.getData(DRAWING_DRAG_TYPE));
  const [name, svg] = [text(data.name), text(data.svg)];
  return name && svg ? new File([svg], name, { type: "image/svg+xml" }) : null;
}

function parse(json: string): Record<string, unknown> {
  try {
    const data: unknown = JSON.parse(json);
    return isRecord(data) ? data : {};
  } catch {
    return {};
  }
}
