import { createContext, use } from "react";
import type { LinkedRecord } from "#protocol/tables/model.ts";
import { cellsOfNewRecord } from "#src/tables/data/cellsOfNewRecord.ts";
import { useTableSurface } from "#src/tables/data/scope.tsx";
import type { NewRecord, RecordPlace, TableSurface } from "#src/tables/data/types.ts";
import { perSurface } from "./perSurface.ts";

/**
 * What a surface shows over its rows, by its `RecordFormDialogHost`: a record whole, or the form for a new one, and over
 * these the records of other tables to which links lead.
 */

export type OpenRecord =
  | ({ kind: "record"; recordId: string; otherTableId?: string } & RecordFocus)
  | ({ kind: "new"; otherTableId?: string; onClosed?: () => void } & NewRecordOptions);

export interface RecordFocus {
  /** Whether the record's comments show, too. */
  withComments?: boolean;
  /** Whether it shows, too, what was changed in the record. */
  withHistory?: boolean;
  /** The one that somebody came for. */
  commentId?: string | undefined;
}

export interface NewRecordOptions {
  /** The values with which the record's form begins, such as the day on which somebody has pressed. */
  fields?: NewRecord["fields"];
  place?: RecordPlace;
  onCreated?: (record: LinkedRecord) => void;
}

const open = perSurface<readonly OpenRecord[]>([]);

export const openRecord = (surface: TableSurface, recordId: string, focus: RecordFocus = {}): void =>
  open.write(surface, [{ kind: "record", recordId, ...focus }]);

/** A link leads to its record or view once, however often that is read or drawn anew after it. */
export function isFirstLed({ memory }: TableSurface, id: string, openedAt = ""): boolean {
  const link = `${id} ${openedAt}`;
  const isFirst = !memory.followed.has(link);
  memory.followed.add(link);
  return isFirst;
}

/**
 * Opens a record for whoever was led to it, where its view doesn't show it. With its comments, for example, it may be
 * open already.
 */
export function openLedRecord(surface: TableSurface, recordId: string): void {
  const isOpen = open.read(surface).some((one) => one.kind === "record" && one.recordId === recordId);
  if (!isOpen) openRecord(surface, recordId);
}

export const openNewRecord = (surface: TableSurface, options: NewRecordOptions = {}): void =>
  open.write(surface, [{ kind: "new", ...options, fields: cellsOfNewRecord(surface, options.fields) }]);

/** Opens a linked record over what is open already. */
export const openLinkedRecord = (surface: TableSurface, otherTableId: string, recordId: string): void =>
  open.write(surface, [...open.read(surface), { kind: "record", otherTableId, recordId }]);

/** Opens a form for a linked record; answers nothing when the person closes it. */
export function createLinkedRecord(
  surface: TableSurface,
  otherTableId: string,
): Promise<LinkedRecord | undefined> {
  const made = Promise.withResolvers<LinkedRecord | undefined>();
  const onClosed = () => made.resolve(undefined);
  open.write(surface, [
    ...open.read(surface),
    { kind: "new", otherTableId, onCreated: made.resolve, onClosed },
  ]);
  return made.promise;
}

export function closeRecord(surface: TableSurface, closed: OpenRecord): void {
  open.write(
    surface,
    open.read(surface).filter((one) => one !== closed),
  );
  if (closed.kind === "new") closed.onClosed?.();
}

/** Shows another record instead of the one that was shown: the next of its view. */
export const goToRecord = (surface: TableSurface, from: OpenRecord, recordId: string): void =>
  open.write(
    surface,
    open.read(surface).map((one) => (one === from ? { kind: "record", recordId } : one)),
  );

export const useOpenRecords = open.useValue;

/** The surface whose panel draws the record of another table. */
export const RecordHost = createContext<TableSurface | null>(null);

export function useRecordHost(): TableSurface {
  const own = useTableSurface();
  return use(RecordHost) ?? own;
}
