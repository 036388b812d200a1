import type { CellValue } from "#protocol/tables/model.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import { isoTime } from "../../core/time.ts";
import { noteChange, type WrittenVia } from "../records/history.ts";
import type { Admitted } from "../rights.ts";
import { findTable } from "../schema.ts";

/** What somebody did to fields as a whole, so that it can be taken back. */
export interface FieldsChange {
  kind: "created" | "deleted" | "converted";
  /** The ids of the fields. */
  fields: string[];
  /** The deleted field that keeps the cells of before a conversion. */
  spare?: string;
  /** For a conversion that was taken back: cells that were written since and go on, by record, before and after. */
  kept?: Record<string, [CellValue | null, CellValue | null]>;
}

export interface FieldsStep {
  groupId: string;
  via: WrittenVia;
}

/** Notes what was done to fields, which are answered. To be called within the transaction that changed them. */
export function noteFields(
  { db, now }: Pick<Backend, "db" | "now">,
  { who, table }: Pick<Admitted, "who" | "table">,
  change: FieldsChange,
  { groupId, via }: FieldsStep = { groupId: newId(now()), via: "request" },
): string[] {
  const { version } = findTable(db, table.id)!;
  const moment = { tableId: table.id, version, groupId, who, via, time: isoTime(now()) };
  if (change.fields.length > 0) noteChange(db, moment, null, "schema", change);
  return change.fields;
}
