/*
 * Tries SQL queries, updates by filter and cells given by name through the HTTP endpoints of one
 * running backend. The tests share the tables made in `beforeAll` and some change them, so their
 * order counts: the queries on Orders expect amounts 5 and 7 and the ID "007", before the update
 * test adds a third record and overwrites the IDs.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  FIELD,
  RECORD,
  TABLE_QUERY,
  type UpdateByFilterRequest,
  VIEW,
  type ViewRecordsQuery,
} from "#protocol/api/table.ts";
import type { TableInfo, TableRecord } from "#protocol/tables/model.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";
import { createTableClient, type TableClient } from "../testing.ts";

let backend: TestBackend;
let client: TableClient;
let organization_id: string;
let ann: TestPerson;
let bob: TestPerson;
let orders: TableInfo;
/**
 * In the order they were filled: "one" with amount 5, then "two" with amount 7.
 */
let records: TableRecord[];

beforeAll(async () => {
  backend = await startTestBackend();
  const team = await backend.createTeam();
  organization_id = team.id;
  ann = team.owner;
  // Belongs to the team, yet can't read Ann's tables, which the tests of refusals rely on.
  bob = await team.add("editor");
  client = createTableClient(backend, team.id);
  // The quotes in the name make queries write it with doubled ones.
  const customers = await client.createTable(ann, { name: '客户 "A"' });
  const [wang] = await client.fill(ann, customers, { 名称: "王" }, { 名称: "李" });
  orders = await client.createTable(ann, { name: "Orders" });
  // "ID" clashes with the id column that each copy has, so queries know this field as "ID 2".
  const fields = [
    { name: "Amount", field_type: "number" },
    { name: "ID", field_type: "text" },
    { name: "Who", field_type: "user" },
    { name: "Customer", field_type: "link", options: { foreignTableId: customers.id } },
  ];
  await client.send(ann, "POST", FIELD.BULK_CREATE(orders.id), { fields });
  records = await client.fill(
    ann,
    orders,
    { 名称: "one", Amount: 5, ID: "007", Who: ann.id, Customer: [wang!.id] },
    { 名称: "two", Amount: 7 },
  );
});
afterAll(() => backend.close());

/**
 * A refusal comes back as an answer with its status and error code, so tests can compare it
 * without catching anything.
 */
const ask = (sql: string, who = ann, selection?: { table_id: string; record_ids: string[] }) =>
  client.send(who, "POST", TABLE_QUERY.SQL, { organization_id, sql, ...(selection && { selection }) });

it("queries join tables by their names, with people's names and the ids of linked records", async () => {
  const sql = `SELECT c."名称", o."Amount" / 2 AS half, o."ID 2", json_array_length(o.who) AS people
    FROM orders AS o JOIN "客户 ""A""" AS c ON c.id IN (SELECT value FROM json_each(o.Customer))`;
  // Half of 5 is 2.5 only if the amount arrives as a floating-point number; SQLite divides whole
  // numbers to 2. Only "one" has a customer, so the join leaves one row.
  expect((await ask(sql)).data).toEqual({
    columns: ["名称", "half", "ID 2", "people"],
    rows: [["王", 2.5, "007", 1]],
    total_rows: 1,
  });
  // Picks "two" alone, so its 7 shows that the selection narrows the table.
  const selection = { table_id: orders.id, record_ids: [records[1]!.id] };
  expect((await ask("SELECT Amount FROM selection", ann, selection)).data!.rows).toEqual([[7]]);
  // An unknown table is answered with the names of tables, an unknown column with those of the
  // columns.
  const refused = [await ask("SELECT * FROM Bills"), await ask("SELECT Price FROM Orders")];
  expect(refused.map(({ message }) => message)).toEqual([
    expect.stringMatching(/no such table: Bills; .*"Orders"/),
    expect.stringMatching(/no such column: Price; .*"Amount", /),
  ]);
});

it("tells agents times as people see them, so that a morning in Seoul isn't the evening before", async () => {
  const visits = await client.createTable(ann, { name: "Visits" });
  const zoned = (date: string, time: string) => ({ formatting: { date, time, timeZone: "Asia/Seoul" } });
  const fields = [
    { name: "At", field_type: "date", options: zoned("", "HH:mm") },
    { name: "Day", field_type: "date" },
    { name: "Made", field_type: "created_time", options: zoned("", "HH:mm") },
  ];
  await client.send(ann, "POST", FIELD.BULK_CREATE(visits.id), { fields });
  // The second record is empty, to show that missing times stay null.
  await client.fill(ann, visits, { At: "2027-01-03 08:10", Day: "2027-01-03" }, {});
  const sql = "SELECT At, date(At), Day, length(Made) FROM Visits";
  const rowsOf = async (by_clock: boolean) =>
    (await client.send(ann, "POST", TABLE_QUERY.SQL, { organization_id, sql, by_clock })).data!.rows;
  // Seoul is nine hours ahead of UTC, so 08:10 there is 23:10 of the day before. When a record was
  // made can't be foretold, so only the length is compared: 19 characters for a clock's time, 24
  // for the ISO form with milliseconds and Z.
  expect(await rowsOf(true)).toEqual([
    ["2027-01-03 08:10:00", "2027-01-03", "2027-01-03", 19],
    [null, null, null, 19],
  ]);
  // Without the clock `date(At)` falls on the 2nd, while the plain day stays the 3rd either way.
  expect((await rowsOf(false))[0]).toEqual(["2027-01-02T23:10:00.000Z", "2027-01-02", "2027-01-03", 24]);
});

it("queries what somebody sees in a view, with what isn't saved in it, and only of tables that they may read", async () => {
  const [title, amount] = await client.fieldsOf(ann, orders);
  const least = (value: number) => ({ id: "", field_id: amount!.id, operator: "gte", value });
  const body = { table_id: orders.id, name: "Large", view_type: "kanban" as const, filters: [least(7)] };
  const { id } = (await client.send(ann, "POST", VIEW.CREATE, body)).data!;
  const names = async (person: TestPerson, query?: ViewRecordsQuery) => {
    const sql = `SELECT "${title!.name}" FROM current_view`;
    const view = { id, ...(query && { query }) };
    return (await client.send(person, "POST", TABLE_QUERY.SQL, { organization_id, sql, view })).data?.rows;
  };
  // The saved filter asks for at least 7, which leaves out "one" with its 5.
  expect(await names(ann)).toEqual([["two"]]);
  // The filter sent along replaces the saved one: if both applied, "one" would still be missing.
  expect(await names(ann, { filters: [least(5)] })).toEqual([["one"], ["two"]]);
  // Bob can't read Orders, so no `current_view` is copied and the refusal carries no data.
  expect(await names(bob)).toBeUndefined();
});

it.each([
  `SELECT * FROM users`,
  `SELECT * FROM source.users`,
  `ATTACH 'norvane.db' AS other`,
  `VACUUM INTO 'copy.db'`,
  `PRAGMA database_list`,
  `DELETE FROM Orders`,
  `SELECT load_extension('x')`,
  `nonsense`,
])("refuses %s", async (sql) => {
  expect(await ask(sql)).toMatchObject({ status: 400, error_code: "QUERY_REFUSED" });
});

it("sees only what the person may read, and ends what would never end", async () => {
  expect(await ask("SELECT * FROM Orders", bob)).toMatchObject({ status: 400 });
  // Even an empty selection is refused, because the table decides and not the records.
  expect((await ask("SELECT * FROM selection", bob, { table_id: orders.id, record_ids: [] })).status).toBe(
    400,
  );
  // The recursion has no end, so the process is killed, by its limit on memory or by the timer in
  // `runSql`. Both look the same from outside: it exits without having answered.
  const endless = `WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n)
    SELECT count(*) FROM (SELECT hex(randomblob(1000000)) AS text FROM n ORDER BY text)`;
  expect(await ask(endless)).toMatchObject({ status: 400, error_code: "QUERY_TOO_LARGE" });
});

it("changes all records that match once it has told which, and no more than it told", async () => {
  // Both the filter and the data call fields by their names instead of their ids.
  const request = {
    filters: [{ id: "", field_id: "Amount", operator: "gte", value: 5 }],
    data: { ID: "done" },
  };
  const update = async (changes: Partial<UpdateByFilterRequest> = {}) =>
    await client.send(ann, "POST", TABLE_QUERY.UPDATE_BY_FILTER(orders.id), { ...request, ...changes });
  // A misspelt field has to be refused: a filter that was silently dropped would match every
  // record.
  const wrong = { ...request.filters[0]!, field_id: "Amounts" };
  expect((await update({ filters: [wrong] })).status).toBe(400);

  // Without a token nothing changes yet. The answer tells the number of matches, a sample with the
  // old values and a token that starts with that number.
  const told = (await update()).data!;
  expect(told).toMatchObject({ matched_total: 2, confirm_token: expect.stringMatching(/^2\./) });
  expect(told.sample_records[0]!.fields).toMatchObject({ 名称: "one", ID: "007" });
  // The 9 in front turns the token's count of 2 into 92, and a token altered like this must not
  // update anything.
  expect((await update({ confirm_token: `9${told.confirm_token}` })).data).not.toHaveProperty(
    "updated_count",
  );

  // With 9 this record matches as well, so there are now three where the token was given for two.
  await client.fill(ann, orders, { 名称: "three", Amount: 9 });
  // The outdated token brings a warning and a new token instead of the update; the new one then
  // changes all three.
  const again = (await update({ confirm_token: told.confirm_token! })).data!;
  expect(again).toMatchObject({ matched_total: 3, drift_warning: true });
  expect((await update({ confirm_token: again.confirm_token! })).data).toMatchObject({ updated_count: 3 });
  // One distinct value across the table shows that no record was left out.
  expect((await ask(`SELECT DISTINCT "ID 2" FROM Orders`)).data!.rows).toEqual([["done"]]);
});

it("takes linked records by their titles and people by their names, and refuses a name that isn't clear", async () => {
  const add = (cells: Record<string, unknown>) => {
    const body = { table_id: orders.id, records: [cells], fieldKeyType: "name" as const };
    return client.send(ann, "POST", RECORD.BULK_CREATE, body);
  };
  const { data } = await client.send(ann, "GET", RECORD.DETAIL(records[0]!.id));
  // Cells are keyed by field id here, so the linked customer is found by being a list.
  const wanted = Object.values(data!.fields).find((value) => Array.isArray(value));
  const made = await add({ 名称: "by title", Customer: "王" });
  // The title 王 must lead to the same link as the id given when the first record was filled.
  expect(Object.values(made.data!.records[0]!.fields)).toContainEqual(wanted);
  expect(await add({ Customer: "赵" })).toMatchObject({ status: 400, error_code: "NAME_UNKNOWN" });
  expect(await add({ Who: "Nobody" })).toMatchObject({ status: 400, error_code: "NAME_UNKNOWN" });

  const years = await client.createTable(ann, { name: "Years" });
  const [title] = await client.fieldsOf(ann, years);
  const number = { name: "Year", field_type: "number" as const };
  const year = (await client.createField(ann, years, number)).data!;
  // From here on the year is what titles these records, so a number has to be found by its text.
  await client.send(ann, "PUT", FIELD.UPDATE(year.id), { is_primary: true });
  const [known] = await client.fill(ann, years, { Year: 2026, [title!.name]: "x" });
  const options = { foreignTableId: years.id, isOneWay: true };
  await client.createField(ann, orders, { name: "Year", field_type: "link", options });
  const dated = await add({ Year: "2026" });
  // The text "2026" finds the record whose year is the number 2026, and the link's title comes
  // back as text.
  expect(Object.values(dated.data!.records[0]!.fields)).toContainEqual([{ id: known!.id, title: "2026" }]);
});
