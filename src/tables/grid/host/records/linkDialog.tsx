/*
 * Lets the user pick the linked records of one cell and writes the choice back as a whole. The
 * picker fetches its candidates page by page from the server, with the search text and without the
 * record itself. On confirming, the picked records are reduced to links and sent as one edit, with
 * the value of the last render as its base.
 */
import { LINK_FIELD } from "#protocol/api/table.ts";
import type { LinkedRecord, TableField } from "#protocol/tables/model.ts";
import { apiService } from "#src/services/api.ts";
import { listOf } from "#src/tables/data/cellDisplay.ts";
import { editCells } from "#src/tables/data/changes.ts";
import { useRecord } from "#src/tables/data/scope.tsx";
import { LinkRecordPicker } from "#src/ui/linkRecords.tsx";
import type { OverlayProps } from "../gridOverlay.tsx";
import { tellChange } from "#src/tables/data/notices.ts";

const PAGE = 50;

/** Chooses which records of the other table a cell links. */
export function LinkDialog({
  place,
  recordId,
  field,
  onClose,
}: OverlayProps & { recordId: string; field: TableField }) {
  const { session } = place.surface;
  const record = useRecord(recordId);
  // If the record is gone while the dialog is open, nothing is drawn.
  if (!record) return null;
  const value = record.fields[field.id];
  const { relationship } = field.options;
  // Several records may be picked unless the relationship is OneOne or ManyOne.
  return (
    <LinkRecordPicker
      open
      onOpenChange={(isOpen) => !isOpen && onClose()}
      title={field.name}
      selected={listOf(value) as LinkedRecord[]}
      multiple={relationship !== "OneOne" && relationship !== "ManyOne"}
      loadRecords={({ search, page }) =>
        apiService.call(LINK_FIELD.LINKABLE_RECORDS(session.tableId, field.id), {
          query: { page, page_size: PAGE, exclude_record_id: recordId, ...(search && { search }) },
        }) as Promise<never>
      }
      onConfirm={(records) => {
        // An empty title is left out of the link.
        const links = records.map(({ id, title }): LinkedRecord => ({ id, ...(title && { title }) }));
        // Choosing nothing clears the cell with null.
        const edit = { recordId, fieldId: field.id, value: links.length > 0 ? links : null };
        tellChange(editCells(session, [{ ...edit, base: value ?? null }]));
      }}
    />
  );
}
