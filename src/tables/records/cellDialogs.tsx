/*
 * Two dialogs change one cell, found by its record's id and its field. The one for links hands the
 * stored links to a picker and, on confirming, writes the chosen ones with `editCells`, whose
 * outcome goes to `tellChange`. The one for files only frames the attachment field, which writes
 * to the stored cell by itself.
 */
import type { LinkedRecord, TableField } from "#protocol/tables/model.ts";
import { editCells } from "#src/tables/data/changes.ts";
import { listOf } from "#src/tables/data/listValues.ts";
import { tellChange } from "#src/tables/data/notices.ts";
import { useRecord, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { Dialog, DialogContent, DialogHeader, DialogScrollBody, DialogTitle } from "#src/ui/dialog.tsx";
import { RecordFormAttachmentField } from "./files/recordFormAttachmentField.tsx";
import { LinkPicker, storedLinks } from "./links/linkField.tsx";
import { useRecordWords } from "#src/tables/data/useRecordWords.ts";

/** What edits a single cell whose value isn't typed, wherever it is shown. */

interface CellDialogProps {
  recordId: string;
  field: TableField;
  onClose: () => void;
}

/** Chooses which records of the other table a cell links. */
export function LinkDialog({ recordId, field, search, onClose }: CellDialogProps & { search?: string }) {
  const { session } = useTableSurface();
  const record = useRecord(recordId);
  const words = useRecordWords();
  // Without its record there is no cell to start from, so nothing is drawn.
  if (!record) return null;
  // A cell without an entry counts as null. The edit sends this along as the value that the choice
  // was made from.
  const base = record.fields[field.id] ?? null;
  return (
    <LinkPicker
      tableId={session.tableId}
      {...{ recordId, field, words, search, onClose }}
      selected={listOf(base) as LinkedRecord[]}
      onConfirm={(records) =>
        tellChange(editCells(session, [{ recordId, fieldId: field.id, value: storedLinks(records), base }]))
      }
    />
  );
}

/** The files of a cell. */
export function FilesDialog({ recordId, field, onClose }: CellDialogProps) {
  const record = useRecord(recordId);
  const mayChange = useTable(({ rights }) => rights.records);
  // The field isn't told that the record is new, so it writes each change into the stored cell and
  // never calls `onChange`; that is why the handler does nothing.
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent aria-describedby={undefined} className="max-w-[600px]">
        <DialogHeader>
          <DialogTitle>{field.name}</DialogTitle>
        </DialogHeader>
        <DialogScrollBody>
          <RecordFormAttachmentField
            recordId={recordId}
            field={field}
            value={record?.fields[field.id]}
            disabled={!mayChange}
            onChange={() => undefined}
          />
        </DialogScrollBody>
      </DialogContent>
    </Dialog>
  );
}
