import type { CellConflict, RecordRefusal } from "#protocol/api/table.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import type { TableRow } from "../schema.ts";

export interface RecordChanges {
  /** They come to stand in this order. */
  create?: readonly NewRecord[];
  update?: readonly ChangedRecord[];
  /** Ids. */
  remove?: readonly string[];
}

export interface NewRecord {
  id?: string | undefined;
  /** By field id. Missing ones get their defaults, null stays empty. */
  fields: Readonly<Record<string, unknown>>;
  /** Its key among the others; at the end without one. */
  position?: string | undefined;
}

export interface ChangedRecord {
  id: string;
  fields: Readonly<Record<string, unknown>>;
  /** The cells as they were when the person began. */
  base?: Readonly<Record<string, unknown>> | undefined;
  position?: string | undefined;
}

export interface WriteOptions {
  who: Actor;
  /** What belongs together is undone together. */
  groupId?: string | undefined;
  via: "request" | "document" | "import" | "form" | "undo" | "schema";
}

export interface WrittenRecords {
  previousVersion: number;
  version: number;
  created: string[];
  updated: string[];
  removed: string[];
  refused: RecordRefusal[];
  conflicts: CellConflict[];
}

/**
 * The only way to write records, whoever asks. The caller has asked whether `who` may; everything else is done here,
 * in one transaction: defaults, checks, links with their other ends, history, versions, events.
 */
export function writeRecords(
  _backend: Backend,
  _table: TableRow,
  _changes: RecordChanges,
  _options: WriteOptions,
): WrittenRecords {
  throw new Error("Records can't be written yet.");
}
