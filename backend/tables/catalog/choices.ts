import { TABLE_EVENT } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { CellValue, FieldChoice } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { inSlices } from "../../core/slices.ts";
import { fromColumn } from "../columns.ts";
import { tellTable } from "../events.ts";
import { type StoredField, toField } from "../fields.ts";
import { inTurn } from "../../core/inTurn.ts";
import { column, recordsTable } from "../physical.ts";
import type { ChangedRecord } from "../records/writeRecords.ts";
import { writeRecords } from "../records/writeRecords.ts";
import { type FieldRow, findTable } from "../schema.ts";
import { setSettings } from "./fieldRows.ts";
import { renameInFilters } from "./viewRows.ts";

/** How many rows are changed at a time: few enough to hold nobody up. */
const ROWS_AT_ONCE = 200;

/**
 * Choices have been renamed: the cells that hold one of them get its new value. Until that is done the choices
 * remember what they were (`was`), so that a crash leaves nothing half renamed.
 */
export const renameChoices = (backend: Backend, who: Actor, fieldId: string): Promise<void> =>
  // one after another, or a choice that is renamed twice would lose cells on the way
  inTurn(`choices ${fieldId}`, () => renameNow(backend, who, fieldId));

async function renameNow(backend: Backend, who: Actor, fieldId: string): Promise<void> {
  const { db } = backend;
  const field = read();
  const renamed = renamedChoices(field);
  if (!field || field.slot === null || renamed.size === 0) return;
  const groupId = newId(backend.now());
  await inSlices(steps(field.slot));

  const now = read();
  if (!now) return;
  const choices = now.options.choices?.map(({ was, ...choice }) =>
    was === undefined || renamed.get(was) === choice.value ? choice : { ...choice, was },
  );
  db.transaction(() => {
    setSettings(backend, fieldId, { options: { ...now.options, choices } });
    renameInFilters(db, now.table_id, fieldId, renamed);
    const table = findTable(db, now.table_id);
    if (table) tellTable(backend, table, TABLE_EVENT.VIEW, { table_id: table.id });
  });

  function read(): StoredField | undefined {
    const row = db.get<FieldRow>`SELECT * FROM table_fields WHERE id = ${fieldId} AND deleted_at IS NULL`;
    return row && toField(row, row.place);
  }

  function* steps(slot: number) {
    const { id, no } = findTable(db, field!.table_id)!;
    const text = `SELECT n, id, ${column(slot)} AS cell FROM ${recordsTable(no)}
      WHERE n > ? AND ${column(slot)} IS NOT NULL ORDER BY n LIMIT ${ROWS_AT_ONCE}`;
    for (let last = 0; ;) {
      const rows = db.query<{ n: number; id: string; cell: string }>({ text, values: [last] });
      if (rows.length === 0) return;
      last = rows.at(-1)!.n;
      const update = rows.flatMap((row): ChangedRecord[] => {
        const before = fromColumn(field!, row.cell)!;
        const after = rename(before, renamed);
        return after === before ? [] : [{ id: row.id, fields: { [fieldId]: after } }];
      });
      const table = findTable(db, id);
      if (!table) return;
      if (update.length > 0) writeRecords(backend, table, { update }, { who, groupId, via: "schema" });
      yield;
    }
  }
}

/** Ends what a crash left in between. */
export async function renameLeftChoices(backend: Backend) {
  const rows = backend.db.all<{ id: string; owner_id: string }>`SELECT table_fields.id, owner_id
    FROM table_fields JOIN tables ON tables.id = table_id
    WHERE deleted_at IS NULL AND settings LIKE '%"was":%'`;
  for (const { id, owner_id } of rows) await renameChoices(backend, { userId: owner_id }, id);
}

const renamedChoices = (field: StoredField | undefined): Map<string, string> =>
  new Map(
    (field?.options.choices ?? []).flatMap(({ was, value }: FieldChoice): [string, string][] =>
      was === undefined ? [] : [[was, value]],
    ),
  );

/** A cell's value with renamed choices; the same when it holds none of them. */
function rename(value: CellValue, renamed: ReadonlyMap<string, string>): CellValue {
  if (typeof value === "string") return renamed.get(value) ?? value;
  const items = value as readonly string[];
  return items.some((item) => renamed.has(item)) ? items.map((item) => renamed.get(item) ?? item) : value;
}
