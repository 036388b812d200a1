import type { AttachmentReference } from "#protocol/tables/model.ts";
import { ATTACHMENT_DRAG_TYPE } from "#src/chat/runtime/constants.ts";
import { parseChatAttachmentDragData } from "#src/chat/runtime/dragData.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { editCells } from "#src/tables/data/changes.ts";
import { listOf } from "#src/tables/data/listValues.ts";
import { tellCellGone, tellChange } from "#src/tables/data/notices.ts";
import { withRecord } from "#src/tables/data/readRecords.ts";
import type { ChangeAnswer, TableSession } from "#src/tables/data/types.ts";
import { toast } from "#src/ui/toast.tsx";
import { AttachmentApiService as api } from "./attachmentApi.ts";
import { useTableAttachmentUploadStore } from "./uploads.ts";

type Files = readonly AttachmentReference[];

/** The files of a stored record's cell, made from what is there at that moment: others add files, too. */
export function changeFiles(
  session: TableSession,
  { recordId, fieldId }: { recordId: string; fieldId: string },
  next: (now: Files) => AttachmentReference[],
  /** The new file, whose place may have gone while it was on its way. */
  added?: AttachmentReference,
): void {
  const change = withRecord(session, recordId, ({ fields }) => {
    const base = fields[fieldId] ?? null;
    const after = next(listOf(base) as Files);
    return editCells(session, [{ recordId, fieldId, value: after.length > 0 ? after : null, base }]);
  });
  const told = change.then((answer) => {
    if (!answer && added) tellCellGone(added.name);
    return answer ?? NOTHING;
  });
  tellChange(told, added?.name);
}

const NOTHING: ChangeAnswer = { records: [], refused: [], conflicts: [] };

interface FileTarget {
  tableId: string;
  fieldId: string;
  /** The record's id, also of one that isn't saved yet. */
  recordId: string;
  /** Called for each file as it arrives. */
  onAdded: (reference: AttachmentReference, later?: readonly string[]) => void;
}

export const carriesFiles = ({ types }: DataTransfer): boolean =>
  types.includes("Files") || types.includes(ATTACHMENT_DRAG_TYPE);

/** What somebody has dropped or pasted: a file of a conversation, or files of this computer. */
export function takeCarriedFiles({ onAdded, ...target }: FileTarget, transfer: DataTransfer): void {
  const stored = parseChatAttachmentDragData(transfer);
  if (stored)
    void api.reuseAttachment(target, stored.file_id).then(
      (reference) => onAdded(reference),
      (error: unknown) =>
        toast.error(failureText(error, i18n.t("attachments:errors.reuseFailed", "复用附件失败"))),
    );
  else if (transfer.files.length > 0)
    useTableAttachmentUploadStore
      .getState()
      .startUpload({ ...target, files: [...transfer.files], onUploaded: onAdded });
}
