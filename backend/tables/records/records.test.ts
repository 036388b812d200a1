/*
 * Runs the requests for records against a whole backend and checks both the answers and what can
 * be read afterwards. Before each test there is a fresh backend with one table, which has a title
 * and a number field, and `events` gathers the changes that windows would hear of. The tests go
 * through writing, choices, refusals, repeated requests, conflicts, defaults, patterns, places and
 * rights, and end with links between two tables. Most requests are ann's; bob comes in where
 * somebody without rights of their own is needed.
 */
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import { RECORD, TABLE, TABLE_EVENT, UNDO_REDO } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { TableField, TableInfo, TableRecord } from "#protocol/tables/model.ts";
import type { BackendEvent } from "../../core/events.ts";
import type { TestBackend, TestPerson } from "../../testing.ts";
import { startWithTable, type TableClient } from "../testing.ts";

let backend: TestBackend;
let client: TableClient;
let ann: TestPerson;
let bob: TestPerson;
let table: TableInfo;
let title: TableField;
let amount: TableField;
let events: BackendEvent[];

// The order matters: `amount` is made before the subscription, and `events` is emptied before it,
// so that a test finds only what its own requests have caused. `title` is the field that the table
// has from the start, hence the first.
beforeEach(async () => {
  ({ backend, client, ann, bob, table } = await startWithTable());
  amount = (await client.createField(ann, table, { name: "Amount", field_type: "number" })).data!;
  title = (await client.fieldsOf(ann, table))[0]!;
  events = [];
  backend.events.subscribe((event) => void (event.type === TABLE_EVENT.DELTA && events.push(event)));
});
afterEach(() => backend.close());

/**
 * Sends one record's cells as ann. Without `base` the request has no `base_snapshot` at all, so
 * the writer doesn't say which values they had seen.
 */
const update = (record: TableRecord, fields: Record<string, unknown>, base?: Record<string, unknown>) =>
  client.send(ann, "POST", RECORD.BULK_UPDATE, {
    updates: [{ record_id: record.id, fields, ...(base && { base_snapshot: base }) }],
  });
const read = async (record: { id: string }) => (await client.send(ann, "GET", RECORD.DETAIL(record.id))).data;

it("writes cells, tells each version and the one before, and counts nothing that stays as it is", async () => {
  const [record] = await client.fill(ann, table, { 名称: "Ann", Amount: "12.5" });
  expect(record).toMatchObject({ fields: { [title.id]: "Ann", [amount.id]: 12.5 }, version: 1 });

  // An emptied text leaves no cell behind: the record then reads as the amount alone, without a
  // title of "".
  const { data } = await update(record!, { [amount.id]: 13, [title.id]: "" });
  expect(data).toMatchObject({ previous_version: 1, latest_version: 2, success_count: 1 });
  expect((await read(record!))!.fields).toEqual({ [amount.id]: 13 });
  // The text "13" is read as the number 13, which is there already. The update counts as a
  // success, yet the version stays at 2 and no event is sent, so two events remain below.
  const same = await update(record!, { [amount.id]: "13" });
  expect(same.data).toMatchObject({ previous_version: 2, latest_version: 2, success_count: 1 });

  expect(
    events.map(({ payload }) => [payload.action, payload.previous_version, payload.latest_version]),
  ).toEqual([
    ["records.created", 0, 1],
    ["records.updated", 1, 2],
  ]);
  expect(events[1]!.payload).toMatchObject({ records: [{ id: record!.id }], metadata: { total: 1 } });
});

it("offers the choices that somebody brings along, but no column of texts", async () => {
  const choices = [{ value: "open", label: "Open", color: "#fff" }];
  const options = { choices };
  const { data: state } = await client.createField(ann, table, {
    name: "State",
    field_type: "select",
    options,
  });
  // "Open" is the label of a choice that exists and adds none; "late" is new and is added once,
  // although two records bring it.
  const records = ["Open", "late", "late"].map((value) => ({ [state!.id]: value }));
  const { data } = await client.send(ann, "POST", RECORD.BULK_CREATE, { table_id: table.id, records });
  const offered = async () =>
    (await client.fieldsOf(ann, table))
      .find(({ id }) => id === state!.id)!
      .options.choices!.map(({ value }) => value);
  expect(await offered()).toEqual(["open", "late"]);

  const [record] = data!.records;
  // Thirty different texts in one request look like a column of texts, so none becomes a choice.
  // Clearing the only cell with "open" doesn't take that choice away either.
  const texts = Array.from({ length: 30 }, (_, index) => ({ [state!.id]: `text ${index}` }));
  await client.send(ann, "POST", RECORD.BULK_CREATE, { table_id: table.id, records: texts });
  await update(record!, { [state!.id]: null });
  expect(await offered()).toEqual(["open", "late"]);
});

// The undo must follow the update directly, since it takes back the latest change. "new" came with
// that update and goes with it, while "late" came with the records before and stays.
it("takes back the choices that came with a change, but none that somebody has only moved on from", async () => {
  const { data: state } = await client.createField(ann, table, { name: "State", field_type: "multi_select" });
  const offered = async () => {
    const fields = await client.fieldsOf(ann, table);
    return fields.find(({ id }) => id === state!.id)!.options.choices?.map(({ value }) => value) ?? [];
  };
  const records = [{ [state!.id]: ["late"] }, { [title.id]: "Ann" }];
  const { data } = await client.send(ann, "POST", RECORD.BULK_CREATE, { table_id: table.id, records });
  const [, other] = data!.records;
  await update(other!, { [state!.id]: ["new", "late"] });
  expect(await offered()).toEqual(["late", "new"]);
  await client.send(ann, "POST", UNDO_REDO.UNDO(table.id));
  expect(await offered()).toEqual(["late"]);
  await client.send(ann, "POST", UNDO_REDO.REDO(table.id));
  expect(await offered()).toEqual(["late", "new"]);

  // This is an ordinary edit and no undo: "new" is in no cell any more, but it is still offered.
  await update(other!, { [state!.id]: ["late"] });
  expect(await offered()).toEqual(["late", "new"]);
});

// Each record stands for itself. The errors name the places in the request, 0 and 2, so a client
// can tell which of its records failed although the answer holds just the one from place 1.
it("refuses a record with a wrong cell and writes the others", async () => {
  const records = [{ [amount.id]: "many" }, { [amount.id]: 2 }, { unknown: 1 }];
  const { data } = await client.send(ann, "POST", RECORD.BULK_CREATE, { table_id: table.id, records });
  expect(data!.records).toMatchObject([{ fields: { [amount.id]: 2 } }]);
  expect(data!.errors).toMatchObject([
    { index: 0, field_id: amount.id, code: "invalid_number", message: "Amount: 不是有效的数字" },
    { index: 2, code: "FIELD_GONE" },
  ]);
});

it("makes a record once, also when the answer got lost", async () => {
  const request = { table_id: table.id, id: newId(), fields: { [title.id]: "Ann" } };
  const first = await client.send(ann, "POST", RECORD.CREATE, request);
  // The second request has the same id but no cells. It gets the record as it was first made,
  // which shows that a repetition neither adds a record nor changes the one there is.
  const again = await client.send(ann, "POST", RECORD.CREATE, { ...request, fields: {} });
  expect(again.data).toMatchObject({ id: request.id, fields: first.data!.fields });
  expect((await client.send(ann, "GET", TABLE.STATS(table.id))).data!.record_count).toBe(1);

  // An id that is taken in one table can't be used in another: here the whole request fails
  // instead of answering with a record from elsewhere.
  const other = await client.createTable(ann);
  const elsewhere = await client.send(ann, "POST", RECORD.CREATE, { table_id: other.id, id: request.id });
  expect(elsewhere.status).toBe(400);
});

it("deletes records once, and says of whoever still writes into them that they are gone", async () => {
  const [one, two] = await client.fill(ann, table, { 名称: "one" }, { 名称: "two" });
  const remove = (...record_ids: string[]) => client.send(ann, "POST", RECORD.BULK_DELETE, { record_ids });
  await remove(one!.id);
  // Deleting again is a success, so that a client whose answer got lost can repeat the request.
  // Only an id that never existed fails, as `nowhere` does below, where the count of 2 includes
  // the record that had gone before.
  expect((await remove(one!.id)).data).toMatchObject({
    deleted_record_ids: [one!.id],
    failed_record_ids: [],
  });
  const nowhere = newId();
  const { data } = await remove(one!.id, two!.id, nowhere);
  expect(data).toMatchObject({ success_count: 2, failed_record_ids: [nowhere] });
  expect((await update(one!, { [title.id]: "late" })).data!.errors).toMatchObject([{ code: "RECORD_GONE" }]);
  // The id of a deleted record stays used up: a late request to create it must not bring the
  // record back.
  const again = { table_id: table.id, records: [{}], record_ids: [one!.id] };
  const { data: made } = await client.send(ann, "POST", RECORD.BULK_CREATE, again);
  expect(made).toMatchObject({ records: [], errors: [{ code: "RECORD_GONE" }] });
});

// The last writer wins. The second update says that it started from "Ann", but "Anna" is there by
// then, so "Annie" is written and the answer names all three values.
it("writes over what somebody else wrote meanwhile, and says so", async () => {
  const [record] = await client.fill(ann, table, { 名称: "Ann" });
  await update(record!, { [title.id]: "Anna" });
  const { data } = await update(record!, { [title.id]: "Annie" }, { [title.id]: "Ann" });
  expect(data!.conflicts).toEqual([
    { record_id: record!.id, field_id: title.id, base: "Ann", current: "Anna", written: "Annie" },
  ]);
  expect((await read(record!))!.fields[title.id]).toBe("Annie");
});

it("fills in defaults where nothing was said, and only there", async () => {
  const options = { formatting: { time: "None", timeZone: "UTC" } };
  const literal = { mode: "literal" as const, value: 5 };
  await client.createField(ann, table, { name: "Rank", field_type: "rating", default_value: literal });
  await client.createField(ann, table, {
    name: "Day",
    field_type: "date",
    default_value: { mode: "created_time" },
    options,
  });
  await client.createField(ann, table, {
    name: "By",
    field_type: "user",
    default_value: { mode: "creator" },
  });
  // an author's mistake keeps nobody from adding records
  await client.createField(ann, table, {
    name: "Wrong",
    field_type: "number",
    default_value: { ...literal, value: "x" },
  });
  // The title and the amount come first and are skipped; the field "Wrong" comes last and is left
  // out.
  const [, , rank, day, by] = await client.fieldsOf(ann, table);

  // A missing cell gets the default, while null and "" count as said and stay empty. So the second
  // record has only its day, as nothing was said about that. Both comparisons are exact, which
  // also shows that "Wrong" gives no cell.
  const [full, partly] = await client.fill(ann, table, {}, { Rank: null, By: "" });
  const today = new Date(backend.now()).toISOString().slice(0, 10);
  expect(full!.fields).toEqual({ [rank!.id]: 5, [day!.id]: today, [by!.id]: ann.id });
  expect(partly!.fields).toEqual({ [day!.id]: today });
});

it("holds nobody up by a pattern that never ends", async () => {
  const validation_rules = { pattern: "^(a+)+$", message: "只能是 a" };
  const { data: field } = await client.createField(ann, table, { name: "Code", validation_rules });
  // On the second text the pattern tries the ways to split 40 letters into groups, and their
  // number doubles with each letter. "aaa" stands first so that its answer is there before time
  // runs out; the other then counts as not matching.
  const records = ["aaa", `${"a".repeat(40)}b`].map((text) => ({ [field!.id]: text }));
  const begin = performance.now();
  const { data } = await client.send(ann, "POST", RECORD.BULK_CREATE, { table_id: table.id, records });
  // The limit is wide on purpose: patterns get 50 ms, and the rest is room for a slow machine.
  // Without a limit for patterns the request wouldn't come back in any useful time.
  expect(performance.now() - begin).toBeLessThan(5000);
  expect(data!.records).toHaveLength(1);
  expect(data!.errors).toMatchObject([{ index: 1, code: "pattern", message: "Code: 只能是 a" }]);
});

it("puts records beside others, with the values of their group", async () => {
  const [first, last] = await client.fill(ann, table, { 名称: "first" }, { 名称: "last" });
  const order_context = {
    anchor_record_id: last!.id,
    position: "before" as const,
    group_values: { [amount.id]: 7 },
  };
  // "a" says nothing about the amount and takes the group's 7; "b" brings its own 8, which goes
  // before the value of the group.
  const records = [{ [title.id]: "a" }, { [title.id]: "b", [amount.id]: 8 }];
  const { data } = await client.send(ann, "POST", RECORD.BULK_CREATE, {
    table_id: table.id,
    records,
    order_context,
  });
  expect(data!.records.map(({ fields }) => fields[amount.id])).toEqual([7, 8]);
  // The order is read from the preview on the table's card: both records stand before the anchor
  // and in the order of the request.
  const card = backend.resources.kindOf("kivdata")!.card!({ userId: ann.id }, table.id);
  expect(card.preview_table!.rows.map((row) => row[title.id])).toEqual(["first", "a", "b", "last"]);
  expect(first!.order).toBe(0);
});

// Bob's orders link to ann's table, so his rights there change while his own table stays his. He
// needs to be an editor at first, to make the field and the first link.
it("adds links only for whoever may write at their other end, and lets all others keep and remove them", async () => {
  const orders = await client.createTable(bob, { name: "Orders" });
  const shareTable = (permission: "viewer" | "editor") =>
    client.send(ann, "POST", RESOURCE_SHARING.INVITE("kivdata", table.id), {
      user_ids: [bob.id],
      permission,
    });
  await shareTable("editor");
  const options = { foreignTableId: table.id };
  const { data: link } = await client.createField(bob, orders, { name: "Who", field_type: "link", options });
  const [known, secret] = await client.fill(ann, table, { 名称: "Known" }, { 名称: "Secret" });
  const [order] = await client.fill(bob, orders, { Who: known!.id });
  // Sets the whole cell to these ids, so leaving one out removes its link. It returns the codes of
  // the errors; an empty list means that the cell was written.
  const linkTo = async (...ids: string[]) => {
    const updates = [{ record_id: order!.id, fields: { [link!.id]: ids } }];
    const { data } = await client.send(bob, "POST", RECORD.BULK_UPDATE, { updates });
    return data!.errors.map(({ code }) => code);
  };

  await client.send(ann, "DELETE", RESOURCE_SHARING.REMOVE_COLLABORATOR("kivdata", table.id, bob.id));
  // One link that is new is enough to refuse the cell, though the other was there before. The
  // refusal leaves nothing behind at the far end, as the next line shows.
  expect(await linkTo(known!.id, secret!.id)).toEqual(["LINK_DENIED"]);
  expect((await read(secret!))!.fields).toEqual({ [title.id]: "Secret" });
  await shareTable("viewer");
  expect(await linkTo(secret!.id)).toEqual(["LINK_DENIED"]);
  // A viewer may add no link either, but this cell adds none: the link to `known` has outlasted
  // both refusals. Emptying the cell is allowed as well.
  expect(await linkTo(known!.id)).toEqual([]);
  expect(await linkTo()).toEqual([]);
  expect((await read(known!))!.fields).toEqual({ [title.id]: "Known" });
});

describe("links", () => {
  let orders: TableInfo;
  let link: TableField;
  let back: TableField;
  beforeEach(async () => {
    orders = await client.createTable(ann, { name: "Orders" });
    // One record of `table` can have many orders, and an order has one customer. Making the field
    // also makes its counterpart in `orders`, so `back` can only be read afterwards, as the second
    // field there.
    const options = { foreignTableId: orders.id, relationship: "OneMany" as const };
    link = (await client.createField(ann, table, { name: "Orders", field_type: "link", options })).data!;
    back = (await client.fieldsOf(ann, orders))[1]!;
  });

  it("show from both sides, with titles as they are now, and windows on both hear of it", async () => {
    // The orders must exist before they can be linked. The cell takes a bare id as well as an
    // object with an id, and both come back with their titles.
    const [one, two] = await client.fill(ann, orders, { 名称: "No. 1" }, { 名称: "No. 2" });
    const [customer, other] = await client.fill(
      ann,
      table,
      { 名称: "Ann", Orders: [one!.id, { id: two!.id }] },
      { 名称: "Bob" },
    );
    expect(customer!.fields[link.id]).toEqual([
      { id: one!.id, title: "No. 1" },
      { id: two!.id, title: "No. 2" },
    ]);
    expect((await read(one!))!.fields[back.id]).toEqual([{ id: customer!.id, title: "Ann" }]);

    // Forgets the events of the setup. The new name concerns two tables, since the orders show it
    // as the title of their link: first the record's own table hears of it, then the other.
    events.length = 0;
    await update(customer!, { [title.id]: "Anna" });
    expect((await read(one!))!.fields[back.id]).toEqual([{ id: customer!.id, title: "Anna" }]);
    expect(events.map(({ payload }) => payload.table_id)).toEqual([table.id, orders.id]);

    // an order belongs to one customer
    await update(other!, { [link.id]: [one!.id, "unknown"] });
    // The id that belongs to no record is left out, and the order that exists is linked.
    expect((await read(other!))!.fields[link.id]).toHaveLength(1);
    // Order one has moved: linking it to Bob took it from the first customer, who keeps order two.
    expect((await read(customer!))!.fields[link.id]).toEqual([{ id: two!.id, title: "No. 2" }]);

    await client.send(ann, "DELETE", RECORD.DELETE(customer!.id));
    // With the customer its links go, too, and the order has no cell there any more rather than an
    // empty list.
    expect((await read(two!))!.fields).not.toHaveProperty(back.id);
  });
});
