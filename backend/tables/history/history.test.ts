/*
 * Checks history, snapshots, restoring, undo and saved versions through requests to a running test
 * backend, as a client would send them. The tests share that backend, one team and its two people,
 * but each makes tables of its own, so their entries don't mix. Most of them note an entry's id,
 * change something and then return to that entry. The order matters towards the end: beginNextYear
 * moves the shared clock and renews the login of ann alone, so a test that needs bob belongs
 * before those that call it.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import { AGENT_RUN_HEADER } from "#protocol/api/notice.ts";
import { withQuery } from "#protocol/api/path.ts";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import { FIELD, type HistoryQuery, RECORD, TABLE_VERSION, UNDO_REDO } from "#protocol/api/table.ts";
import type { TableField, TableInfo } from "#protocol/tables/model.ts";
import { DAY } from "../../core/time.ts";
import { eventually } from "../../../tests/eventually.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";
import { createTableClient, type TableClient } from "../testing.ts";

/**
 * Set once in beforeAll and used by all tests; beginNextYear later replaces the token inside ann.
 */
let backend: TestBackend;
let client: TableClient;
let ann: TestPerson;
let bob: TestPerson;
beforeAll(async () => {
  backend = await startTestBackend();
  const { id, owner, add } = await backend.createTeam();
  ann = owner;
  bob = await add("editor");
  client = createTableClient(backend, id);
});
afterAll(() => backend.close());

/**
 * Reads as the team's owner and expects success: a refused request would show up as undefined
 * data.
 */
const historyOf = async (table: TableInfo, query: HistoryQuery = {}) =>
  (await client.send(ann, "GET", withQuery(UNDO_REDO.TABLE_HISTORY(table.id), query))).data!;

// Seven operations in six groups: the field, two records filled in together, an update, a
// deletion, its undoing and a record made by an agent.
it("tells who did what to which records, the latest first and page by page", async () => {
  const table = await client.createTable(ann);
  const [name] = (await client.fieldsOf(ann, table)) as [TableField];
  const note = (await client.createField(ann, table, { name: "Note", field_type: "long_text" })).data!;
  // Both records come from one call, which is why their entries below share a group and say 2.
  const [first] = await client.fill(
    ann,
    table,
    { [name.name]: "A", Note: "x".repeat(5000) },
    { [name.name]: "B" },
  );
  // The texts part at letter 4000, so excerpts starts 40 letters earlier, at 3960. The new text
  // has 41 letters left from there, 40 x and the y; the old one is cut after 1000.
  await client.send(ann, "POST", RECORD.BULK_UPDATE, {
    updates: [{ record_id: first!.id, fields: { [note.id]: `${"x".repeat(4000)}y`, [name.id]: "A2" } }],
  });
  await client.send(ann, "DELETE", RECORD.DELETE(first!.id));
  await client.send(ann, "POST", UNDO_REDO.UNDO(table.id));
  // With this header the entry counts as an agent's, though the request is sent with ann's login.
  const byAgent = { [AGENT_RUN_HEADER]: "run session" };
  await client.send(ann, "POST", RECORD.CREATE, { table_id: table.id, fields: {} }, byAgent);

  // The agent's record was made last and so comes first; the indexes below count from the entry
  // after it.
  const {
    operations: [agents, ...operations],
    total,
  } = await historyOf(table);
  // Undoing a deletion writes a create of its own and leaves the deletion in the list, marked as
  // undone. Titles are those of today: the first record's creation says A2, though it was made as
  // A.
  expect(
    operations.map(({ action, action_display, record_title, group_count, is_undone }) => [
      action,
      action_display,
      record_title,
      group_count,
      is_undone,
    ]),
  ).toEqual([
    ["create", "撤销", "A2", 1, false],
    ["delete", "删除记录", "A2", 1, true],
    ["update", "修改记录", "A2", 1, false],
    ["create", "新增记录", "B", 2, false],
    ["create", "新增记录", "A2", 2, false],
    ["field_create", "新增字段", null, 1, false],
  ]);
  // Groups are counted, not operations: the two records filled in together are one.
  expect(total).toBe(6);
  // the session is nobody's whom the server knows
  expect(agents).toMatchObject({
    editor_type: "agent",
    agent_name: "",
    agent_run_id: null,
    user: { id: ann.id },
  });
  expect(operations[2]!.user).toMatchObject({ id: ann.id });
  const change = operations[2]!.items.find(({ field_key }) => field_key === note.id)!;
  expect(change).toMatchObject({ field_name: "Note", field_type: "long_text" });
  // the piece that differs, not 5,000 letters
  expect(String(change.after)).toMatch(/^…x+y$/);
  // 1000 letters and an ellipsis at each end make 1002.
  expect(String(change.before).length).toBeLessThan(1100);
  // as it was made, not as it is now
  expect(operations[4]!.items).toContainEqual(expect.objectContaining({ field_key: name.id, after: "A" }));

  // Without undone changes the deletion is skipped, so the agent's record and the undoing fill the
  // page.
  const page = await historyOf(table, { limit: 2, include_undone: false });
  expect(page.operations.map(({ id }) => id)).toEqual([agents!.id, operations[0]!.id]);
  // The total of 5 is six groups less the undone one. Three groups are left for this page, and the
  // one with two records makes them four operations.
  const rest = await historyOf(table, { include_undone: false, cursor: page.next_cursor! });
  expect(rest).toMatchObject({ total: 5, next_cursor: null });
  expect(rest.operations).toHaveLength(4);
});

// The record passes through three states, first, second and deleted, and each step leaves an entry
// in its history.
it("brings a record back to any of its states, also a deleted one", async () => {
  const table = await client.createTable(ann);
  const [name] = (await client.fieldsOf(ann, table)) as [TableField];
  const [record] = await client.fill(ann, table, { [name.name]: "first" });
  const { id } = record!;
  await client.send(ann, "POST", RECORD.BULK_UPDATE, {
    updates: [{ record_id: id, fields: { [name.id]: "second" } }],
  });
  await client.send(ann, "DELETE", RECORD.DELETE(id));

  const { data } = await client.send(ann, "GET", UNDO_REDO.RECORD_HISTORY(id));
  const [deleted, , made] = data!.operations;
  expect(data!.operations.map(({ action }) => action)).toEqual(["delete", "update", "create"]);
  // At the entry of its deletion the snapshot still gives the record's last cells, so that a
  // reader sees what was deleted.
  const snapshot = await client.send(ann, "GET", UNDO_REDO.RECORD_SNAPSHOT(id, deleted!.id));
  expect(snapshot.data!.snapshot).toMatchObject({
    id,
    fields: { [name.id]: "second" },
    created_at: record!.created_at,
  });

  // The record is gone at this point, so restoring has to bring it back under its old id as well
  // as set the cell.
  const restored = await client.send(ann, "POST", UNDO_REDO.RESTORE_RECORD(id), { history_id: made!.id });
  expect(restored.data).toEqual({ changed_fields: 1 });
  expect((await client.send(ann, "GET", RECORD.DETAIL(id))).data!.fields).toEqual({ [name.id]: "first" });
  // Undoing the restore leads back to the state just before it, in which the record was deleted.
  await client.send(ann, "POST", UNDO_REDO.UNDO(table.id));
  expect((await client.send(ann, "GET", RECORD.DETAIL(id))).status).toBe(404);
  // An entry number that the history doesn't have is answered with 404, not with the nearest
  // state.
  expect((await client.send(ann, "GET", UNDO_REDO.RECORD_SNAPSHOT(id, "999999"))).status).toBe(404);
});

// A link between two tables has a field at each end. Deleting it in one table also changes the
// other, whose history must be able to bring both ends back.
it("brings back a column of links that went with its other end, deleted in another table", async () => {
  const [orders, customers] = [await client.createTable(ann), await client.createTable(ann)];
  const options = { foreignTableId: customers.id };
  const link = (await client.createField(ann, orders, { name: "For", field_type: "link", options })).data!;
  const [customer] = await client.fill(ann, customers, { 名称: "Meier" });
  const [order] = await client.fill(ann, orders, { 名称: "No. 1", For: [customer!.id] });
  // Taken while the link stands, to be compared with the customer after the restore.
  const before = (await client.send(ann, "GET", RECORD.DETAIL(customer!.id))).data!.fields;
  const { id } = (await historyOf(customers)).operations[0]!;

  await client.send(ann, "DELETE", FIELD.DELETE(link.id));
  // The deletion was asked for in the orders table, yet the customers table has an entry for it,
  // too.
  expect((await historyOf(customers)).operations[0]).toMatchObject({ action_display: "删除字段" });
  await client.send(ann, "POST", TABLE_VERSION.RESTORE(customers.id), { history_id: id });
  expect((await client.send(ann, "GET", RECORD.DETAIL(customer!.id))).data!.fields).toEqual(before);
  // The order's end is back under its old field id, with its link, although the restore was asked
  // for on the customers table.
  const back = (await client.send(ann, "GET", RECORD.DETAIL(order!.id))).data!.fields[link.id];
  expect(back).toMatchObject([{ title: "Meier" }]);
});

// Here the fields stay and just a link goes, taken away from the orders' side. Restoring the
// customers must find that change as well.
it("brings back links that somebody has taken away in the other table since", async () => {
  const [orders, customers] = [await client.createTable(ann), await client.createTable(ann)];
  const options = { foreignTableId: customers.id };
  const link = (await client.createField(ann, orders, { name: "For", field_type: "link", options })).data!;
  const [customer] = await client.fill(ann, customers, { 名称: "Meier" });
  const [order] = await client.fill(ann, orders, { 名称: "No. 1", For: [customer!.id] });
  // Looks from the order's side; an empty cell is absent from the answer, hence the null.
  const linked = async () =>
    (await client.send(ann, "GET", RECORD.DETAIL(order!.id))).data!.fields[link.id] ?? null;
  // so that the state has an entry of this table's own
  await client.fill(ann, customers, { 名称: "Schulz" });
  const { id } = (await historyOf(customers)).operations[0]!;

  const updates = [{ record_id: order!.id, fields: { [link.id]: null } }];
  await client.send(ann, "POST", RECORD.BULK_UPDATE, { updates });
  expect(await linked()).toBeNull();
  await client.send(ann, "POST", TABLE_VERSION.RESTORE(customers.id), { history_id: id });
  expect(await linked()).toMatchObject([{ title: "Meier" }]);
  // The restore, including what it did to the order, is undone from the customers table.
  await client.send(ann, "POST", UNDO_REDO.UNDO(customers.id));
  expect(await linked()).toBeNull();
});

// From the second round on, the history since the entry holds earlier conversions and their
// returns. fieldChangesSince lets such pairs cancel out: convert, return, convert leaves one step.
it("returns to the same state again and again with no more effort than the first time", async () => {
  const table = await client.createTable(ann);
  const note = (await client.createField(ann, table, { name: "Note", field_type: "text" })).data!;
  await client.fill(ann, table, { Note: "12" });
  const { id } = (await historyOf(table)).operations[0]!;
  for (const target_type of ["number", "long_text", "select", "number"] as const) {
    await client.send(ann, "PUT", FIELD.CONVERT(note.id), { target_type });
    await client.send(ann, "POST", TABLE_VERSION.RESTORE(table.id), { history_id: id });
    const [last] = (await historyOf(table)).operations;
    // A group_count of 1 in each round shows that the restore did one conversion and didn't replay
    // the earlier ones.
    expect(last).toMatchObject({ action_display: "还原历史版本", group_count: 1 });
    expect((await client.fieldsOf(ann, table))[1]).toMatchObject({ field_type: "text" });
  }
});

// Two rules in one: the history is closed to bob until the table is shared with him for editing,
// and after that a field for managers stays hidden in each kind of answer.
it("shows the past to those who may change the table, but for fields that aren't for them", async () => {
  const table = await client.createTable(ann);
  const [name] = (await client.fieldsOf(ann, table)) as [TableField];
  await client.createField(ann, table, { name: "Salary", visibility_roles: ["manager"] });
  const [record] = await client.fill(ann, table, { [name.name]: "Cid", Salary: "secret" });
  for (const path of [UNDO_REDO.TABLE_HISTORY(table.id), TABLE_VERSION.LIST(table.id)])
    expect((await backend.request("GET", path, { token: bob.token })).status).toBe(403);

  const share = { user_ids: [bob.id], permission: "editor" as const };
  await client.send(ann, "POST", RESOURCE_SHARING.INVITE("kivdata", table.id), share);
  const seen = [
    await client.send(bob, "GET", UNDO_REDO.TABLE_HISTORY(table.id)),
    await client.send(bob, "GET", UNDO_REDO.RECORD_HISTORY(record!.id)),
  ];
  const entry = seen[1]!.data!.operations[0]!.id;
  const snapshots = [
    await client.send(bob, "GET", UNDO_REDO.TABLE_SNAPSHOT(table.id, entry)),
    await client.send(bob, "GET", UNDO_REDO.RECORD_SNAPSHOT(record!.id, entry)),
  ];
  // Looking for the visible name first makes sure that the answer has content; an empty one would
  // pass the second check for nothing.
  for (const answer of [...seen, ...snapshots]) {
    expect(JSON.stringify(answer)).toContain("Cid");
    expect(JSON.stringify(answer)).not.toMatch(/Salary|secret/);
  }
  // State 0 lies before Salary was created, so going back there would remove the field. It must
  // still be there after bob's request.
  await client.send(bob, "POST", TABLE_VERSION.RESTORE(table.id), { history_id: "0" });
  expect((await client.fieldsOf(ann, table)).map((field) => field.name)).toEqual([name.name, "Salary"]);
});

/** Moves the clock on by a year: what is older has been forgotten by then, unless a state with a name needs it. */
async function beginNextYear() {
  // 400 days are more than the year after which entries are forgotten.
  backend.skip(400 * DAY);
  await backend.crash();
  // A new login follows the restart, and its token goes into the shared ann object that later
  // requests are sent with.
  const login = { username: ann.phone, password: ann.password, remember_me: true };
  const { data: session } = await backend.request<LoginResult>("POST", AUTH.LOGIN, { body: login });
  ann.token = session!.access_token;
}

// The field starts without choices; filling in a value adds one. Once the history is forgotten, no
// entry tells any more where that choice came from, and clearing the cell must not remove it.
it("keeps a column of a board that somebody brought along long ago, also when its last card leaves", async () => {
  const table = await client.createTable(ann);
  const state = (await client.createField(ann, table, { name: "State", field_type: "select" })).data!;
  const [record] = await client.fill(ann, table, { State: "late" });
  await beginNextYear();
  // Forgetting doesn't happen at a set moment of the test, so the check is repeated until the
  // history is empty.
  await eventually(async () => expect((await historyOf(table)).operations).toEqual([]));
  const updates = [{ record_id: record!.id, fields: { [state.id]: null } }];
  await client.send(ann, "POST", RECORD.BULK_UPDATE, { updates });
  const [, field] = await client.fieldsOf(ann, table);
  expect(field!.options.choices).toMatchObject([{ value: "late" }]);
});

// After the state is saved, a field is deleted and a record added. A year later both must still be
// reversible, although ordinary entries of that age are forgotten.
it("keeps a state with a name for as long as it has one, with the fields that it needs", async () => {
  const table = await client.createTable(ann);
  const [name] = (await client.fieldsOf(ann, table)) as [TableField];
  const note = (await client.createField(ann, table, { name: "Note", field_type: "text" })).data!;
  await client.fill(ann, table, { [name.name]: "A", Note: "kept" });
  const saved = (await client.send(ann, "POST", TABLE_VERSION.SAVE(table.id), { name: "Before" })).data!;
  await client.send(ann, "DELETE", FIELD.DELETE(note.id));
  await client.fill(ann, table, { [name.name]: "B" });
  await beginNextYear();
  expect((await client.send(ann, "GET", TABLE_VERSION.LIST(table.id))).data!.versions).toEqual([saved]);
  const restored = await client.send(ann, "POST", TABLE_VERSION.RESTORE(table.id), { version_id: saved.id });
  // One record is the B that goes again, one field the Note that comes back.
  expect(restored.data).toEqual({ changed_records: 1, changed_fields: 1 });
  const { data } = await client.send(ann, "GET", RECORD.LIST(table.id));
  // The deleted field's cell has to survive the year along with the field itself.
  expect(data!.records.map(({ fields }) => fields)).toEqual([{ [name.id]: "A", [note.id]: "kept" }]);

  await client.send(ann, "DELETE", TABLE_VERSION.DELETE(table.id, saved.id));
  expect((await client.send(ann, "GET", TABLE_VERSION.LIST(table.id))).data!.versions).toEqual([]);
});
