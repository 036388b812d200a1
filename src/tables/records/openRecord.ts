import { useSyncExternalStore } from "react";
import type { Cells } from "#protocol/tables/model.ts";
import type { RecordPlace, TableSurface } from "#src/tables/data/types.ts";

/** What a surface shows over its rows, by `RecordPanel`: one record whole, or the form for a new one. */

export type OpenRecord =
  | ({ kind: "record"; recordId: string } & RecordFocus)
  | ({ kind: "new" } & NewRecordOptions);

export interface RecordFocus {
  /** Its comments show, too. */
  withComments?: boolean;
  /** The one that somebody came for. */
  commentId?: string | undefined;
}

export interface NewRecordOptions {
  /** What its form begins with, such as the day on which somebody has pressed. */
  fields?: Cells;
  place?: RecordPlace;
  onCreated?: (recordId: string) => void;
}

const shown = new WeakMap<TableSurface, OpenRecord>();
const listeners = new Set<() => void>();

export const openRecord = (surface: TableSurface, recordId: string, focus: RecordFocus = {}): void =>
  show(surface, { kind: "record", recordId, ...focus });

export const openNewRecord = (surface: TableSurface, options: NewRecordOptions = {}): void =>
  show(surface, { kind: "new", ...options });

export const closeRecord = (surface: TableSurface): void => show(surface, undefined);

function show(surface: TableSurface, open: OpenRecord | undefined): void {
  if (open) shown.set(surface, open);
  else shown.delete(surface);
  for (const listener of listeners) listener();
}

export const useOpenRecord = (surface: TableSurface): OpenRecord | undefined =>
  useSyncExternalStore(subscribe, () => shown.get(surface));

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
