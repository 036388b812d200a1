/*
 * Asks the same question twice, once of the server and once of the functions that answer from
 * records held in a window, and expects equal answers. One table is filled before all tests, then
 * listed and wrapped as a `LocalTable`. Each test saves views on the server and hands the same
 * view and query to both sides, mostly through `expectSame`. The tests add views but leave fields
 * and records alone: a change to a record would make `local` outdated for the tests after it.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  type CalendarOccurrence,
  RECORD,
  type SearchRecordsRequest,
  VIEW,
  type ViewRecordsQuery,
  type ViewRecordsResponse,
} from "#protocol/api/table.ts";
import { groupPath } from "#protocol/tables/groupPath.ts";
import type { TableField, TableInfo, TableRecord, TableView } from "#protocol/tables/model.ts";
import { buildLocalViewRecords, findLocalCells } from "#src/tables/data/query/localRecords.ts";
import { buildLocalStatistics } from "#src/tables/data/query/localStatistics.ts";
import type { LocalTable } from "#src/tables/data/query/localTable.ts";
import { statisticFunctionsFor } from "#src/tables/data/statistics.ts";
import type { TestBackend, TestPerson } from "../../testing.ts";
import { startWithTable, type TableClient } from "../testing.ts";

/** Windows that hold a whole table answer its views themselves: people must see the same either way. */

let backend: TestBackend;
let client: TableClient;
let ann: TestPerson;
let table: TableInfo;
let fields: TableField[];
let local: LocalTable;

/**
 * No cell or value holds a "!", only the labels do, so the search for "done!" further down can
 * match nothing but a label.
 */
const CHOICES = { choices: ["Open", "Done", "Lost"].map((value) => ({ value, label: `${value}!` })) };
/**
 * Shanghai is eight hours ahead of UTC, so 2027-03-02T17:00:00Z is already 01:00 on 3 March there.
 * Days and hours differ between the two sides if one of them forgets the zone.
 */
const ZONE = { formatting: { date: "YYYY-MM-DD", time: "HH:mm", timeZone: "Asia/Shanghai" } };

beforeAll(async () => {
  ({ backend, client, ann, table } = await startWithTable());
  for (const [name, field_type, options] of [
    ["Status", "select", CHOICES],
    ["Tags", "multi_select", CHOICES],
    ["Amount", "number", {}],
    ["Share", "percent", {}],
    ["Done", "checkbox", {}],
    ["From", "date", ZONE],
    ["To", "date", ZONE],
    ["Who", "user", { multiple: true }],
    ["Made", "created_time", ZONE],
    ["Maker", "created_by", {}],
    ["Above", "link", { foreignTableId: table.id, relationship: "ManyOne", isOneWay: true }],
  ] as const)
    await client.createField(ann, table, { name, field_type, options: { ...options } as never });
  // The cells follow the order of `names` below. Among them are equal amounts (5 twice), a status
  // that is no choice ("Gone"), 0 and false beside null, the same two tags in both orders, and an
  // end that lies before its start ("item 2").
  const rows = [
    ["item 10", "Done", ["Open", "Done"], 5, 0.5, true, "2027-03-01", "2027-03-04", [ann.id]],
    ["Äpfel", "Gone", ["Done"], -1.5, 0.07, false, "2027-03-02T17:00:00Z", null, null],
    ["item 2", null, null, 0, null, null, "2027-03-09", "2027-03-01", [ann.id]],
    ["中", "Open", ["Lost", "Open"], 1000, 1, true, null, null, null],
    ["阿", "Done", ["Done", "Open"], null, null, null, "2026-01-01", "2027-12-31", null],
    [null, "Open", null, 5, 0.25, false, "2027-03-03T10:00:00Z", "2027-03-03T20:00:00Z", null],
  ];
  // `Above` has no cell here, because a link needs the ids of records that are only made by this
  // step.
  const names = ["名称", "Status", "Tags", "Amount", "Share", "Done", "From", "To", "Who"];
  const made = await client.fill(
    ann,
    table,
    ...rows.map((row) => Object.fromEntries(row.map((cell, index) => [names[index], cell]))),
  );
  // Has to come before the first call of `idOf`, which looks into this list.
  fields = await client.fieldsOf(ann, table);
  // the second hangs below the first, the third below the second
  const updates = [1, 2].map((index) => ({
    record_id: made[index]!.id,
    fields: { [idOf("Above")]: [{ id: made[index - 1]!.id }] },
  }));
  await client.send(ann, "POST", RECORD.BULK_UPDATE, { updates });

  // Read after the links are set, or the local records would lack them and `version` would lag
  // behind the server's.
  const { data } = await client.send(ann, "GET", RECORD.LIST(table.id));
  const records = new Map(data!.records.map((record) => [record.id, record]));
  // `ids` keeps the order in which the records were made, which is the order of a view without
  // sorts. `ungroupedLabel` has to be the same word that the server puts on a board's column
  // without a value.
  local = {
    fields,
    ids: made.map(({ id }) => id),
    version: data!.latest_version,
    cell: (id, fieldId) => records.get(id)!.fields[fieldId],
    record: (id, order) => ({ ...records.get(id)!, order }),
    userDisplayNameById: { [ann.id]: "Ann" },
    ungroupedLabel: "未分组",
  };
});
afterAll(() => backend.close());

/**
 * Throws for a name that no field has.
 */
const idOf = (name: string) => fields.find((field) => field.name === name)!.id;
const by = (name: string, direction: "asc" | "desc" = "asc") => ({ field_id: idOf(name), direction });
const rule = (name: string, operator: string, value: unknown = null) => ({
  id: `${name} ${operator}`,
  field_id: idOf(name),
  operator,
  value,
});

/**
 * The settings come last and so replace the defaults: a board passes its own `view_type`.
 */
async function createView(settings: Partial<TableView>): Promise<TableView> {
  const body = { table_id: table.id, name: "View", view_type: "grid" as const, ...settings };
  return (await client.send(ann, "POST", VIEW.CREATE, body)).data!;
}

/** Records by their ids: what a record holds besides isn't at stake. */
const idsOnly = ({ records, metadata, ...answer }: ViewRecordsResponse) => ({
  ...answer,
  records: (records as (TableRecord | CalendarOccurrence)[]).map((one) =>
    "record" in one ? { ...one, record: one.record.id } : one.id,
  ),
  metadata: JSON.parse(
    JSON.stringify(metadata, (key, value: unknown) =>
      key === "records" ? (value as TableRecord[]).map(({ id }) => id) : value,
    ),
  ) as unknown,
});

/**
 * Returns the server's answer, so that a test can also look at the result itself: two empty
 * answers would be equal too.
 */
async function expectSame(view: TableView, query: ViewRecordsQuery = {}) {
  const { data } = await client.send(ann, "POST", VIEW.RECORDS(view.id), query);
  expect(idsOnly(buildLocalViewRecords(local, view, query))).toEqual(idsOnly(data!));
  return data!;
}

it("sorts and groups like the server", async () => {
  const view = await createView({});
  for (const { name } of fields)
    for (const direction of ["asc", "desc"] as const) {
      await expectSame(view, { sorts: [by(name, direction)] });
      // Amount sorts within each group, so the order inside the groups is compared as well.
      await expectSame(view, { groups: [by(name, direction)], sorts: [by("Amount", "desc")] });
    }
  const groups = [by("Status"), by("Done", "desc")];
  // The paths lie at different depths: the first folds all of Open, the second only the checked
  // records within Done.
  const skip_groups = [groupPath(["Open"]), groupPath(["Done", true])];
  const { total } = await expectSame(view, { groups, skip_groups });
  // Folded records still count: all six are in the total.
  expect(total).toBe(6);
  // The page of the fourth record depends on where it stands once sorted, not on when it was made.
  await expectSame(view, { sorts: [by("名称")], page_size: 2, around: local.ids[3]! });
});

it("filters and searches like the server", async () => {
  const view = await createView({});
  // A fixed range of three days, whatever its name says. It also goes to operators other than
  // `is_within`, where both sides have to read a range alike.
  const today = { mode: "dateRange", exactDate: "2027-03-01", exactDateEnd: "2027-03-03" };
  // Some values don't fit their field, such as the text "5" for a number or null for a checkbox.
  // What a rule lets through isn't spelled out here, only that both sides agree.
  const filters = [
    rule("名称", "contains", "ITEM"),
    rule("名称", "not_contains", "item"),
    rule("名称", "equals", ""),
    rule("Status", "is_any_of", ["Done", "Gone"]),
    rule("Status", "not_equals", "Done"),
    rule("Tags", "has_all_of", ["Open", "Done"]),
    rule("Tags", "is_exactly", ["Done"]),
    rule("Tags", "has_none_of", ["Done"]),
    rule("Amount", "less_than", "5"),
    rule("Amount", "not_equals", 5),
    rule("Amount", "equals", ""),
    rule("Amount", "is_any_of", [5, 1000]),
    rule("Amount", "is_none_of", [5]),
    rule("Done", "is", null),
    rule("From", "is_within", today),
    rule("From", "greater_than", today),
    rule("From", "not_equals", today),
    rule("From", "contains", "2027-03"),
    rule("From", "greater_than", "2027-03-02T17:00:00Z"),
    rule("Who", "is_any_of", [ann.id]),
    rule("Who", "is_empty"),
    rule("Made", "is_within", { mode: "today" }),
    rule("Maker", "is_any_of", [ann.id]),
    rule("Maker", "is_none_of", [ann.id]),
    rule("Maker", "has_none_of", ["somebody"]),
    rule("Above", "is_not_empty"),
    rule("Above", "is_empty"),
  ];
  for (const filter of filters) {
    await expectSame(view, { filters: [filter] });
    // The second rule fits "item 2", whose amount is 0, so that "or" can bring in a record that
    // the first one leaves out.
    await expectSame(view, { filters: [filter, rule("Amount", "equals", 0)], filter_logic: "or" });
  }
  for (const search of [
    "item",
    "done!",
    "25%",
    "7,00 %",
    "1.000",
    "2027/03",
    "2027/03/03 01:00",
    "äPF",
    "5",
    "nothing",
  ]) {
    await expectSame(view, { search, search_hide_not_match_rows: true });
    // Hits come in the order of the view, so the request carries a sort that differs from the
    // order of creation.
    const request: SearchRecordsRequest = { search, view_id: view.id, query: { sorts: [by("名称")] } };
    const { data } = await client.send(ann, "POST", RECORD.SEARCH(table.id), request);
    expect(findLocalCells(local, view, request)).toEqual(data);
  }
});

it("hangs records below each other, and builds boards and calendars, like the server", async () => {
  const config = { subRecordParentFieldId: idOf("Above") };
  const tree = await createView({ config });
  await expectSame(tree, { sorts: [by("Amount", "desc")] });
  // what stands above a match comes along
  const { records } = await expectSame(tree, { filters: [rule("名称", "equals", "item 2")] });
  // "item 2" hangs below "Äpfel" and that below "item 10", so one match brings two more records.
  expect(records).toHaveLength(3);

  for (const name of ["Status", "Tags", "Amount"]) {
    const board = await createView({ view_type: "kanban", config: { group_by_field: idOf(name) } });
    // With one card for each column, any column of two or more has to tell that there is more.
    await expectSame({ ...board }, { per_group_limit: 1, sorts: [by("名称")] });
  }
  const days = { date_field: idOf("From"), end_date_field: idOf("To") };
  const calendar = await createView({ view_type: "calendar", config: days });
  const { total } = await expectSame(calendar, { date_range: "2027-03-02,2027-03-05" });
  // Makes sure that the range isn't empty on both sides.
  expect(total).toBeGreaterThan(2);
  // A calendar without a date field, and one whose date field holds text, still get an answer, and
  // it has to be the same.
  for (const config of [{}, { date_field: idOf("名称") }])
    await expectSame(await createView({ view_type: "calendar", config }));

  // somebody has set it otherwise for themselves
  const own = await expectSame(await createView({}), { config });
  // The saved view has no parent field, so this key shows that the setting in the query was used.
  expect(own.metadata).toHaveProperty("sub_records");
  const status = { group_by_field: idOf("Status") };
  const board = await createView({ view_type: "kanban", config: { group_by_field: idOf("Amount") } });
  // The board is saved with Amount; the answer has to name Status, which came with the query.
  expect((await expectSame(board, { config: status })).metadata).toMatchObject(status);
  const last = { date_field: idOf("To"), end_date_field: "" };
  expect((await expectSame(calendar, { config: last })).metadata).toMatchObject({ date_field: idOf("To") });
});

it("counts like the server, for the whole view and for each group", async () => {
  // The filter leaves one record out, so counting the whole table instead of the view would show.
  const view = await createView({ groups: [by("Status")], filters: [rule("名称", "not_equals", "阿")] });
  for (const field of fields)
    for (const func of statisticFunctionsFor(field)) {
      const request = { columns: [{ field_id: field.id, func }], by_group: true };
      const { data } = await client.send(ann, "POST", VIEW.STATISTICS(view.id), request);
      // Name and function stand beside the result so that a failure tells which pair of them it
      // was.
      expect([field.name, func, buildLocalStatistics(local, view, request)]).toEqual([
        field.name,
        func,
        data,
      ]);
    }
});
