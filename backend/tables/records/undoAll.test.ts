/*
 * Plays a seeded random run of record and field changes against a table with three link fields,
 * then restores a state from the middle of its history. Distinct states are gathered in `states`;
 * undoing must pass through them backwards, redoing forwards again. `remember` builds all three
 * lists, so a step that shows no difference counts in none of them.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { FIELD, RECORD, TABLE_VERSION, UNDO_REDO } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { FieldOptions, LinkedRecord, Relationship, TableField } from "#protocol/tables/model.ts";
import { startTestBackend, type TestBackend } from "../../testing.ts";
import { createTableClient } from "../testing.ts";

let backend: TestBackend;
beforeEach(async () => void (backend = await startTestBackend()));
afterEach(() => backend.close());

/**
 * Must be even: the history entry to restore is picked when `step` equals `STEPS / 2`, here 7,
 * which leaves six more actions to go back over.
 */
const STEPS = 14;

/** Whatever somebody does to a table, an earlier state brought back at last, goes back step by step and comes again. */
it.each<[Relationship, number]>([
  ["OneOne", 3],
  ["OneMany", 2],
  ["ManyOne", 3],
  ["ManyMany", 8],
])("undoes and redoes anything, with links %s", async (relationship, seed) => {
  const { id: organizationId, owner: ann } = await backend.createTeam();
  const { send, ...client } = createTableClient(backend, organizationId);
  const [table, other] = [await client.createTable(ann), await client.createTable(ann)];
  const [title] = await client.fieldsOf(ann, table);
  // `options` is spread last, so Above stays ManyOne whatever relationship the run is about.
  const link = (name: string, options: FieldOptions) =>
    client.createField(ann, table, { name, field_type: "link", options: { relationship, ...options } });
  const [there, here, above, number] = [
    await link("There", { foreignTableId: other.id }),
    await link("Here", { foreignTableId: table.id }),
    await link("Above", { foreignTableId: table.id, relationship: "ManyOne", isOneWay: true }),
    await client.createField(ann, table, { name: "Number", field_type: "number" }),
  ].map(({ data }) => data as TableField);
  const others = (await client.fill(ann, other, {}, {}, {})).map(({ id }) => id);

  const random = numbersFrom(seed);
  const some = <Item>(items: readonly Item[]) => items.filter(() => random(5) < 2);
  // Deleted ids stay in here, so later steps also name records that are gone, and only the first
  // step is forced to create.
  const ids: string[] = [];
  let hasNumber = true;
  const states = [await state()];
  let halfway = "";
  for (let step = 0; step < STEPS; step++) {
    await act(ids.length < 2 ? 0 : random(7));
    remember(states, await state());
    if (step === STEPS / 2)
      halfway = (await send(ann, "GET", UNDO_REDO.TABLE_HISTORY(table.id))).data!.operations[0]!.id;
  }
  await send(ann, "POST", TABLE_VERSION.RESTORE(table.id), { history_id: halfway });
  remember(states, await state());
  expect(states.length).toBeGreaterThan(STEPS / 2);

  const back = [states.at(-1)!];
  // Ends once the first state is back, so nothing from before it is undone.
  while (back.length < states.length && (await go("UNDO"))) remember(back, await state());
  expect(back.toReversed()).toEqual(states);
  const again = [states[0]!];
  // Only reads may come between undoing and redoing: a new change by the same person would leave
  // nothing to redo.
  while (await go("REDO")) remember(again, await state());
  expect(again).toEqual(states);

  async function act(kind: number) {
    // One group for each record action, so that a single undo takes back all of it.
    const operation_group_id = newId();
    if (kind < 2) {
      const record_ids = [newId(), newId()];
      ids.push(...record_ids);
      // Filled after the push, so new records may link to each other and to themselves.
      const records = record_ids.map(cells);
      await send(ann, "POST", RECORD.BULK_CREATE, {
        table_id: table.id,
        record_ids,
        records,
        operation_group_id,
      });
    } else if (kind < 4) {
      const updates = some(ids).map((record_id) => ({ record_id, fields: cells() }));
      await send(ann, "POST", RECORD.BULK_UPDATE, { updates, operation_group_id });
    } else if (kind === 4)
      await send(ann, "POST", RECORD.BULK_DELETE, { record_ids: some(ids), operation_group_id });
    else if (kind === 5)
      await send(ann, "POST", RECORD.MOVE, { table_id: table.id, record_ids: some(ids), operation_group_id });
    else if (random(2)) {
      await send(ann, "DELETE", FIELD.DELETE(number!.id));
      hasNumber = false;
    } else await send(ann, "PUT", FIELD.CONVERT(number!.id), { target_type: "text" });
  }

  function cells() {
    // A number of 0 becomes null, and the index one past the last id gives null too, so both cells
    // are sometimes emptied.
    return {
      [title!.id]: `Text ${random(9)}`,
      ...(hasNumber && { [number!.id]: random(5) || null }),
      [there!.id]: some(others),
      [here!.id]: some(ids),
      [above!.id]: ids[random(ids.length + 1)] ?? null,
    };
  }

  async function go(step: "UNDO" | "REDO"): Promise<boolean> {
    const { data } = await send(ann, "POST", UNDO_REDO[step](table.id));
    // Lists the cells that could not be put back, so a loss fails at the step where it happens.
    expect(data!.skipped).toEqual([]);
    return data!.done;
  }

  async function state() {
    const { data } = await send(ann, "GET", RECORD.LIST(table.id));
    const records = data!.records.map(({ id, fields }) => [
      id,
      ...Object.entries(fields).map(([field, value]) => [field, Array.isArray(value) ? idsOf(value) : value]),
    ]);
    const fields = (await client.fieldsOf(ann, table)).map(({ id, field_type }) => `${id} ${field_type}`);
    // Sorted by id, so a move alone gives an equal state.
    return { records: records.toSorted(), fields: fields.toSorted() };
  }
});

const idsOf = (links: readonly LinkedRecord[]) => links.map(({ id }) => id).toSorted();

/** Remembers a state. What changes nothing that people see is none of its own. */
function remember<State>(states: State[], state: State) {
  if (JSON.stringify(state) !== JSON.stringify(states.at(-1))) states.push(state);
}

function numbersFrom(seed: number) {
  // The mask keeps the state between 0 and 2^31 - 1, so no remainder is negative; the shift drops
  // the low bits, which repeat soonest. Seed 3 starts at 23757, goes on to 1878796674, shifted
  // 7339049, and `random(9)` gives 8.
  let state = seed * 7919;
  return (below: number) => {
    state = (state * 1103515245 + 12345) & 0x7fffffff;
    return (state >> 8) % below;
  };
}
