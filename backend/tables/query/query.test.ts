/*
 * Checks the answers to questions about a table through the routes, as a client would ask them:
 * sorting, groups, pages, boards, calendars, trees, statistics, search and changes since a
 * version. Each test starts a backend with a fresh table, since many of them change the view or
 * delete records. Most then fill a few records, ask through the table's first view and compare
 * with results that can be worked out by hand from the rows. `idOf` looks into `fields`, so a test
 * that adds a field and wants it by name has to read the fields again.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { withQuery } from "#protocol/api/path.ts";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import {
  type CalendarOccurrence,
  type GroupTree,
  type KanbanGroup,
  RECORD,
  type RecordListQuery,
  type SearchHit,
  type SearchRecordsRequest,
  type SearchTotal,
  VIEW,
  type ViewRecordsQuery,
  type ViewRecordsResponse,
} from "#protocol/api/table.ts";
import { groupPath } from "#protocol/tables/groupPath.ts";
import type { TableField, TableInfo, TableRecord } from "#protocol/tables/model.ts";
import type { StatisticFunction } from "#protocol/tables/statistics.ts";
import type { TestBackend, TestPerson } from "../../testing.ts";
import { startWithTable, type TableClient } from "../testing.ts";

let backend: TestBackend;
let client: TableClient;
let ann: TestPerson;
let bob: TestPerson;
let table: TableInfo;
let fields: TableField[];
let viewId: string;

beforeEach(async () => {
  ({ backend, client, ann, bob, table } = await startWithTable());
  // Open stands before Done, against the alphabet, so that sorting by the order of the choices can
  // be told from sorting by text.
  const choices = ["Open", "Done"].map((value) => ({ value, label: value }));
  await client.createField(ann, table, { name: "Status", field_type: "select", options: { choices } });
  await client.createField(ann, table, { name: "Amount", field_type: "number" });
  fields = await client.fieldsOf(ann, table);
  // The table comes with a view already; `ask` puts its questions to this one.
  viewId = (await client.send(ann, "GET", VIEW.LIST(table.id))).data!.views[0]!.id;
});
afterEach(() => backend.close());

const idOf = (name: string) => fields.find((field) => field.name === name)!.id;
const by = (name: string, direction: "asc" | "desc" = "asc") => ({ field_id: idOf(name), direction });
const ask = async (query: ViewRecordsQuery = {}): Promise<ViewRecordsResponse> =>
  (await client.send(ann, "POST", VIEW.RECORDS(viewId), query)).data!;
/**
 * Reads the first field, which is the table's own 名称, and gives null for an empty cell.
 */
const titles = ({ records }: ViewRecordsResponse) =>
  (records as TableRecord[]).map((record) => record.fields[fields[0]!.id] ?? null);

it("sorts as people read, with empty cells last both ways, and follows each change", async () => {
  const names = ["item 10", "Äpfel", "item 2", "中", "阿", null].map((name) => ({ 名称: name }));
  const records = await client.fill(ann, table, ...names);
  // Without sorts, the records stand as they were made.
  expect(titles(await ask())).toEqual(["item 10", "Äpfel", "item 2", "中", "阿", null]);
  // Digits count as numbers, so 2 comes before 10, and Chinese goes by its sound: 阿 (a) before 中
  // (zhong).
  const sorted = ["Äpfel", "item 2", "item 10", "阿", "中"];
  expect(titles(await ask({ sorts: [by("名称")] }))).toEqual([...sorted, null]);
  // Only the filled cells turn round. Reversing the whole list would put null first.
  expect(titles(await ask({ sorts: [by("名称", "desc")] }))).toEqual([...sorted.toReversed(), null]);

  // One record is changed, one deleted and one added after the table has been sorted. Lists are
  // remembered by the table's version, so an old one must not answer here.
  const update = { record_id: records[2]!.id, fields: { [idOf("名称")]: "zebra" } };
  await client.send(ann, "POST", RECORD.BULK_UPDATE, { updates: [update] });
  await client.send(ann, "DELETE", RECORD.DELETE(records[3]!.id));
  await client.fill(ann, table, { 名称: "item 3" });
  expect(titles(await ask({ sorts: [by("名称")] }))).toEqual([
    "Äpfel",
    "item 3",
    "item 10",
    "zebra",
    "阿",
    null,
  ]);
});

it("counts groups over the whole view, and leaves folded ones out of the pages", async () => {
  // The amounts are 0, 1, 0, 1, 0 by index, so both Open records have 0, while the two Done ones
  // differ.
  const rows = ["Done", null, "Open", "Done", "Open"].map((Status, index) => ({
    名称: `${index}`,
    Status,
    Amount: index % 2,
  }));
  await client.fill(ann, table, ...rows);
  const groups = [by("Status"), by("Amount", "desc")];
  const page = await ask({ groups, page_size: 2 });
  // The page holds the two Open records, 2 and 4, but the total counts all five.
  expect([page.total, ...titles(page)]).toEqual([5, "2", "4"]);
  // Counts cover the whole view, though the page ends within it. Done lists 1 before 0, because
  // Amount is sorted downwards.
  expect((page.metadata!.groups as GroupTree).nodes).toEqual([
    { group_value: "Open", count: 2, children: [{ group_value: 0, count: 2 }] },
    {
      group_value: "Done",
      count: 2,
      children: [
        { group_value: 1, count: 1 },
        { group_value: 0, count: 1 },
      ],
    },
    { group_value: null, count: 1, children: [{ group_value: 1, count: 1 }] },
  ]);
  const folded = await ask({ groups, skip_groups: [groupPath(["Open"]), groupPath(["Done", 1])] });
  // Open is folded whole, and Done only where Amount is 1. That leaves record 0 (Done, 0) and
  // record 1 (no status), while the total stays 5.
  expect([folded.total, ...titles(folded)]).toEqual([5, "0", "1"]);
});

it("finds the page around a record, and answers ids alone", async () => {
  const records = await client.fill(
    ann,
    table,
    ...Array.from({ length: 30 }, (_, index) => ({ Amount: index })),
  );
  const sorts = [by("Amount", "desc")];
  const page = await ask({ sorts, page_size: 10, around: records[4]!.id });
  // Downwards from 29, the amount 4 has 25 records before it, so its index is 25 and its page of
  // ten is the third.
  expect([page.page, page.metadata!.around_index]).toEqual([3, 25]);
  const filters = [{ id: "1", field_id: idOf("Amount"), operator: "greater_than", value: 27 }];
  // Only 28 and 29 pass the filter, so the record asked for has no place in the list.
  expect((await ask({ filters, around: records[4]!.id })).metadata!.around_index).toBeNull();
  // An empty list of fields asks for ids alone: the records come without cells, but still with
  // their order.
  expect((await ask({ filters, sorts, fields: [] })).records).toEqual([
    { id: records[29]!.id, order: 0 },
    { id: records[28]!.id, order: 1 },
  ]);
});

it("a board has a column for each choice, then what else was written, then the rest, each with its own slice", async () => {
  // Amount is the index of the row, so Done has 0, 2 and 4, the empty one 1 and Gone 3.
  const rows = ["Done", null, "Done", "Gone", "Done"].map((Status, Amount) => ({ Status, Amount }));
  await client.fill(ann, table, ...rows);
  await client.send(ann, "PATCH", VIEW.UPDATE(viewId), {
    view_type: "kanban",
    config: { group_by_field: idOf("Status") },
  });
  // A board's records stand in its groups; the list `records` at the top of the answer is empty.
  const columns = (query: ViewRecordsQuery) =>
    ask({ ...query, sorts: [by("Amount", "desc")] }).then(({ metadata }) =>
      (metadata!.groups as KanbanGroup[]).map(({ group_label, count, has_more, records }) => [
        group_label,
        count,
        has_more,
        records.map((record) => record.fields[idOf("Amount")]),
      ]),
    );
  // Open has a column though no record has it. Done shows two of its three records, so there is
  // more. Gone is no choice and follows the choices, and the column without a value is last.
  expect(await columns({ per_group_limit: 2 })).toEqual([
    ["Open", 0, false, []],
    ["Done", 3, true, [4, 2]],
    ["Gone", 1, false, [3]],
    ["未分组", 1, false, [1]],
  ]);
  // After an offset of 2 only the lowest amount is left, and 2 + 2 reaches past the count of 3, so
  // nothing more follows.
  expect((await columns({ per_group_limit: 2, group_offsets: { Done: 2 } }))[1]).toEqual([
    "Done",
    3,
    false,
    [0],
  ]);
});

it("a calendar shows each day of a record, as the clocks of its field have it", async () => {
  // Only From has a time zone set, and the day of a record's start goes by it.
  const options = { formatting: { time: "HH:mm", timeZone: "Asia/Shanghai" } };
  await client.createField(ann, table, { name: "From", field_type: "date", options });
  await client.createField(ann, table, { name: "To", field_type: "date" });
  fields = await client.fieldsOf(ann, table);
  await client.send(ann, "PATCH", VIEW.UPDATE(viewId), { view_type: "calendar" });
  // Without a date field the answer is no failure: it names the setting that is missing.
  expect((await ask()).metadata).toMatchObject({ needs_configuration: true, missing_fields: ["date_field"] });

  const config = { date_field: idOf("From"), end_date_field: idOf("To") };
  await client.send(ann, "PATCH", VIEW.UPDATE(viewId), { config });
  await client.fill(
    ann,
    table,
    { 名称: "trip", From: "2027-03-10", To: "2027-03-12" },
    // the next day in Shanghai
    { 名称: "late", From: "2027-03-14T20:00:00Z", To: "2027-03-01" },
    { 名称: "before", From: "2027-03-09" },
    { 名称: "never" },
  );
  const page = await ask({ date_range: "2027-03-11,2027-03-20" });
  const days = (page.records as CalendarOccurrence[]).map(({ date, record, ...day }) => [
    record.fields[idOf("名称")],
    date,
    day.occurrence_index,
    day.is_end,
    day.dirty,
  ]);
  // The trip's first day, 10 March, lies before the range, so its days start at index 1. "late"
  // begins at 04:00 on 15 March in Shanghai; its end lies before that, so it keeps a single day
  // and is marked as dirty.
  expect(days).toEqual([
    ["trip", "2027-03-11", 1, false, false],
    ["trip", "2027-03-12", 2, true, false],
    ["late", "2027-03-15", 0, true, true],
  ]);
  // The total counts the two records, not their three days. The bounds go beyond the range asked
  // for: 9 March comes from "before".
  expect([page.total, page.metadata!.date_bounds]).toEqual([2, { min: "2027-03-09", max: "2027-03-15" }]);
});

it("pages of records below others count the uppermost, and what stands above a match comes along", async () => {
  const options = { foreignTableId: table.id, relationship: "ManyOne" as const, isOneWay: true };
  const { data: parent } = await client.createField(ann, table, {
    name: "Parent",
    field_type: "link",
    options,
  });
  await client.send(ann, "PATCH", VIEW.UPDATE(viewId), { config: { subRecordParentFieldId: parent!.id } });
  const [a, b] = await client.fill(ann, table, { 名称: "a" }, { 名称: "b" });
  // This makes two trees: c below a, with e below c in the next step, and d below b.
  const [c] = await client.fill(ann, table, { 名称: "c", Parent: [a!.id] }, { 名称: "d", Parent: [b!.id] });
  await client.fill(ann, table, { 名称: "e", Parent: [c!.id] });

  const first = await ask({ page_size: 1 });
  // A page of one holds one uppermost record with all that hangs below it, so three records come.
  // The total counts all five.
  expect([titles(first), first.total]).toEqual([["a", "c", "e"], 5]);
  expect(first.metadata!.sub_records).toEqual({
    root_count: 2,
    tree_data: {
      [a!.id]: { depth: 0, has_children: true, parent_id: null },
      [c!.id]: { depth: 1, has_children: true, parent_id: a!.id },
      [(first.records[2] as TableRecord).id]: { depth: 2, has_children: false, parent_id: c!.id },
    },
  });
  const filters = [{ id: "1", field_id: idOf("名称"), operator: "equals", value: "e" }];
  // Only e passes the filter, but c and a stand above it and come along, or e would have nothing
  // to hang from.
  expect(titles(await ask({ filters }))).toEqual(["a", "c", "e"]);
  // The place of c is that of its uppermost record, a, which is the first.
  expect((await ask({ around: c!.id })).metadata!.around_index).toBe(0);
});

it("counts columns over the whole view, empty cells only where they are asked for", async () => {
  const rows = [
    [0, "Open"],
    [5, "Open"],
    [5, "Done"],
    [null, null],
  ].map(([Amount, Status]) => ({ Amount, Status }));
  await client.fill(ann, table, ...rows);
  // Gives the value for the whole view first, then those of Open, Done and the records without a
  // status.
  const count = async (name: string, func: StatisticFunction) => {
    const request = {
      query: { groups: [by("Status")] },
      columns: [{ field_id: idOf(name), func }],
      by_group: true,
    };
    const { data } = await client.send(ann, "POST", VIEW.STATISTICS(viewId), request);
    const groups = ["Open", "Done", null].map((value) => data!.groups![groupPath([value])]);
    return [data!.values, ...groups].map((values) => values![idOf(name)]);
  };
  // A sum of nothing is 0, while the average and the least of nothing are null.
  expect(await count("Amount", "Sum")).toEqual([10, 5, 5, 0]);
  // The empty cell isn't counted: 10 is divided by three, not four, and in Open the 0 counts, so 5
  // / 2 gives 2.5.
  expect(await count("Amount", "Average")).toEqual([10 / 3, 2.5, 5, null]);
  expect(await count("Amount", "Min")).toEqual([0, 0, 5, null]);
  // One of four amounts is empty, which makes 25 percent.
  expect(await count("Amount", "PercentEmpty")).toEqual([25, 0, 0, 100]);
  // Open and Done are two values; the empty cell isn't a third.
  expect(await count("Status", "Unique")).toEqual([2, 1, 1, 0]);
});

it("finds cells in the order of the view, and tells in which row", async () => {
  const rows = [
    { 名称: "done", Amount: 5 },
    { 名称: "100%", Status: "Done" },
    { 名称: "x", Amount: 30 },
    { 名称: "Done", Status: "Done" },
  ];
  const records = await client.fill(ann, table, ...rows);
  const search = async (text: string, more: Partial<SearchRecordsRequest> = {}) => {
    const request = { search: text, view_id: viewId, ...more };
    // The answer starts with the total, and the hits follow it.
    const [total, ...hits] = (await client.send(ann, "POST", RECORD.SEARCH(table.id), request)).data!;
    const names = new Map(fields.map(({ id, name }) => [id, name]));
    // Turns each hit into the row's place in `records`, the field's name and the index in the
    // view, which counts from 0.
    const places = (hits as SearchHit[]).map(({ id, field_id, index }) => [
      records.findIndex((record) => record.id === id),
      names.get(field_id),
      index,
    ]);
    return [(total as SearchTotal).total_count, ...places];
  };
  const query = { sorts: [by("名称", "desc")] };
  // Downwards the rows stand as x, done, Done, 100%, so the indexes are 1, 2 and 3. Row 3 matches
  // in two fields and gives two hits with the same index.
  expect(await search("DONE", { query })).toEqual([
    4,
    [0, "名称", 1],
    [3, "名称", 2],
    [3, "Status", 2],
    [1, "Status", 3],
  ]);
  // With other rows hidden only rows 1 and 3 are left, so row 3 has index 1 instead of 3. The
  // total still counts the hit that was skipped.
  expect(await search("done", { field_id: idOf("Status"), hide_not_match_row: true, skip: 1 })).toEqual([
    2,
    [3, "Status", 1],
  ]);
  // A percent sign is looked for as it is: if it stood for any text, every filled cell would
  // match.
  expect(await search("%")).toEqual([1, [1, "名称", 1]]);
  // "100%" holds two zeros but is one hit, since cells are counted. The number 30 is found by its
  // digits.
  expect(await search("0")).toEqual([2, [1, "名称", 1], [2, "Amount", 2]]);
  const counted = await client.send(ann, "POST", RECORD.SEARCH_COUNT(table.id), { search: "done" });
  expect(counted.data).toEqual({ count: 4 });
});

it("tells what has changed since a version, or everything when that isn't enough", async () => {
  const records = await client.fill(ann, table, { Amount: 1 }, { Amount: 2 }, { Amount: 3 });
  const list = async (query: RecordListQuery) =>
    (await client.send(ann, "GET", withQuery(RECORD.LIST(table.id), { ...query }))).data!;
  // The version before the changes, from which on the later questions ask.
  const { latest_version: since } = await list({});
  // Nothing has changed yet, so the answer is a delta with nothing in it rather than the whole
  // list.
  expect(await list({ since_version: since })).toMatchObject({
    delta: true,
    records: [],
    deleted_record_ids: [],
  });

  const update = { record_id: records[0]!.id, fields: { [idOf("Amount")]: 9 } };
  await client.send(ann, "POST", RECORD.BULK_UPDATE, { updates: [update] });
  await client.send(ann, "DELETE", RECORD.DELETE(records[1]!.id));
  const delta = await list({ since_version: since });
  expect(delta.records.map(({ id }) => id)).toEqual([records[0]!.id]);
  // Only the changed record comes with its cells, the deleted one by its id. The total is that of
  // the records left.
  expect([delta.delta, delta.deleted_record_ids, delta.total]).toEqual([true, [records[1]!.id], 2]);

  const filters = [{ id: "1", field_id: idOf("Amount"), operator: "less_than", value: 5 }];
  const left = await ask({ filters, since_version: since });
  // The first record now has 9 and no longer passes the filter, so for this view it is gone just
  // like the deleted one.
  expect([left.records, left.deleted_record_ids]).toEqual([[], [records[1]!.id, records[0]!.id]]);
  // No delta can be told from a version that the table hasn't reached, so the answer is the whole
  // view.
  expect(await ask({ since_version: since + 100 })).toMatchObject({ delta: false, total: 2 });
});

it("who may not see a field can't ask about it either, but the view's own rules count", async () => {
  // Bob is invited as a viewer below, so this field is hidden from him.
  const { data: salary } = await client.createField(ann, table, {
    name: "Salary",
    field_type: "number",
    visibility_roles: ["manager"],
  });
  await client.fill(ann, table, { 名称: "a", Salary: 9 }, { 名称: "b", Salary: 5 }, { 名称: "c", Salary: 1 });
  const rule = { id: "1", field_id: salary!.id, operator: "greater_than", value: 4 };
  await client.send(ann, "PATCH", VIEW.UPDATE(viewId), { filters: [rule] });
  const invite = { user_ids: [bob.id], permission: "viewer" as const };
  await client.send(ann, "POST", RESOURCE_SHARING.INVITE("kivdata", table.id), invite);
  const sorts = [{ field_id: salary!.id, direction: "asc" as const }];
  const asBob = async (query: ViewRecordsQuery) =>
    (await client.send(bob, "POST", VIEW.RECORDS(viewId), query)).data!;
  // Bob's own rule would leave only a, and his sort would put b first, so neither is applied. The
  // view's rule on the same field still is: c, with 1, stays out.
  expect(titles(await asBob({ filters: [{ ...rule, value: 8 }], sorts }))).toEqual(["a", "b"]);
});

it("what people type is only ever looked for", async () => {
  const choices = [
    { value: "o1", label: 'a"b' },
    { value: "o2", label: "c, d" },
  ];
  await client.createField(ann, table, { name: "Tags", field_type: "multi_select", options: { choices } });
  // Read again because Tags is new.
  fields = await client.fieldsOf(ann, table);
  const odd = `'"; DROP TABLE tables; --`;
  await client.fill(ann, table, { 名称: odd, Tags: ["o1"] }, { 名称: "x\ny", Tags: ["o2", "o1"] });
  const count = async (search: string) =>
    (await client.send(ann, "POST", RECORD.SEARCH_COUNT(table.id), { search })).data!.count;
  const texts = [odd, "'", '"', "\ny", "\\", "_", ",", "o1", "c, d", "😀".slice(0, 1), "x".repeat(1_000)];
  // The double quote is found three times: once in the odd name and twice through the label of o1,
  // which both records have. The value "o1" itself isn't found, as only labels are searched.
  // Backslash and underscore match nothing, so neither stands for any other character.
  expect(await Promise.all(texts.map(count))).toEqual([1, 1, 3, 1, 0, 0, 1, 0, 1, 0, 0]);

  const query = {
    sorts: [{ field_id: "n; DROP TABLE tables", direction: "asc" as const }],
    filters: [{ id: "1", field_id: idOf("名称"), operator: "' OR 1", value: { mode: "x", id: odd } }],
    page: -3,
    page_size: 1e9,
  };
  // An unknown sort field and a page of -3 don't keep the question from being answered. If the
  // operator became part of the SQL, its "OR 1" would let the second record through as well.
  expect(titles(await ask(query))).toEqual([odd]);
});
