/*
 * Plays random changes on a table and checks that each state it passed through can be shown and
 * restored later. Every step stores the newest entry's id beside the state as the API gave it;
 * afterwards the snapshot at that id must equal the stored state. Snapshots are compared before
 * any restore. The dice are seeded, so a failing number can be run again with the same steps.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { FIELD, RECORD, TABLE_VERSION, UNDO_REDO } from "#protocol/api/table.ts";
import type { TableField, TableInfo, TableRecord } from "#protocol/tables/model.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";
import { createDice, createTableClient, plainCells, type TableClient } from "../testing.ts";

let backend: TestBackend;
let client: TableClient;
let ann: TestPerson;
beforeAll(async () => {
  backend = await startTestBackend();
  const { id, owner } = await backend.createTeam();
  ann = owner;
  client = createTableClient(backend, id);
});
afterAll(() => backend.close());

/**
 * Fields are sorted, so their order doesn't count. Records keep theirs, so a move that was taken
 * back wrongly is noticed.
 */
const asState = (fields: readonly TableField[], records: readonly TableRecord[]) => ({
  fields: fields.map(({ id, field_type }) => `${id} ${field_type}`).toSorted(),
  records: records.map(({ id, fields: cells }) => [id, plainCells(cells)]),
});

async function stateOf(table: TableInfo) {
  const { data } = await client.send(ann, "GET", RECORD.LIST(table.id));
  return asState(await client.fieldsOf(ann, table), data!.records);
}

/**
 * A table without entries is in state 0, before all changes.
 */
async function lastEntry(table: TableInfo): Promise<string> {
  const { data } = await client.send(ann, "GET", UNDO_REDO.TABLE_HISTORY(table.id));
  return data!.operations[0]?.id ?? "0";
}

it.each([1, 2, 3, 4, 15, 31])(
  "shows and restores every earlier state, whatever was done since (%i)",
  async (seed) => {
    const roll = createDice(seed);
    const table = await client.createTable(ann);
    const [name] = await client.fieldsOf(ann, table);
    // A one-way link to the same table, so it has no field at the other end, unlike the next one.
    const parent = await client.createField(ann, table, {
      name: "Parent",
      field_type: "link",
      options: { foreignTableId: table.id, relationship: "ManyOne", isOneWay: true },
    });
    // The seed picks the relationship: 4 gives ManyMany, 1 OneOne, 2 OneMany, and 3, 15 and 31
    // ManyOne.
    const also = await client.createField(ann, table, {
      name: "Also",
      field_type: "link",
      options: {
        foreignTableId: table.id,
        relationship: (["ManyMany", "OneOne", "OneMany", "ManyOne"] as const)[seed % 4]!,
      },
    });
    const otherEnd = also.data!.options.symmetricFieldId!;
    // The state before the first step is kept, too, which makes 41 states after 40 steps.
    const states = [{ entry: await lastEntry(table), state: await stateOf(table) }];

    for (let step = 0; step < 40; step++) {
      const fields = await client.fieldsOf(ann, table);
      const records = (await client.send(ann, "GET", RECORD.LIST(table.id))).data!.records;
      const any = <Item>(items: readonly Item[]) => items[roll(items.length)]!;
      // May be undefined, as the table starts with no field that is neither primary nor a link;
      // the steps that need one check for it.
      const other = any(
        fields.filter(({ is_primary, field_type }) => !is_primary && field_type !== "link"),
      ) as TableField | undefined;
      const table_id = table.id;
      // Filling and updating get three of twelve numbers each, the others one. A 9 or 10 without a
      // suitable field turns into an undo, and an empty table is filled whatever the roll.
      const kind = roll(12);
      if (kind < 3 || records.length === 0)
        await client.fill(ann, table, { [name!.name]: `R${step}` }, { [name!.name]: String(step) });
      else if (kind < 6) {
        const cells = { [name!.id]: `E${step}`, ...(other && { [other.id]: step }) };
        const one = () => [{ id: any(records).id }];
        // Either one link field is set or both ends of the same link in a single write, where the
        // two can affect each other's lists.
        const link = roll(2)
          ? { [any([parent, also]).data!.id]: one() }
          : { [also.data!.id]: one(), [otherEnd]: one() };
        const updates = [{ record_id: any(records).id, fields: roll(2) ? cells : link }];
        await client.send(ann, "POST", RECORD.BULK_UPDATE, { updates });
      } else if (kind === 6) await client.send(ann, "DELETE", RECORD.DELETE(any(records).id));
      else if (kind === 7)
        await client.send(ann, "POST", RECORD.MOVE, {
          table_id,
          record_ids: [any(records).id],
          anchor_record_id: any(records).id,
        });
      else if (kind === 8) await client.createField(ann, table, { name: `F${step}`, field_type: "text" });
      else if (kind === 9 && other) await client.send(ann, "DELETE", FIELD.DELETE(other.id));
      else if (kind === 10 && other)
        await client.send(ann, "PUT", FIELD.CONVERT(other.id), {
          target_type: other.field_type === "text" ? "number" : "text",
        });
      else await client.send(ann, "POST", UNDO_REDO.UNDO(table.id));
      states.push({ entry: await lastEntry(table), state: await stateOf(table) });
    }

    for (const { entry, state } of states) {
      const { data } = await client.send(ann, "GET", UNDO_REDO.TABLE_SNAPSHOT(table.id, entry));
      const { fields, records, deleted_record_ids, total } = data!;
      // A snapshot also carries deleted records and names them separately; they are no part of the
      // state, nor of total.
      const standing = records.filter(({ id }) => !deleted_record_ids.includes(id));
      expect(asState(fields, standing)).toEqual(state);
      expect(total).toBe(standing.length);
    }
    // The order goes back to 20, further back to 5 and then forward to 33, which by then lies
    // behind two restores.
    for (const { entry, state } of [states[20]!, states[5]!, states[33]!]) {
      await client.send(ann, "POST", TABLE_VERSION.RESTORE(table.id), { history_id: entry });
      expect(await stateOf(table)).toEqual(state);
    }
  },
);
