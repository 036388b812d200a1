/*
 * Takes work of agents on tables back and forth, and compares what the tables then hold. A change
 * sent with a run's header counts as the agent's, the same request without it as the person's own.
 * Taking back is itself noted under a run id, so that handing this id to `takeBack` undoes it;
 * names like "rewind" and "undo" mark the two directions. Each test has a backend of its own,
 * which lets several of them use the same run ids.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { AGENT_RUN_HEADER } from "#protocol/api/notice.ts";
import { withQuery } from "#protocol/api/path.ts";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import { FIELD, IMPORT_EXPORT, RECORD, TABLE } from "#protocol/api/table.ts";
import type { TableRecord } from "#protocol/tables/model.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";
import { createTableClient, type TableClient } from "./testing.ts";

let backend: TestBackend;
let client: TableClient;
let organization_id: string;
let ann: TestPerson;
let bob: TestPerson;

beforeEach(async () => {
  backend = await startTestBackend();
  const team = await backend.createTeam();
  organization_id = team.id;
  ann = team.owner;
  bob = await team.add("editor");
  client = createTableClient(backend, team.id);
});
afterEach(() => backend.close());

const byAgent = (run: string) => ({ [AGENT_RUN_HEADER]: `${run} session` });
/**
 * Goes to the resource desk directly, as Ann. `as` is the run under which the taking back itself
 * is noted, and tables in `leave` are passed over.
 */
const takeBack = (runs: string[], as: string, leave: string[] = []) =>
  backend.resources.takeBack({ userId: ann.id, run: { id: as, session_id: "session" } }, runs, leave);
const impactOf = (person: TestPerson, ...runs: string[]) =>
  backend.resources.impactOf({ userId: person.id }, runs);

/** A person's change, or that of their agent's run. */
function update(record: TableRecord, fields: Record<string, unknown>, run?: string) {
  const body = { updates: [{ record_id: record.id, fields }], field_key_type: "name" as const };
  // Without a run no header goes along, and the change counts as a person's, which taking back
  // must leave alone.
  return client.send(ann, "POST", RECORD.BULK_UPDATE, body, run ? byAgent(run) : {});
}

const add = (table_id: string, fields: Record<string, unknown>, run: string) =>
  client.send(ann, "POST", RECORD.CREATE, { table_id, fields, fieldKeyType: "name" }, byAgent(run));

async function cellsOf({ id }: { id: string }) {
  const { data } = await client.send(ann, "GET", RECORD.LIST(id));
  return data!.records.map(({ fields }) => Object.values(fields).join(" "));
}

it("what agents did to records goes back and comes again, but for what people have changed since", async () => {
  const table = await client.createTable(ann);
  await client.send(ann, "POST", RESOURCE_SHARING.INVITE("kivdata", table.id), {
    user_ids: [bob.id],
    permission: "viewer",
  });
  const [a, b, c] = await client.fill(ann, table, { 名称: "a" }, { 名称: "b" }, { 名称: "c" });
  await update(a!, { 名称: "A" }, "first");
  await update(b!, { 名称: "B" }, "first");
  await update(a!, { 名称: "AA" }, "second");
  await add(table.id, { 名称: "new" }, "second");
  await client.send(ann, "DELETE", RECORD.DELETE(c!.id), undefined, byAgent("second"));
  await update(b!, { 名称: "mine" });

  const runs = ["first", "second"];
  // The runs made five changes, but three records count: both changes to a are one update, "new"
  // is one insertion and c one deletion. Record b is missing, as Ann has written over it since.
  const details = { records_inserted: 1, records_updated: 1, records_deleted: 1 };
  expect(await impactOf(ann, ...runs)).toEqual([
    { type: "kivdata", id: table.id, title: "客户", changes: 3, details },
  ]);
  // Bob can read the table, but work is shown only to those who are at least its editors.
  expect(await impactOf(bob, ...runs)).toEqual([]);
  await takeBack(runs, "nothing", [table.id]);
  expect(await cellsOf(table)).toEqual(["AA", "mine", "new"]);
  // Undoing clears the mark that taking back had set on the runs' changes, so they stand again.
  // The second round shows that they can then be taken back once more.
  for (const round of ["one", "two"]) {
    await takeBack(runs, `rewind:${round}`);
    expect(await cellsOf(table)).toEqual(["a", "mine", "c"]);
    expect(await impactOf(ann, ...runs)).toEqual([]);
    await takeBack([`rewind:${round}`], `undo:${round}`);
    expect(await cellsOf(table)).toEqual(["AA", "mine", "new"]);
  }
});

it("links come back also to records that the agent deleted afterwards, in another table", async () => {
  const [orders, customers] = [await client.createTable(ann), await client.createTable(ann)];
  const options = { foreignTableId: customers.id };
  await client.createField(ann, orders, { name: "For", field_type: "link", options });
  const [customer] = await client.fill(ann, customers, { 名称: "Meier" });
  const [order] = await client.fill(ann, orders, { 名称: "No. 1", For: [customer!.id] });
  const linked = async () =>
    Object.values((await client.send(ann, "GET", RECORD.DETAIL(order!.id))).data!.fields)[1];

  // The order matters: the link is cleared before its customer is deleted. Going backwards, the
  // customer is there again before the order links to it; the other way round the link would have
  // no record to point to.
  await update(order!, { For: null }, "run");
  await client.send(ann, "DELETE", RECORD.DELETE(customer!.id), undefined, byAgent("run"));
  await takeBack(["run"], "rewind");
  expect(await linked()).toEqual([{ id: customer!.id, title: "Meier" }]);
  await takeBack(["rewind"], "undo");
  expect(await linked()).toBeUndefined();
});

it("what an agent has imported goes and comes again, but for what people have changed since", async () => {
  const table = await client.createTable(ann);
  await client.fill(ann, table, { 名称: "mine" });
  // More rows than the 500 changes of records that usually go back in one step. Pieces of an
  // import are exempt from that bound, as each goes by itself with all its records.
  const names = Array.from({ length: 700 }, (_, row) => `No. ${row}`);
  const imported = await fetch(`${backend.url}/api${IMPORT_EXPORT.IMPORT_FILE(table.id)}`, {
    method: "POST",
    headers: { ...backend.headersOf(ann.token), ...byAgent("run") },
    body: ["名称", ...names].join("\n"),
  });
  // the answer begins before the import has ended where that takes long
  expect(await imported.json()).toMatchObject({ data: { created_count: 700 } });
  const count = async () => (await client.send(ann, "GET", RECORD.LIST(table.id))).data!.total;
  const details = { records_inserted: 700, records_updated: 0, records_deleted: 0 };
  expect(await impactOf(ann, "run")).toMatchObject([{ changes: 700, details }]);
  await takeBack(["run"], "rewind");
  expect(await cellsOf(table)).toEqual(["mine"]);
  await takeBack(["rewind"], "undo");
  expect(await count()).toBe(701);

  const { records } = (await client.send(ann, "GET", RECORD.LIST(table.id))).data!;
  // The last record listed is an imported one, as "mine" was there first. Changed without a run,
  // it drops out of the count, 700 - 1 = 699, and outlives the next taking back.
  await update(records.at(-1)!, { 名称: "changed" });
  expect(await impactOf(ann, "run")).toMatchObject([{ changes: 699 }]);
  await takeBack(["run"], "rewind again");
  expect(await cellsOf(table)).toEqual(["mine", "changed"]);
});

it("an agent's new fields go with their cells, and stay where somebody has written into them", async () => {
  const table = await client.createTable(ann);
  const [record] = await client.fill(ann, table, { 名称: "a" });
  const fields = ["Status", "Note"].map((name) => ({ name, field_type: "text" as const }));
  await client.send(ann, "POST", FIELD.BULK_CREATE(table.id), { fields }, byAgent("run"));
  await update(record!, { Status: "open" }, "run");
  await update(record!, { Note: "mine" });

  // The last change goes first, so the run's cell in "Status" is emptied before the creation of
  // the fields is taken back. "Status" is empty by then and goes, while "Note" still holds "mine"
  // and stays.
  await takeBack(["run"], "rewind");
  expect((await client.fieldsOf(ann, table)).map(({ name }) => name)).toEqual(["名称", "Note"]);
  expect(await cellsOf(table)).toEqual(["a mine"]);
  await takeBack(["rewind"], "undo");
  const names = new Map((await client.fieldsOf(ann, table)).map(({ id, name }) => [id, name]));
  const { data } = await client.send(ann, "GET", RECORD.DETAIL(record!.id));
  const cells = Object.entries(data!.fields).map(([id, value]) => [names.get(id), value]);
  expect(Object.fromEntries(cells)).toEqual({ 名称: "a", Status: "open", Note: "mine" });
});

it("a table that an agent has made goes to the trash, unless somebody else has worked in it", async () => {
  const make = async (name: string) =>
    (await client.send(ann, "POST", TABLE.CREATE, { organization_id, name }, byAgent("first"))).data!;
  const [made, used] = [await make("Made"), await make("Used")];
  const [title] = await client.fieldsOf(ann, made);
  await add(made.id, { [title!.name]: "row" }, "second");
  await client.fill(ann, used, { [title!.name]: "mine" });
  const standing = async () => {
    const { data } = await client.send(ann, "GET", withQuery(TABLE.LIST, { organization_id }));
    return data!.tables.map(({ name }) => name).toSorted();
  };

  // what a later run did and was taken back is nobody's work
  await takeBack(["second"], "rewind:second");
  // "Made" has no standing change but its own creation, so it would go. "Used" holds a person's
  // record and is only reported, with the reason why it stays. Were "second" not taken back
  // before, its row would keep "Made" as well.
  expect(await impactOf(ann, "first")).toEqual([
    { type: "kivdata", id: made.id, title: "Made", changes: 1, isRemoved: true },
    { type: "kivdata", id: used.id, title: "Used", changes: 1, reason: "changed_since" },
  ]);
  await takeBack(["first"], "rewind:first");
  expect(await standing()).toEqual(["Used"]);
  // The table returns from the trash as a whole, but without its row: that belongs to "second" and
  // needs "rewind:second" taken back too.
  await takeBack(["rewind:first"], "undo:first");
  expect(await standing()).toEqual(["Made", "Used"]);
  await takeBack(["rewind:second"], "undo:second");
  expect(await cellsOf(made)).toEqual(["row"]);
});
