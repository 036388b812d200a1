/**
 * How a table stands in the document in which people edit it together (`sharedName(organization, "table", id)`), as long
 * as it is small enough. The map "records" holds a map for each record, by its id; the record's cells are in there by
 * `liveKey` of their field, as `TableRecord.fields` has them, and its place under "__position". The backend writes every
 * cell into the table, and back into the document what stands there then: a refused value vanishes again, of which its
 * window hears by `CELLS_REFUSED`, and so does a record that was deleted. Fields and views aren't in it.
 *
 * Who edited a record without a connection while somebody deleted it finds it gone after the return;
 * `UNDO_REDO.RECORD_HISTORY` tells who that was.
 */
export const LIVE_RECORDS = "records";
export const LIVE_POSITION = "__position";

/** Belongs to the backend: which version of the table is in the document. */
export const LIVE_META = "meta";

export const liveKey = (fieldId: string) => fieldId.replaceAll("-", "");

/** Beyond these, records times fields, a table isn't live any more; it becomes so again below the first one. */
export const LIVE_CELLS = { begins: 50_000, ends: 100_000 };

/** The backend to the window that wrote them: these cells weren't taken. Its `errors` are those of a request. */
export const CELLS_REFUSED = "table.cells.refused";

/** The backend to everybody in the document: somebody wrote into a record that was deleted, and it stays so. */
export const RECORDS_DELETED = "table.records.deleted";

export interface RecordDeletedNotice {
  event_id: string;
  record_id: string;
  /** Whom it concerns. */
  target_editor_id: string;
  deleted_by_id: string;
  deleted_by_name: string;
  /** When it was made, in milliseconds. */
  created_at: number;
}
