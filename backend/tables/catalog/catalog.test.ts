/*
 * Exercises tables, fields, link fields and views by sending requests to a running backend, and
 * checks what happens to records when these change. Before each test a backend is started, with a
 * team that Ann owns and Bob joins as an editor; afterwards it is closed. Ann mostly makes the
 * tables, and Bob stands for somebody whose rights come from sharing. Results are usually read
 * back with a second request, and where no request can show them, from the database file itself.
 */
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { withQuery } from "#protocol/api/path.ts";
import { DOCUMENT } from "#protocol/api/document.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { FTS } from "#protocol/api/search.ts";
import { RESOURCE_SHARING, RESOURCE_TRASH, type SharedRole } from "#protocol/api/resource.ts";
import {
  type CreateFieldRequest,
  type CreateTableRequest,
  FIELD,
  LINK_FIELD,
  type LinkableRecordsQuery,
  RECORD,
  TABLE,
  UNDO_REDO,
  VIEW,
} from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { FieldOptions, TableInfo, TableView } from "#protocol/tables/model.ts";
import { DAY } from "../../core/time.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";
import { createTableClient, type TableClient } from "../testing.ts";

/**
 * These are assigned anew before each test. The helpers below read them when they are called,
 * which is why they can be defined before there is any backend.
 */
let backend: TestBackend;
let client: TableClient;
let send: TableClient["send"];
let ann: TestPerson;
let bob: TestPerson;
let organization_id: string;

// The order matters: a team needs the running backend, and the client needs the id of the team.
beforeEach(async () => {
  backend = await startTestBackend();
  const team = await backend.createTeam();
  [ann, organization_id] = [team.owner, team.id];
  bob = await team.add("editor");
  client = createTableClient(backend, organization_id);
  send = client.send;
});
afterEach(() => backend.close());

/**
 * The default person is looked up at each call, so it is the Ann of the test that is running.
 */
const createTable = (request?: Partial<CreateTableRequest>, person = ann) =>
  client.createTable(person, request);
const createField = (table: TableInfo, field: Partial<CreateFieldRequest>, person = ann) =>
  client.createField(person, table, field);
const fieldsOf = (table: TableInfo, person = ann) => client.fieldsOf(person, table);
/**
 * The names come in the order in which the backend lists the fields, so comparing them also checks
 * where the fields stand.
 */
const namesOf = async (table: TableInfo, person = ann) =>
  (await fieldsOf(table, person)).map(({ name }) => name);
/**
 * An answer without data becomes an empty list here, so a refusal shows up as missing views and
 * not as an exception.
 */
const viewsOf = async (table: TableInfo, person = ann) =>
  (await send(person, "GET", VIEW.LIST(table.id))).data?.views ?? [];
/**
 * It is Ann who invites and Bob who is invited, so this suits tables that she may share.
 */
const share = async (table: TableInfo, role: SharedRole) => {
  const request = { user_ids: [bob.id], permission: role };
  await send(ann, "POST", RESOURCE_SHARING.INVITE("kivdata", table.id), request);
};

describe("tables", () => {
  it("begin with a title, a view, and what people mostly need", async () => {
    const table = await createTable({ use_default_fields: true });
    expect(table).toMatchObject({ name: "客户", row_count: 0, field_count: 4, current_user_role: "manager" });
    const fields = await fieldsOf(table);
    // The title is the primary field, the one that can't be deleted. Tables made without the
    // default fields begin with it alone.
    expect(fields.map(({ name, field_type, is_primary }) => [name, field_type, is_primary])).toEqual([
      ["名称", "text", true],
      ["状态", "select", false],
      ["日期", "date", false],
      ["负责人", "user", false],
    ]);
    // A list must match in its length too, so this also says that there is exactly one view.
    expect(await viewsOf(table)).toMatchObject([{ name: "表格视图", view_type: "grid", order: 0 }]);
  });
  it("are in the lists, by their fields, and open to those with whom they are shared", async () => {
    const table = await createTable();
    await createField(table, { name: "Amount", field_type: "number" });
    // The preview is made of the field names in their order, with a bar between them, which takes
    // a second field to be seen.
    const { data: page } = await send(ann, "GET", ORGANIZATION.CONTEXT_ITEMS(organization_id));
    expect(page!.items).toMatchObject([{ item_type: "kivdata", title: "客户", preview: "名称|Amount" }]);

    // Search may lag behind the requests, so the test waits until it has caught up. The word asked
    // for is in lower case and occurs in the name of a field, not in the title 客户.
    await backend.search.settled();
    const query = { q: "amount", organization_id, types: "resource" };
    const { data: found } = await send(ann, "GET", withQuery(FTS.SEARCH, query));
    expect(found!.results).toMatchObject([{ resource_id: table.id, title: "客户" }]);

    // Being an editor in the team opens nothing by itself: Bob is refused until the table is
    // shared with him.
    expect((await send(bob, "GET", TABLE.DETAIL(table.id))).code).toBe("ACCESS_DENIED");
    await share(table, "viewer");
    const { data: list } = await send(bob, "GET", withQuery(TABLE.LIST, { organization_id }));
    expect(list!.tables).toMatchObject([{ id: table.id, current_user_role: "viewer", space_name: "" }]);
    // A viewer finds the table in the list but may not add fields to it.
    expect((await createField(table, { name: "Mine" }, bob)).status).toBe(403);
  });

  it("are archived, trashed and deleted for good with all that is in them", async () => {
    const table = await createTable();
    // An archived table can still be read, but it takes no new fields.
    await send(ann, "POST", TABLE.ARCHIVE(table.id));
    expect((await send(ann, "GET", TABLE.DETAIL(table.id))).data!.is_archived).toBe(true);
    expect((await createField(table, { name: "Late" })).code).toBe("RESOURCE_ARCHIVED");

    // In the trash a table is gone from the list, yet its own address still answers. Ann, who was
    // its manager, is then a viewer of it. Only deleting it for good leads to a 404.
    await send(ann, "DELETE", TABLE.DELETE(table.id));
    expect((await send(ann, "GET", withQuery(TABLE.LIST, { organization_id }))).data!.tables).toEqual([]);
    const left = (await send(ann, "GET", TABLE.DETAIL(table.id))).data;
    expect(left).toMatchObject({ is_trashed: true, current_user_role: "viewer" });
    await send(ann, "DELETE", RESOURCE_TRASH.kivdata.PERMANENT(table.id));
    expect((await send(ann, "GET", TABLE.DETAIL(table.id))).status).toBe(404);
  });

  it("leave nothing behind when their organisation ends, or the backend dies as they are deleted", async () => {
    const table = await createTable();
    // Looks into the backend's own file through a second connection, since no answer tells whether
    // the physical table with the records still exists.
    const file = () => new DatabaseSync(join(backend.dataDir, "backend", "norvane.db"));
    // Counts the physical tables for records. In LIKE the underscore stands for any one character,
    // so a name needs at least one more after "records" to be counted. The connection is closed
    // after each look, so that none is left open while polling.
    const recordsTables = () => {
      const db = file();
      const rows = db
        .prepare("SELECT name FROM sqlite_schema WHERE name LIKE 'records_%' AND type = 'table'")
        .all();
      db.close();
      return rows.length;
    };
    expect(recordsTables()).toBe(1);
    const db = file();
    // SQLite keeps this setting for each connection, so it is set on this one before the row is
    // deleted and whatever refers to it is dealt with.
    db.exec("PRAGMA foreign_keys = ON");
    // Only the row in the catalog goes, while the table with the records stays. This is the state
    // that a cascade, or a backend dying halfway through a deletion, would leave.
    db.prepare("DELETE FROM tables WHERE id = ?").run(table.id);
    db.close();
    await backend.crash();
    // The leftover is cleared away after the crash in its own time, so the count is asked for
    // repeatedly until it falls from 1 to 0.
    await expect.poll(recordsTables).toBe(0);
  });
});

it("the column of a deleted field is free again after a year, and not before", async () => {
  const table = await createTable();
  const { data: field } = await createField(table, { name: "City" });
  await client.fill(ann, table, { City: "Ulm" });
  await send(ann, "DELETE", FIELD.DELETE(field!.id));
  // Gives two counts: the records that still have something in c2, the column that City was given
  // as the second field, and the rows that describe fields. There is one table here, so the first
  // number found in tables is the right one.
  const cells = () => {
    const db = new DatabaseSync(join(backend.dataDir, "backend", "norvane.db"));
    const { no } = db.prepare("SELECT no FROM tables").get() as { no: number };
    const kept = db.prepare(`SELECT c2 FROM records_${no} WHERE c2 IS NOT NULL`).all().length;
    const fields = db.prepare("SELECT * FROM table_fields").all().length;
    db.close();
    return [kept, fields];
  };
  // The clock is moved first and the backend brought down afterwards, so that it comes up in the
  // later time. After 364 days the cell "Ulm" and the row of the deleted field are both still
  // there, hence [1, 2].
  backend.skip(364 * DAY);
  await backend.crash();
  expect(cells()).toEqual([1, 2]);
  // Two more days make 366, which is past the year. The cell is then empty and the title's row is
  // the only one left, hence [0, 1]; this again takes a moment, so it is polled.
  backend.skip(2 * DAY);
  await backend.crash();
  await expect.poll(cells).toEqual([0, 1]);
});

describe("fields", () => {
  it("stand where they were put, with names of their own", async () => {
    const table = await createTable();
    const [title] = await fieldsOf(table);
    const { data: amount } = await createField(table, { name: "Amount", field_type: "number" });
    // The place is given relative to another field. Amount, which came without one, went to the
    // end.
    await createField(table, { name: "City", insert_position: "before", reference_field_id: amount!.id });
    expect(await namesOf(table)).toEqual(["名称", "City", "Amount"]);

    // A name must be free both when a field is made and when it is renamed.
    expect((await createField(table, { name: "City" })).code).toBe("FIELD_NAME_TAKEN");
    expect((await send(ann, "PUT", FIELD.UPDATE(amount!.id), { name: "City" })).code).toBe(
      "FIELD_NAME_TAKEN",
    );
    // The list is neither complete nor quite right: the unknown id is passed over, the two known
    // fields come first in the order given, and City, which isn't named, follows them.
    await send(ann, "POST", FIELD.REORDER(table.id), { field_ids: [amount!.id, "unknown", title!.id] });
    expect(await namesOf(table)).toEqual(["Amount", "名称", "City"]);
  });

  // Among the names is toString, which every ordinary object inherits, so a type looked up
  // carelessly in an object would seem to exist. The second check makes sure that a refused field
  // isn't there afterwards.
  it.each(["formula", "lookup", "datetime", "toString", ""])(
    "there are none of the type %j",
    async (type) => {
      const table = await createTable();
      expect((await createField(table, { field_type: type })).code).toBe("FIELD_TYPE_UNSUPPORTED");
      expect(await namesOf(table)).toEqual(["名称"]);
    },
  );

  it("are made once, also when the answer got lost, and never in two tables", async () => {
    const [table, other] = [await createTable(), await createTable()];
    // The id is chosen by the sender, so the backend can recognise a request that comes again.
    const id = newId();
    // The second round is a repetition, as when the first answer never arrived. It gets the same
    // field back, and the name City doesn't count as taken by the field itself.
    for (let time = 0; time < 2; time++)
      expect((await createField(table, { id, name: "City" })).data).toMatchObject({ id, name: "City" });
    expect(await namesOf(table)).toEqual(["名称", "City"]);
    // The same id in another table is not a repetition but an error.
    expect((await createField(other, { id, name: "City" })).status).toBe(400);
  });

  it("go on when a table has more than its first columns", async () => {
    const table = await createTable();
    // 60 fields and the title make 61.
    const fields = Array.from({ length: 60 }, (_, index) => ({ name: `F${index}`, field_type: "text" }));
    expect((await send(ann, "POST", FIELD.BULK_CREATE(table.id), { fields })).data!.fields).toHaveLength(60);
    // Another 140 would make 201, which is too many. The request is refused as a whole, so the
    // table still has 61 fields at the end and not as many as would have fitted.
    const tooMany = Array.from({ length: 140 }, (_, index) => ({ name: `G${index}`, field_type: "text" }));
    expect((await send(ann, "POST", FIELD.BULK_CREATE(table.id), { fields: tooMany })).code).toBe(
      "TABLE_LIMIT",
    );
    expect(await fieldsOf(table)).toHaveLength(61);
  });

  it("keep what isn't changed, and tell whoever has old ones", async () => {
    const table = await createTable();
    // A value may occur once among the choices: the later A, labelled "Again", gives way to the
    // first.
    const choices = [
      { value: "A", label: "" },
      { value: "", label: "" },
      { value: "A", label: "Again" },
    ];
    const { data: field } = await createField(table, {
      field_type: "select",
      options: { choices },
      width: 90,
    });
    expect(field).toMatchObject({ width: 90, options: { choices: [{ value: "A", label: "A" }] } });

    // The version has to be read after the field was made, or the first update would already come
    // with an old one.
    const { schema_version } = (await send(ann, "GET", TABLE.DETAIL(table.id))).data!;
    const update = { description: "One of them", expected_schema_version: schema_version };
    // Comparing with toEqual shows that the width, the options and the rest are as they were,
    // although the request named only the description.
    expect((await send(ann, "PUT", FIELD.UPDATE(field!.id), update)).data).toEqual({
      ...field,
      description: "One of them",
    });
    // The very same request fails now, because the first one has moved the version on.
    expect((await send(ann, "PUT", FIELD.UPDATE(field!.id), update)).code).toBe("SCHEMA_VERSION_CONFLICT");
  });

  it("show in grids that leave out some others, also when they come back, and not where a few were picked", async () => {
    const table = await createTable();
    const [name] = await fieldsOf(table);
    const ids = [name!.id];
    // The fields are made one after another, so that ids holds them in the order title, A, B, C.
    for (const letter of ["A", "B", "C"]) ids.push((await createField(table, { name: letter })).data!.id);
    const [most] = await viewsOf(table);
    // The first grid shows three of the four fields and leaves out C, whereas "Few" shows just
    // one.
    await send(ann, "PATCH", VIEW.UPDATE(most!.id), { visible_fields: ids.slice(0, 3) });
    await send(ann, "POST", VIEW.CREATE, {
      table_id: table.id,
      name: "Few",
      visible_fields: ids.slice(0, 1),
    });
    const { data: added } = await createField(table, { name: "D" });
    const shown = async () => (await viewsOf(table)).map(({ visible_fields }) => visible_fields);
    // D joins the grid that showed nearly everything, at its end; the one with a single picked
    // field stays as it was.
    const after = [[...ids.slice(0, 3), added!.id], ids.slice(0, 1)];
    expect(await shown()).toEqual(after);
    // Deleting takes D out of the grid, so undoing has to bring back the field and also its place
    // in the view.
    await send(ann, "DELETE", FIELD.DELETE(added!.id));
    await send(ann, "POST", UNDO_REDO.UNDO(table.id));
    expect(await shown()).toEqual(after);
  });
  it("take their rules out of the views when they go; the records' title stays", async () => {
    const table = await createTable();
    const [title] = await fieldsOf(table);
    const { data: city } = await createField(table, { name: "City" });
    const [view] = await viewsOf(table);
    // The view refers to City in three ways: by a filter, by a sort, and by the title of its
    // cards. The row height has nothing to do with the field and must outlive it.
    const rule = { id: "1", field_id: city!.id, operator: "is_empty", value: null };
    const sort = { field_id: city!.id, direction: "desc" } as const;
    const config = { card_title_field: city!.id, row_height: 60 };
    await send(ann, "PATCH", VIEW.UPDATE(view!.id), { filters: [rule], sorts: [sort], config });
    // Before anything is deleted, people can ask what it would affect. Each kind of use is named
    // for the view.
    expect((await send(ann, "GET", FIELD.DELETE_REFERENCES(city!.id))).data).toMatchObject({
      affected_views: [{ id: view!.id, usage: ["filter", "sort", "config"] }],
      undo: "complex",
    });

    expect((await send(ann, "DELETE", FIELD.DELETE(title!.id))).code).toBe("FIELD_IS_PRIMARY");
    await send(ann, "DELETE", FIELD.DELETE(city!.id));
    expect((await viewsOf(table))[0]).toMatchObject({
      filters: [],
      sorts: [],
      config: { row_height: 60, filter_logic: "and" },
    });
  });

  it("that some may not see don't exist for them, nor do rules on them, which go on counting", async () => {
    const table = await createTable();
    await share(table, "editor");
    // Only managers may see this field. Bob gets the table as an editor, so for him it is hidden.
    const secret = { name: "Salary", field_type: "number", visibility_roles: ["manager" as const] };
    const { data: salary } = await createField(table, secret);
    const [view] = await viewsOf(table);
    const rule = { id: "1", field_id: salary!.id, operator: "greater_than", value: 5000 };
    await send(ann, "PATCH", VIEW.UPDATE(view!.id), { filters: [rule] });

    expect(await namesOf(table, bob)).toEqual(["名称"]);
    // The answer is a 404 and not a refusal, which would tell that there is such a field.
    expect((await send(bob, "GET", FIELD.DETAIL(salary!.id))).status).toBe(404);
    expect((await viewsOf(table, bob))[0]!.filters).toEqual([]);
    // Bob sees no rules, so an empty list is what he would send back when saving the view. It is
    // accepted, but the rule that was hidden from him stays, as Ann's look at the view shows.
    expect((await send(bob, "PATCH", VIEW.UPDATE(view!.id), { filters: [] })).status).toBe(200);
    expect((await viewsOf(table))[0]!.filters).toEqual([rule]);
  });
});

describe("link fields", () => {
  // What a test adds comes last and so wins over the options given here.
  const link = (table: TableInfo, more: FieldOptions = {}) => ({
    name: "Orders",
    field_type: "link",
    options: { foreignTableId: table.id, relationship: "OneMany" as const, ...more },
  });

  it("show in both tables, and go from both", async () => {
    const [customers, orders] = [await createTable(), await createTable({ name: "Orders" })];
    const { data: field } = await createField(customers, link(orders));
    // The other end is named after the table that it leads to, has the opposite relationship, and
    // points back to the first field. The empty object stands for the title, of which nothing is
    // checked.
    expect(await fieldsOf(orders)).toMatchObject([
      {},
      {
        name: "客户",
        options: { foreignTableId: customers.id, relationship: "ManyOne", symmetricFieldId: field!.id },
      },
    ]);
    // The request tries to point the link at another table while it changes which fields are
    // shown. The second is done, but the target stays as it was.
    const changed = { options: { foreignTableId: customers.id, visibleFieldIds: [] } };
    const { data } = await send(ann, "PUT", FIELD.UPDATE(field!.id), changed);
    expect(data!.options).toMatchObject({ foreignTableId: orders.id, visibleFieldIds: [] });

    // Deleting one end takes the other with it, since Ann may change both tables.
    await send(ann, "DELETE", FIELD.DELETE(field!.id));
    expect(await namesOf(orders)).toEqual(["名称"]);
  });

  it("need the right to change the other table, unless they go one way", async () => {
    // Bob makes the second table, so Ann has no role on it at first.
    const [customers, orders] = [await createTable(), await createTable({ name: "Orders" }, bob)];
    // Without any role Ann can't even link one way.
    expect((await createField(customers, link(orders, { isOneWay: true }))).code).toBe("ACCESS_DENIED");
    const invite = { user_ids: [ann.id], permission: "viewer" as const };
    await send(bob, "POST", RESOURCE_SHARING.INVITE("kivdata", orders.id), invite);
    // As a viewer she still can't make a link with two ends, because that would add a field to
    // Bob's table. One way is enough for a viewer, and Bob's table keeps just its title.
    expect((await createField(customers, link(orders))).code).toBe("ACCESS_DENIED");
    expect((await createField(customers, link(orders, { isOneWay: true }))).status).toBe(200);
    expect(await namesOf(orders, bob)).toEqual(["名称"]);
  });

  it("stay with their links in a table that whoever deletes the other end may not change", async () => {
    const [customers, orders] = [await createTable(), await createTable({ name: "Orders" }, bob)];
    // Ann has to be an editor at first, or she couldn't make a link with two ends.
    const invite = { user_ids: [ann.id], permission: "editor" as const };
    await send(bob, "POST", RESOURCE_SHARING.INVITE("kivdata", orders.id), invite);
    const { data: field } = await createField(customers, link(orders));
    const [order] = await client.fill(bob, orders, { 名称: "No. 1" });
    // A link is filled with the id of the record that it leads to.
    await client.fill(ann, customers, { 名称: "Ann", Orders: order!.id });

    // Her right is taken back after the link was made and filled, and only then does she delete
    // her own end.
    const less = RESOURCE_SHARING.UPDATE_COLLABORATOR("kivdata", orders.id, ann.id);
    await send(bob, "PATCH", less, { permission: "viewer" });
    await send(ann, "DELETE", FIELD.DELETE(field!.id));
    // The field in Bob's table survives and turns into a link that goes one way. Its cell still
    // leads to the record called "Ann".
    const [, back] = await fieldsOf(orders, bob);
    expect(back!.options.isOneWay).toBe(true);
    const { data } = await send(bob, "GET", RECORD.DETAIL(order!.id));
    expect(data!.fields[back!.id]).toMatchObject([{ title: "Ann" }]);
  });

  it("are empty in every window once the other table has been deleted for good", async () => {
    const [customers, orders] = [await createTable(), await createTable({ name: "Orders" })];
    const { data: field } = await createField(customers, link(orders));
    const [order] = await client.fill(ann, orders, { 名称: "No. 1" });
    const [customer] = await client.fill(ann, customers, { 名称: "Ann", Orders: order!.id });
    expect(customer!.fields[field!.id]).toMatchObject([{ title: "No. 1" }]);
    // This is the version that an open window would know, so it is read before the other table
    // goes.
    const { latest_version } = (await send(ann, "GET", TABLE.DETAIL(customers.id))).data!;

    await send(ann, "DELETE", TABLE.DELETE(orders.id));
    await send(ann, "DELETE", RESOURCE_TRASH.kivdata.PERMANENT(orders.id));
    // Asks only for what has changed since then. The customer must be among it, although nobody
    // edited that record, or the window would go on showing "No. 1". The one undefined stands for
    // a record that came with an empty cell; no record at all would give an empty list.
    const missed = withQuery(RECORD.LIST(customers.id), { since_version: latest_version, only_delta: true });
    const { data } = await send(ann, "GET", missed);
    expect(data!.records.map(({ fields }) => fields[field!.id])).toEqual([undefined]);
  });

  it("within one table are two fields", async () => {
    const table = await createTable();
    // Both ends lie in the same table: the one asked for, and its counterpart, named after the
    // table.
    await createField(table, link(table));
    expect(await namesOf(table)).toEqual(["名称", "Orders", "客户"]);
  });
});

describe("views", () => {
  it("are kept in order, and one always stays", async () => {
    const table = await createTable();
    const [first] = await viewsOf(table);
    const { data: board } = await send(ann, "POST", VIEW.CREATE, {
      table_id: table.id,
      name: "Board",
      view_type: "kanban",
    });
    // The index in this array becomes the order, so the board gets 0 and the first view 1.
    const view_orders = [board!, first!].map(({ id: view_id }, order) => ({ view_id, order }));
    await send(ann, "POST", VIEW.REORDER(table.id), { view_orders });
    expect(await viewsOf(table)).toMatchObject([{ name: "Board", order: 0 }, { order: 1 }]);
    expect((await send(ann, "DELETE", VIEW.DELETE(first!.id))).status).toBe(200);
    // The first deletion leaves only the board, so the second is refused.
    expect((await send(ann, "DELETE", VIEW.DELETE(board!.id))).code).toBe("LAST_VIEW");
  });

  it("merge what is set for single columns, and say in one voice how rules go together", async () => {
    const table = await createTable();
    const [{ id }] = (await viewsOf(table)) as [TableView];
    // The two requests are merged column by column and property by property: a keeps its width of
    // 100 when it is hidden, and b isn't touched by the second one.
    await send(ann, "PATCH", VIEW.COLUMN_META(id), { column_meta: { a: { width: 100 }, b: { width: 50 } } });
    await send(ann, "PATCH", VIEW.COLUMN_META(id), { column_meta: { a: { hidden: true } } });
    // The rule can be given in two places, which contradict each other here. The one in config
    // wins, and afterwards both say "or".
    await send(ann, "PATCH", VIEW.UPDATE(id), { filter_logic: "and", config: { filter_logic: "or" } });
    expect((await viewsOf(table))[0]).toMatchObject({
      column_meta: { a: { width: 100, hidden: true }, b: { width: 50 } },
      filter_logic: "or",
      config: { filter_logic: "or" },
    });

    // Grouping too can be told in two ways. The later request names b in groups, and
    // group_by_field follows it, so it doesn't stay at a.
    await send(ann, "PATCH", VIEW.UPDATE(id), { view_type: "kanban", config: { group_by_field: "a" } });
    await send(ann, "PATCH", VIEW.UPDATE(id), { groups: [{ field_id: "b", direction: "asc" }] });
    expect((await viewsOf(table))[0]!.config.group_by_field).toBe("b");
  });

  it("keep the ids of fields that other programs name", async () => {
    const table = await createTable();
    const { id } = (await createField(table, { name: "City" })).data!;
    const [view] = await viewsOf(table);
    const column = { width: 90 };
    // The field is named by its name and not by its id, here as a key and below in lists, in a
    // rule and in the config.
    await send(ann, "PATCH", VIEW.COLUMN_META(view!.id), { column_meta: { City: column } });
    // The word City stands both where a field is meant and where it is plain text. As a field it
    // is replaced by the id; as the id of the rule, the value compared with, or the title, it
    // stays.
    await send(ann, "PATCH", VIEW.UPDATE(view!.id), {
      visible_fields: ["City"],
      filters: [{ id: "City", field_id: "City", operator: "equals", value: "City" }],
      config: { group_by_field: "City", title: "City", column_widths: { City: 80 } },
    });
    expect((await viewsOf(table))[0]).toMatchObject({
      column_meta: { [id]: column },
      visible_fields: [id],
      filters: [{ id: "City", field_id: id, value: "City" }],
      config: { group_by_field: id, title: "City", column_widths: { [id]: 80 } },
    });
  });

  it("that are locked take nothing but the key", async () => {
    const table = await createTable();
    const [{ id }] = (await viewsOf(table)) as [TableView];
    await send(ann, "PATCH", VIEW.UPDATE(id), { is_locked: true });
    // Unlocking a view and changing it in one request is refused as well: is_locked has to come
    // alone.
    for (const changes of [{ name: "Other" }, { is_locked: false, sorts: [] }])
      expect((await send(ann, "PATCH", VIEW.UPDATE(id), changes)).code).toBe("VIEW_LOCKED");
    await send(ann, "PATCH", VIEW.UPDATE(id), { is_locked: false });
    expect((await send(ann, "PATCH", VIEW.UPDATE(id), { name: "Other" })).data!.name).toBe("Other");
  });
});

describe("with records", () => {
  it("a renamed choice is renamed in all cells and conditions, also when two swap their names", async () => {
    const table = await createTable();
    const options = { choices: ["A", "B", "C"].map((value) => ({ value, label: value })) };
    const { data: one } = await createField(table, { name: "One", field_type: "select", options });
    const { data: many } = await createField(table, { name: "Many", field_type: "multi_select", options });
    // The three records have A, B and C in the first field, and one of them has a list in the
    // second, so that both kinds of cells are renamed.
    const records = await client.fill(ann, table, { One: "A", Many: ["C", "A"] }, { One: "B" }, { One: "C" });

    const [view] = (await viewsOf(table)) as [TableView];
    const filters = [
      { id: "1", field_id: one!.id, operator: "equals", value: "A" },
      { id: "2", field_id: many!.id, operator: "has_any_of", value: ["B", "C"] },
    ];
    await send(ann, "PATCH", VIEW.UPDATE(view.id), { filters });

    // Here was gives the old name of a choice. A and B swap, so both must be renamed at once:
    // turning A into B first and then B into A would make every one of them A.
    const choices = [
      { value: "B", label: "B", was: "A" },
      { value: "A", label: "A", was: "B" },
      { value: "C", label: "C" },
    ];
    for (const field of [one!, many!]) {
      const { data } = await send(ann, "PUT", FIELD.UPDATE(field.id), { options: { choices } });
      // The old name is an instruction for this one request and isn't kept with the choices.
      expect(data!.options.choices!.map((choice) => choice.was)).toEqual([undefined, undefined, undefined]);
    }
    const cells = await Promise.all(records.map(({ id }) => send(ann, "GET", RECORD.DETAIL(id))));
    // A, B, C have become B, A, C, and the list ["C", "A"] has become ["C", "B"] with its order
    // kept. The conditions of the view follow in the same way, both a single value and a list.
    expect(cells.map(({ data }) => data!.fields[one!.id])).toEqual(["B", "A", "C"]);
    expect(cells[0]!.data!.fields[many!.id]).toEqual(["C", "B"]);
    const [after] = (await viewsOf(table)) as [TableView];
    expect(after.filters.map(({ value }) => value)).toEqual(["B", ["A", "C"]]);
  });

  it("a choice that is renamed while its field gets another type leaves no old name behind", async () => {
    const table = await createTable();
    const choices = ["Open", "Done"].map((value) => ({ value, label: value }));
    const options = { choices };
    const { data: field } = await createField(table, { name: "State", field_type: "select", options });
    const [record] = await client.fill(ann, table, { State: "Open" }, { State: "Done" });
    // Open becomes Busy in the same request that turns single values into lists. Done has no old
    // name and stays as it is.
    const renamed = [{ value: "Busy", label: "Busy", was: "Open" }, choices[1]!];
    const request = { target_type: "multi_select" as const, target_options: { choices: renamed } };
    await send(ann, "PUT", FIELD.CONVERT(field!.id), request);
    const now = (await client.fieldsOf(ann, table)).find(({ id }) => id === field!.id)!;
    expect(now.options.choices!.map(({ value }) => value)).toEqual(["Busy", "Done"]);
    const { data } = await send(ann, "GET", RECORD.DETAIL(record!.id));
    // The cell held "Open". It has to be renamed and put into a list; without the first step it
    // would name a choice that no longer exists.
    expect(data!.fields[field!.id]).toEqual(["Busy"]);
  });

  it("people choose what to link from the other table, and see no more of it than they may", async () => {
    const [customers, orders] = [await createTable(), await createTable({ name: "Orders" })];
    const { data: city } = await createField(orders, { name: "City" });
    const options = { foreignTableId: orders.id };
    const { data: link } = await createField(customers, { name: "Orders", field_type: "link", options });
    const records = [{ 名称: "No. 1", City: "Ulm" }, { 名称: "No. 2" }, { 名称: "100 %" }];
    const [first, second] = await client.fill(ann, orders, ...records);
    // This one link to "No. 2" decides later what Bob may see. He is given customers, but never
    // orders.
    await client.fill(ann, customers, { Orders: second!.id });
    await share(customers, "editor");

    // The first item is the total of what was found and the rest are the titles on the page, so
    // one comparison checks number, choice and order.
    const find = async (person: TestPerson, query: LinkableRecordsQuery = {}) => {
      const path = LINK_FIELD.LINKABLE_RECORDS(customers.id, link!.id);
      const { data } = await send(person, "GET", withQuery(path, { ...query }));
      return [data!.total, ...data!.records.map(({ title }) => title)];
    };
    expect(await find(ann)).toEqual([3, "No. 1", "No. 2", "100 %"]);
    // In an SQL pattern the percent sign would match everything; here it has to be taken as
    // written.
    expect(await find(ann, { search: "%" })).toEqual([1, "100 %"]);
    // Three records at two a page leave one for the second page, while the total still counts all
    // three.
    expect(await find(ann, { page: 2, page_size: 2 })).toEqual([3, "100 %"]);
    // Records that are already selected move to the front without changing the total, unless
    // nothing else is asked for.
    expect(await find(ann, { selected_record_ids: second!.id })).toEqual([3, "No. 2", "No. 1", "100 %"]);
    expect(await find(ann, { selected_record_ids: second!.id, only_selected: true })).toEqual([1, "No. 2"]);
    expect(await find(ann, { exclude_record_id: first!.id })).toEqual([2, "No. 2", "100 %"]);

    const findNamed = async (person: TestPerson, ...titles: string[]) => {
      const { data } = await send(person, "POST", LINK_FIELD.NAMED_RECORDS(customers.id, link!.id), {
        titles,
      });
      return data!.records.map(({ title }) => title);
    };
    // Titles must match as a whole: "No." is only a beginning, and "Ulm" is in another field. The
    // answer follows the order of the table and not that of the question.
    expect(await findNamed(ann, "100 %", "No. 1", "No.", "Ulm")).toEqual(["No. 1", "100 %"]);
    // Bob asks for both, but gets just the one that is already linked from a table he may see.
    expect(await findNamed(bob, "No. 1", "No. 2")).toEqual(["No. 2"]);

    const [view] = await viewsOf(orders);
    const filters = [{ id: "1", field_id: city!.id, operator: "equals", value: "Ulm" }];
    await send(ann, "PATCH", VIEW.UPDATE(view!.id), { filters });
    // From now on the field offers only records that pass the filters of this view, which leaves
    // the one in Ulm.
    await send(ann, "PUT", FIELD.UPDATE(link!.id), { options: { filterByViewId: view!.id } });
    expect(await find(ann)).toEqual([1, "No. 1"]);
    // The rule is taken away again, so that what Bob finds next is limited by his rights alone.
    await send(ann, "PATCH", VIEW.UPDATE(view!.id), { filters: [] });

    expect(await find(bob)).toEqual([1, "No. 2"]);
    // The fields and views of the other table are also kept from him.
    const seen = await send(bob, "GET", LINK_FIELD.LINKABLE_FIELDS(customers.id, link!.id));
    expect(seen.data).toEqual({ fields: [], views: [] });
  });

  it("readers of a document see the tables in it, and nobody else does by naming it", async () => {
    const table = await createTable();
    const [record] = await client.fill(ann, table, { 名称: "Ann" });
    // A document with one block, which names the table by its id. Anybody can write such a block,
    // so naming a table must not be enough to open it.
    const pm_json = {
      type: "doc" as const,
      content: [{ type: "kivdataBlock", attrs: { blockId: "a", tableId: table.id } }],
    };
    const create = (person: TestPerson) =>
      send(person, "POST", DOCUMENT.CREATE, { organization_id, title: "Report", pm_json });
    // Bob asks for the record and says by a header in which document he sees it. Errors give their
    // code and successes their status, so both can be compared in one line.
    const look = async (document: string) => {
      const headers = { "X-Norvane-Parent-Document-Id": document };
      const { status, code } = await send(bob, "GET", RECORD.DETAIL(record!.id), undefined, headers);
      return code ?? status;
    };
    const { data: hers } = await create(ann);
    // The document isn't shared with him yet, so it opens nothing.
    expect(await look(hers!.document.id)).toBe("EMBEDDED_ACCESS_UNAVAILABLE");
    const invite = { user_ids: [bob.id], permission: "viewer" as const };
    await send(ann, "POST", RESOURCE_SHARING.INVITE("kivdoc", hers!.document.id), invite);
    // Reading Ann's document is enough, although the table itself was never shared with Bob.
    expect(await look(hers!.document.id)).toBe(200);

    const { data: his } = await create(bob);
    // Bob can read his own document, but it gives him no more than he had: he put the table there
    // himself without any right to it.
    expect(await look(his!.document.id)).toBe("EMBEDDED_ACCESS_UNAVAILABLE");

    // there is nothing that they could ask for
    await send(ann, "POST", RESOURCE_TRASH.kivdata.TRASH(table.id));
    // Those who could see the table learn that it is gone. Through his own document Bob gets the
    // same answer as before, which doesn't tell him that anything has changed.
    expect(await look(hers!.document.id)).toBe("NOT_FOUND");
    expect(await look(his!.document.id)).toBe("EMBEDDED_ACCESS_UNAVAILABLE");
  });
  it("a public link shows the first view, after a word that this is wanted", async () => {
    const table = await createTable();
    // Salary is hidden by its roles and the record "Bob" by the filter below, so the page has to
    // respect both.
    await createField(table, { name: "Salary", field_type: "number", visibility_roles: ["manager"] });
    await createField(table, { name: "By", field_type: "user" });
    await client.fill(ann, table, { 名称: "<b>Ann</b>", Salary: 5000, By: ann.id }, { 名称: "Bob" });
    const [view] = await viewsOf(table);
    // The rule is written in lower case and still matches "Ann".
    const rule = { id: "1", field_id: (await fieldsOf(table))[0]!.id, operator: "contains", value: "ann" };
    await send(ann, "PATCH", VIEW.UPDATE(view!.id), { filters: [rule] });

    const link = { share_type: "data" as const, permission: "view" as const };
    // Without the acknowledgement no link is made; the same request goes through once it is added.
    expect((await send(ann, "POST", RESOURCE_SHARING.SET_LINK("kivdata", table.id), link)).status).toBe(400);
    const request = { ...link, acknowledge_public_exposure: true };
    const { data } = await send(ann, "POST", RESOURCE_SHARING.SET_LINK("kivdata", table.id), request);
    // Fetched without anybody's session, as a stranger with the link would.
    const page = await (await fetch(`${backend.url}/shared/tables/${data!.share.share_id}`)).text();
    // Text from cells must arrive escaped, or the browser would take it for markup. The cell with
    // a person shows a nickname, which has to be looked up from the id that is stored.
    expect(page).toContain("&lt;b&gt;Ann&lt;/b&gt;");
    expect(page).toContain(ann.user.nickname);
    for (const hidden of ["Salary", "5000", "Bob"]) expect(page).not.toContain(hidden);
  });
  it("a long one can be read to its end by everybody who has its link, also when it was a board", async () => {
    // One row more than fits on a page, so the second page has exactly one. The full stop ends the
    // number: without it, "Row 50" would also be found in "Row 500".
    const table = await createTable();
    const names = Array.from({ length: TABLE_LIMITS.page + 1 }, (_, index) => ({
      名称: `Row ${index + 1}.`,
    }));
    await client.fill(ann, table, ...names);
    const [view] = await viewsOf(table);
    await send(ann, "PATCH", VIEW.UPDATE(view!.id), { view_type: "kanban" });
    const link = {
      share_type: "data" as const,
      permission: "view" as const,
      acknowledge_public_exposure: true,
    };
    const { data } = await send(ann, "POST", RESOURCE_SHARING.SET_LINK("kivdata", table.id), link);
    const read = async (part: string) =>
      (await fetch(`${backend.url}/shared/tables/${data!.share.share_id}${part}`)).text();
    // The last row of the first page, which counts on a page of 500 rows.
    expect(await read("")).toContain("Row 500.");
    // A page number beyond the end shows the last page, so 2 and 99 give the same row.
    for (const part of ["?page=2", "?page=99"]) {
      expect(await read(part)).toContain("Row 501.");
      expect(await read(part)).not.toContain("Row 500.");
    }
  });
  it("texts become dates as they were written, and the same texts again", async () => {
    const table = await createTable();
    const { data: field } = await createField(table, { name: "Due" });
    // 31/1/2027 can only have the day first, which settles that 5/1/2027 is the fifth of January
    // and not the first of May. The third is already in the order of the result.
    const texts = ["5/1/2027", "31/1/2027 9:30", "2027-02-01"];
    await client.fill(ann, table, ...texts.map((Due) => ({ Due })));
    const read = async () =>
      (await send(ann, "GET", RECORD.LIST(table.id))).data!.records.map(({ fields }) => fields[field!.id]);
    // The zone is fixed, so that 9:30 gives the same instant wherever the test runs. Only the text
    // that had a time gets one.
    const target_options = { formatting: { time: "HH:mm", timeZone: "UTC" } };
    await send(ann, "PUT", FIELD.CONVERT(field!.id), { target_type: "date", target_options });
    expect(await read()).toEqual(["2027-01-05", "2027-01-31T09:30:00.000Z", "2027-02-01"]);
    // Undoing brings back the texts letter by letter, not dates written out as text.
    await send(ann, "POST", UNDO_REDO.UNDO(table.id));
    expect(await read()).toEqual(texts);
  });

  // By itself "1.234" could be either number. Next to "99,50" the comma marks the decimals, so the
  // point groups thousands and gives 1234; next to "99.50" the point marks them and gives 1.234. A
  // sign such as € ends up in the options of the field.
  it.each([
    { texts: ["1.234", "99,50"], target_type: "number", numbers: [1234, 99.5], currency: undefined },
    { texts: ["1.234", "99.50"], target_type: "number", numbers: [1.234, 99.5], currency: undefined },
    { texts: ["1.234 €", "99,50 €"], target_type: "currency", numbers: [1234, 99.5], currency: "€" },
  ])("the texts $texts become $numbers, since one tells how the other is meant", async (expected) => {
    const table = await createTable();
    const { data: field } = await createField(table, { name: "Amount" });
    await client.fill(ann, table, ...expected.texts.map((Amount) => ({ Amount })));
    const { target_type } = expected;
    const { data } = await send(ann, "PUT", FIELD.CONVERT(field!.id), { target_type });
    expect(data!.field.options.currency).toBe(expected.currency);
    const { records } = (await send(ann, "GET", RECORD.LIST(table.id))).data!;
    expect(records.map(({ fields }) => fields[field!.id])).toEqual(expected.numbers);
  });

  it("a field gets another type: people see before what would be lost, and whoever edits meanwhile loses nothing", async () => {
    const table = await createTable();
    const { data: field } = await createField(table, { name: "Amount" });
    // One text with a sign and a comma, one that is no number, one empty cell, and one plain
    // number.
    const texts = ["¥1,200", "many", null, "5"];
    const records = await client.fill(ann, table, ...texts.map((Amount) => ({ Amount })));
    const read = async () =>
      await Promise.all(
        records.map(
          async ({ id }) => (await send(ann, "GET", RECORD.DETAIL(id))).data!.fields[field!.id] ?? null,
        ),
      );

    const target = { target_type: "number" };
    // The empty cell doesn't count: two of three texts can be converted, which is 67 percent, and
    // "many" would be cleared. The sample that is lost comes first.
    expect((await send(ann, "POST", FIELD.PREVIEW_CONVERSION(field!.id), target)).data).toMatchObject({
      can_convert: true,
      success_rate: 67,
      cleared_count: 1,
      samples: [{ before: "many", after: null }, { after: 1200 }, { after: 5 }],
    });
    // The preview has changed nothing.
    expect(await read()).toEqual(texts);

    // The conversion and an edit are sent together, and either may be carried out first. In both
    // cases the "6" must end up as the number 6: converted with the others, or taken by the field
    // that already has its new type.
    const [result] = await Promise.all([
      send(ann, "PUT", FIELD.CONVERT(field!.id), target),
      send(ann, "POST", RECORD.BULK_UPDATE, {
        updates: [{ record_id: records[3]!.id, fields: { [field!.id]: "6" } }],
      }),
    ]);
    expect(result.data).toMatchObject({
      affected_records: 3,
      cleared_count: 1,
      field: { field_type: "number" },
    });
    expect(await read()).toEqual([1200, null, null, 6]);

    // Without choices of its own the new field gets them from its cells, in their order; the two
    // empty ones add none.
    const select = await send(ann, "PUT", FIELD.CONVERT(field!.id), { target_type: "select" });
    expect(select.data!.field.options.choices!.map(({ value }) => value)).toEqual(["1200", "6"]);
    // A field can't be turned into a link in this way.
    expect((await send(ann, "PUT", FIELD.CONVERT(field!.id), { target_type: "link" })).code).toBe(
      "FIELD_TYPE_UNSUPPORTED",
    );
  });
});
