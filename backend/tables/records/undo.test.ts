/*
 * Drives undo and redo through the HTTP API of a test backend and judges the result by reading
 * records, fields and stacks back. Each test starts with a new table that two people can edit,
 * held in variables which the helpers close over. A test writes as ann or bob, asks for undo or
 * redo, and compares what both ended up with. Undo follows the person who asks, so the order of
 * each person's earlier writes decides which step a call reaches, and setup writes count as steps
 * too.
 */
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import { STORAGE } from "#protocol/api/storage.ts";
import { FIELD, RECORD, UNDO_REDO } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { TableField, TableInfo, TableRecord } from "#protocol/tables/model.ts";
import type { TestBackend, TestPerson } from "../../testing.ts";
import { startWithTable, type TableClient } from "../testing.ts";

let backend: TestBackend;
let client: TableClient;
let ann: TestPerson;
let bob: TestPerson;
let table: TableInfo;
let title: TableField;
let amount: TableField;

beforeEach(async () => {
  // The parentheses are needed: without them a line that starts with a brace would be read as a
  // block and not as an assignment to the outer variables.
  ({ backend, client, ann, bob, table } = await startWithTable());
  await share(table);
  // Ann makes this field through the API, so a schema step lies at the bottom of her stack before
  // a test begins. Some tests undo far enough to reach it.
  amount = (await client.createField(ann, table, { name: "Amount", field_type: "number" })).data!;
  // The first field is the one that the tests fill under the name 名称; its id is needed because
  // updates and answers use ids as keys.
  title = (await client.fieldsOf(ann, table))[0]!;
});
afterEach(() => backend.close());

const share = ({ id }: TableInfo) =>
  client.send(ann, "POST", RESOURCE_SHARING.INVITE("kivdata", id), {
    user_ids: [bob.id],
    permission: "editor",
  });
/**
 * No operation_group_id is sent, so two calls count as two steps and not as one request sent
 * again.
 */
const undo = async (who = ann, of = table) => (await client.send(who, "POST", UNDO_REDO.UNDO(of.id))).data!;
const redo = async (who = ann, of = table) => (await client.send(who, "POST", UNDO_REDO.REDO(of.id))).data!;
/**
 * One request deletes all the given records, so a single undo brings them back together.
 */
const remove = (...records: { id: string }[]) =>
  client.send(ann, "POST", RECORD.BULK_DELETE, { record_ids: records.map(({ id }) => id) });
/**
 * A record that is gone gives undefined here instead of a thrown error, and tests rely on that to
 * see that it was removed.
 */
const read = async (record: { id: string }) => (await client.send(ann, "GET", RECORD.DETAIL(record.id))).data;

/**
 * The default group is made anew at each call, so two updates are two undo steps unless a caller
 * passes the same group.
 */
function update(record: { id: string }, fields: Record<string, unknown>, who = ann, group = newId()) {
  const updates = [{ record_id: record.id, fields }];
  return client.send(who, "POST", RECORD.BULK_UPDATE, { updates, operation_group_id: group });
}

it("takes back one change after another and does them again, until something else is changed", async () => {
  const [record] = await client.fill(ann, table, { 名称: "Ann" });
  await update(record!, { [title.id]: "Anna" });
  await update(record!, { [amount.id]: 5 });
  const cells = async () => (await read(record!))?.fields;

  // Steps come back newest first: the amount 5 goes, then Anna turns into Ann, and the third undo
  // removes the record itself.
  expect(await undo()).toMatchObject({ done: true, action: "update", skipped: [] });
  expect(await cells()).toEqual({ [title.id]: "Anna" });
  await undo();
  expect(await cells()).toEqual({ [title.id]: "Ann" });
  expect(await undo()).toMatchObject({ action: "create" });
  expect(await cells()).toBeUndefined();

  // Redo runs the other way, from making the record to the amount. A fourth redo finds nothing and
  // says so with done: false.
  for (const expected of [
    { [title.id]: "Ann" },
    { [title.id]: "Anna" },
    { [title.id]: "Anna", [amount.id]: 5 },
  ]) {
    expect(await redo()).toMatchObject({ done: true });
    expect(await cells()).toEqual(expected);
  }
  expect(await redo()).toMatchObject({ done: false });

  // Two undos and one redo leave the title change done and the amount 5 still waiting to be
  // redone. Writing 7 must drop that waiting step, or redo would put 5 over the newer value.
  await undo();
  await undo();
  await redo();
  await update(record!, { [amount.id]: 7 });
  expect(await redo()).toMatchObject({ done: false });
  const stacks = await client.send(ann, "GET", UNDO_REDO.STACKS(table.id));
  expect(stacks.data).toEqual({ can_undo: true, can_redo: false, next_undo: "update", next_redo: null });
});

it("takes back the same change when it is asked again since the answer got lost", async () => {
  const [record] = await client.fill(ann, table, { 名称: "one" });
  for (const word of ["two", "three", "four"]) await update(record!, { [title.id]: word });
  const words = async () => (await read(record!))!.fields[title.id];
  // Each id is sent twice and must act once: from four, the first undo gives three, and its
  // repetition still gives three. If the repetition counted as a new step, the title would already
  // be two.
  for (const [path, expected] of [
    [UNDO_REDO.UNDO, "three"],
    [UNDO_REDO.UNDO, "two"],
    [UNDO_REDO.REDO, "three"],
  ] as const) {
    const request = { operation_group_id: newId() };
    for (const _ of ["lost", "again"]) {
      const { data } = await client.send(ann, "POST", path(table.id), request);
      expect([data!.done, await words()]).toEqual([true, expected]);
    }
  }
});

it.each(["the column", "the record"])("brings back what both held when %s returns first", async (first) => {
  const options = { foreignTableId: table.id, relationship: "ManyMany" } as const;
  const link = (await client.createField(ann, table, { name: "Link", field_type: "link", options })).data!;
  const [one, other] = await client.fill(
    ann,
    table,
    { 名称: "one", Amount: 1 },
    { 名称: "other", Amount: 2 },
  );
  await update(one!, { [link.id]: [{ id: other!.id }] });
  // The link goes first and Amount second, so bob's undos bring back Amount before the link.
  for (const { id } of [link, amount]) await client.send(bob, "DELETE", FIELD.DELETE(id));
  await remove(other!);
  // takes the number of the deleted one, and nothing else of it
  const [next] = await client.fill(bob, table, { 名称: "next" });
  // Bob has three steps to take back, newest first: making next, deleting Amount, deleting the
  // link. Ann has just the deleted record. Running both orders shows that a link survives while
  // either its column or its target is still missing.
  const steps = [() => undo(ann), async () => [await undo(bob), await undo(bob), await undo(bob)]];
  for (const step of first === "the record" ? steps : steps.toReversed()) await step();
  expect((await read(one!))!.fields[link.id]).toEqual([{ id: other!.id, title: "other" }]);
  expect((await read(other!))!.fields).toMatchObject({ [amount.id]: 2 });
  expect(await read(next!)).toBeUndefined();
});

it("brings a column back to where it was, and puts new ones behind all others", async () => {
  // The title column is cut off, since it stays first throughout.
  const names = async () => (await client.fieldsOf(ann, table)).map(({ name }) => name).slice(1);
  // Bob adds the columns, so ann's two latest steps are her two deletions and her undos don't
  // touch E or First.
  const add = (name: string, beside = {}) => client.createField(bob, table, { name, ...beside });
  for (const name of ["B", "C", "D"]) await add(name);
  const [, , b, c] = await client.fieldsOf(ann, table);
  for (const { id } of [b!, c!]) await client.send(ann, "DELETE", FIELD.DELETE(id));
  await add("E");
  await add("First", { reference_field_id: amount.id, insert_position: "before" });
  expect(await names()).toEqual(["First", "Amount", "D", "E"]);
  // C returns first and then B, each to its place between Amount and D, although First and E have
  // been added meanwhile.
  await undo();
  await undo();
  expect(await names()).toEqual(["First", "Amount", "B", "C", "D", "E"]);
});

it("leaves what somebody else has written since, and takes back nobody else's changes", async () => {
  const [record] = await client.fill(ann, table, { 名称: "Ann", Amount: 1 });
  await update(record!, { [title.id]: "Anna", [amount.id]: 2 });
  await update(record!, { [title.id]: "Annie" }, bob);

  // One step changed two cells, and they are judged separately: Amount goes back from 2 to 1,
  // while the title stays Annie because bob wrote it later.
  expect((await undo()).skipped).toEqual([{ record_id: record!.id, field_id: title.id }]);
  expect((await read(record!))!.fields).toEqual({ [title.id]: "Annie", [amount.id]: 1 });
  // Bob's word also keeps the record that Ann made
  expect((await undo()).skipped).toEqual([{ record_id: record!.id, field_id: title.id }]);
  expect(await read(record!)).toBeDefined();

  // Bob gets back the value that his own write replaced, which is Anna and not the Ann from the
  // beginning.
  await undo(bob);
  expect((await read(record!))!.fields[title.id]).toBe("Anna");
});

it("takes back a paste of many requests as one step", async () => {
  // Both requests carry this one id, which is what joins their 600 records into a single step.
  const operation_group_id = newId();
  for (const part of [0, 1]) {
    const records = Array.from({ length: 300 }, (_, index) => ({ [amount.id]: part * 300 + index }));
    await client.send(ann, "POST", RECORD.BULK_CREATE, { table_id: table.id, records, operation_group_id });
  }
  // two keys pressed at once are two steps
  const [first, second] = await Promise.all([undo(), undo()]);
  // The first undo takes all 600 records, so the second one already reaches the making of Amount
  // in the setup.
  expect([first.action, second.action]).toEqual(["create", "schema"]);
  expect(await count()).toBe(0);
  // Taking back is itself a write, so the table's version goes up and not back to an earlier
  // number.
  expect(first.latest_version).toBeGreaterThan(first.previous_version);
  // The field has to return before the records whose cells are in it, hence two redos in this
  // order.
  await redo();
  await redo();
  expect(await count()).toBe(600);

  async function count() {
    const card = backend.resources.kindOf("kivdata")!.card!({ userId: ann.id }, table.id);
    return card.preview_table!.total_rows;
  }
});

it("brings deleted records back as they were: place, cells, maker and links from all sides", async () => {
  const friends = { foreignTableId: table.id, relationship: "ManyMany" as const };
  const boss = { foreignTableId: table.id, relationship: "ManyOne" as const, isOneWay: true };
  await client.createField(ann, table, { name: "Friends", field_type: "link", options: friends });
  await client.createField(ann, table, { name: "Boss", field_type: "link", options: boss });
  // The default makes the empty Note of the first record telling: if returning records were
  // treated like new ones, it would come back as "new" instead of empty.
  const rules = { default_value: { mode: "literal" as const, value: "new" } };
  await client.createField(ann, table, { name: "Note", ...rules });
  const [one, two] = await client.fill(
    ann,
    table,
    { 名称: "one", Note: null },
    { 名称: "two" },
    { 名称: "three" },
  );
  const byName = new Map((await client.fieldsOf(ann, table)).map(({ name, id }) => [name, id]));
  // The two records point at each other, so when both are deleted neither is there for the other's
  // link until both have returned.
  await update(one!, { [byName.get("Friends")!]: [two!.id], [byName.get("Boss")!]: two!.id });
  await update(two!, { [byName.get("Boss")!]: one!.id });
  const before = await titlesAnd(one!, two!);

  // Both orders of deletion are tried, and then one record alone, whose links from the remaining
  // record must also return.
  for (const records of [[one!, two!], [two!, one!], [two!]]) {
    await remove(...records);
    expect(await undo()).toMatchObject({ done: true, skipped: [] });
    expect(await titlesAnd(one!, two!)).toEqual(before);
  }
  // the two changes, and then making the records: nobody else had a hand in it
  for (let step = 0; step < 3; step++) expect(await undo()).toMatchObject({ done: true, skipped: [] });
  expect(await read(one!)).toBeUndefined();

  // The titles come in row order and so reveal a record that returned to another place; the cells,
  // time and maker are compared beside them.
  async function titlesAnd(...records: TableRecord[]) {
    const card = backend.resources.kindOf("kivdata")!.card!({ userId: ann.id }, table.id);
    const all = await Promise.all(records.map(read));
    const own = all.map((record) => [record!.fields, record!.created_at, record!.created_by_id]);
    return [card.preview_table!.rows.map((row) => row[title.id]), own];
  }
});

it("makes files in cells the table's own, takes nobody else's, and brings them back with their cell", async () => {
  const files = (await client.createField(ann, table, { name: "Files", field_type: "attachment" })).data!;
  const [plan, secret] = [await client.upload(ann, "plan"), await client.upload(ann, "secret")];
  // Asks as bob, who uploaded neither file, so a yes can come just from the table that he shares.
  const mayRead = async (file: string) =>
    (await backend.request("GET", STORAGE.FILE(file), { token: bob.token })).status === 200;
  const [record] = await client.fill(ann, table, {
    名称: "Ann",
    Files: [{ file_id: plan, name: "Plan.txt" }],
  });
  expect(await mayRead(plan)).toBe(true);

  // Knowing a file's id is not enough to put it into a cell: the write is refused for that cell,
  // and bob still can't read the file afterwards.
  const { data } = await update(record!, { [files.id]: [{ file_id: secret, name: "x" }] }, bob);
  expect(data!.errors).toMatchObject([{ record_id: record!.id, field_id: files.id, code: "FILE_GONE" }]);
  expect(await mayRead(secret)).toBe(false);

  await update(record!, { [files.id]: null }, bob);
  await undo(bob);
  expect((await read(record!))!.fields[files.id]).toMatchObject([{ file_id: plan, name: "Plan.txt" }]);
});

describe("fields", () => {
  const names = async (of = table) => (await client.fieldsOf(ann, of)).map(({ name }) => name);

  it("come back with their cells, and with the other end of their links", async () => {
    const orders = await client.createTable(ann, { name: "Orders" });
    const options = { foreignTableId: orders.id };
    const link = (await client.createField(ann, table, { name: "Orders", field_type: "link", options }))
      .data!;
    const [order] = await client.fill(ann, orders, { 名称: "No. 1" });
    const [record] = await client.fill(ann, table, { 名称: "Ann", Amount: 5, Orders: [order!.id] });
    const [before, there] = [await read(record!), await names(orders)];

    // Deleting the link also removes its other end from Orders, which is why both tables are left
    // with one column.
    for (const { id } of [amount, link]) await client.send(ann, "DELETE", FIELD.DELETE(id));
    expect([await names(), await names(orders)]).toEqual([["名称"], ["名称"]]);
    expect(await undo()).toMatchObject({ restorable_fields: [link.id], unrestorable_fields: [] });
    await undo();
    expect((await read(record!))!.fields).toEqual(before!.fields);
    expect(await names(orders)).toEqual(there);

    // The deletion undone last was that of Amount, so this redo removes Amount again and leaves
    // Orders.
    await redo();
    expect(await names()).toEqual(["名称", "Orders"]);
  });

  it("that somebody else has filled stay when their maker takes them back", async () => {
    const options = { foreignTableId: table.id };
    const link = (await client.createField(ann, table, { name: "Friends", field_type: "link", options }))
      .data!;
    const [record] = await client.fill(bob, table, { 名称: "Ann" });
    await update(record!, { [amount.id]: 5, [link.id]: [record!.id] }, bob);
    // though she was the last in that record
    await update(record!, { [title.id]: "Anna" });
    const before = await names();
    // This takes back the title. The next two undos reach the making of Friends and then of
    // Amount, and both columns stay because bob has filled them.
    await undo();
    expect(await undo()).toMatchObject({ restorable_fields: [] });
    expect(await undo()).toMatchObject({ restorable_fields: [], unrestorable_fields: [amount.id] });
    expect(await names()).toEqual(before);
  });

  it("in which nobody writes go back whoever has changed the records", async () => {
    await client.fill(bob, table, { 名称: "Ann" });
    const before = await names();
    // The values of this type come from changes to the record and not from anybody's writing, so
    // they don't hold the column back.
    await client.createField(ann, table, { name: "Changed", field_type: "last_modified_time" });
    await undo();
    expect(await names()).toEqual(before);
  });

  it("get their old type again with what was lost, and with what was written since", async () => {
    const note = (await client.createField(ann, table, { name: "Note" })).data!;
    const [one, two] = await client.fill(ann, table, { Note: "about 5" }, { Note: "7" });
    // "about 5" is no number and its cell becomes empty, while "7" turns into 7.
    await client.send(ann, "PUT", FIELD.CONVERT(note.id), { target_type: "number" });
    const cells = async () => [(await read(one!))!.fields[note.id], (await read(two!))!.fields[note.id]];
    expect(await cells()).toEqual([undefined, 7]);
    await update(two!, { [note.id]: 8 }, bob);
    await update(one!, { [title.id]: "changed elsewhere" }, bob);

    await undo();
    // The first cell regains its lost text although bob changed another cell of that record. The
    // second holds bob's 8 as text and not the old "7".
    expect(await cells()).toEqual(["about 5", "8"]);
    await redo();
    expect(await cells()).toEqual([undefined, 8]);
  });
});

describe("links that belong to one record", () => {
  it("go back to whom they were taken from, but not away from who has got them since", async () => {
    const orders = await client.createTable(ann, { name: "Orders" });
    await share(orders);
    const options = { foreignTableId: orders.id, relationship: "OneMany" as const };
    const link = (await client.createField(ann, table, { name: "Orders", field_type: "link", options }))
      .data!;
    const [order] = await client.fill(ann, orders, { 名称: "No. 1" });
    const [first, second, third] = await client.fill(
      ann,
      table,
      { 名称: "first", Orders: order!.id },
      { 名称: "second" },
      { 名称: "third" },
    );
    // Gives the titles of those among the three records that hold the order; when a record outside
    // them has it, the list is empty.
    const holder = async () => {
      const all = await Promise.all([first!, second!, third!].map(read));
      return all.filter((record) => record!.fields[link.id]).map((record) => record!.fields[title.id]);
    };

    await update(second!, { [link.id]: order!.id });
    expect(await holder()).toEqual(["second"]);
    await undo();
    expect(await holder()).toEqual(["first"]);

    // also when it was the first of many new records that took it
    const records = Array.from({ length: 150 }, (_, index) => (index ? {} : { [link.id]: order!.id }));
    await client.send(ann, "POST", RECORD.BULK_CREATE, { table_id: table.id, records });
    expect(await holder()).toEqual([]);
    expect((await undo()).skipped).toEqual([]);
    expect(await holder()).toEqual(["first"]);

    await update(second!, { [link.id]: order!.id });
    await update(third!, { [link.id]: order!.id }, bob);
    // Ann's step took the order from first, but bob has since given it to third. Handing it back
    // would undo his work, so the cell is reported as skipped and third keeps it.
    expect((await undo()).skipped).not.toEqual([]);
    expect(await holder()).toEqual(["third"]);
  });
});
