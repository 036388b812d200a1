import type { TableSession } from "#src/tables/data/types.ts";
import { AttachmentApiService } from "./files/attachmentApi.ts";
import { changeFiles, takeCarriedFiles } from "./files/carriedFiles.ts";
import {
  type AttachmentUploadItem,
  uploadTaskKey,
  useTableAttachmentUploadStore,
  withFile,
} from "./files/uploads.ts";

/** Files of cells, for whoever shows them without their record. */

export { carriesFiles } from "./files/carriedFiles.ts";

interface FileCell {
  recordId: string;
  fieldId: string;
}

/** Puts files into a cell that were dropped on it, or pasted into it. */
export function putFilesInto(session: TableSession, cell: FileCell, carried: DataTransfer): void {
  const { tableId } = session;
  takeCarriedFiles(
    {
      tableId,
      ...cell,
      onAdded: (added, later) => changeFiles(session, cell, (now) => withFile(now, added, later), added),
    },
    carried,
  );
}

/** A file of another table or conversation, as a cell of this one may hold it. */
export const copyFileInto = AttachmentApiService.reuseAttachment;

const NONE: readonly AttachmentUploadItem[] = [];

/** The files on their way into a cell. */
export function filesComingTo({ tableId }: TableSession, cell: FileCell): readonly AttachmentUploadItem[] {
  const { uploads } = useTableAttachmentUploadStore.getState();
  if (uploads.length === 0) return NONE;
  const key = uploadTaskKey({ tableId, ...cell });
  return uploads.filter((one) => one.key === key && one.status !== "error");
}

/** Tells each step of any files on their way. */
export const followComingFiles = useTableAttachmentUploadStore.subscribe;
