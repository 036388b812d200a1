import { newId } from "#protocol/ids.ts";
import { withoutOthers } from "./cellsOfNewRecord.ts";
import type { MovePlace } from "./session/outbox.ts";
import { insideOf } from "./session/inside.ts";
import type { CellEdit, ChangeAnswer, NewRecord, RecordPlace, TableSession } from "./types.ts";

/**
 * What people change in the records of a table. It shows at once; each call settles when the server has answered, and
 * fails with an `ApiError` when nothing was written. What one call changes goes back by one undo.
 */

export type { MovePlace };

/** The group in which records are made gives them its values, but none that would be missing elsewhere. */
const own = ({ store }: TableSession, place: RecordPlace | undefined): RecordPlace | undefined =>
  place?.groupValues
    ? { ...place, groupValues: withoutOthers(place.groupValues, store.getState().fields) }
    : place;

/** Changes cells. Several calls with one `step` go back together. */
export const editCells = (
  session: TableSession,
  edits: readonly CellEdit[],
  step = newId(),
): Promise<ChangeAnswer> => insideOf(session).pending.edit(edits, step);

export const createRecords = (
  session: TableSession,
  records: readonly NewRecord[],
  place?: RecordPlace,
  step = newId(),
): Promise<ChangeAnswer> => insideOf(session).pending.create(records, own(session, place), step);

export const removeRecords = (session: TableSession, ids: readonly string[]): Promise<ChangeAnswer> =>
  insideOf(session).pending.remove(ids, newId());

export const moveRecords = (
  session: TableSession,
  ids: readonly string[],
  place: MovePlace,
  step = newId(),
): Promise<ChangeAnswer> => insideOf(session).pending.move(ids, place, step);

/** Settles when nothing is on its way: the server knows all that was changed here, unless nobody answers. */
export const changesSent = (session: TableSession): Promise<void> => insideOf(session).pending.idle();

/** A new record that waits for its person to leave the row. Until then its cells are changed by `editCells`. */
export const createDraft = (
  session: TableSession,
  record: NewRecord,
  place?: RecordPlace,
  step = newId(),
): Promise<ChangeAnswer> => insideOf(session).pending.create([record], own(session, place), step, true);

/** Ends the draft of a row that the person has left: it goes out when something was typed, else it goes. */
export const leaveDraft = (session: TableSession, recordId: string): void =>
  insideOf(session).pending.leave(recordId);

export function dropDraft(session: TableSession, recordId: string): void {
  insideOf(session).pending.discard(recordId);
}
