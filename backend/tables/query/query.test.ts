import { afterEach, beforeEach, expect, it } from "vitest";
import {
  type GroupTree,
  RECORD,
  VIEW,
  type ViewRecordsQuery,
  type ViewRecordsResponse,
} from "#protocol/api/table.ts";
import { groupPath } from "#protocol/tables/groupPath.ts";
import type { TableField, TableInfo, TableRecord } from "#protocol/tables/model.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";
import { createTableClient, type TableClient } from "../testing.ts";

let backend: TestBackend;
let client: TableClient;
let ann: TestPerson;
let table: TableInfo;
let fields: TableField[];
let viewId: string;

beforeEach(async () => {
  backend = await startTestBackend();
  const team = await backend.createTeam();
  ann = team.owner;
  client = createTableClient(backend, team.id);
  table = await client.createTable(ann);
  const choices = ["Open", "Done"].map((value) => ({ value, label: value }));
  await client.createField(ann, table, { name: "Status", field_type: "select", options: { choices } });
  await client.createField(ann, table, { name: "Amount", field_type: "number" });
  fields = await client.fieldsOf(ann, table);
  viewId = (await client.send(ann, "GET", VIEW.LIST(table.id))).data!.views[0]!.id;
});
afterEach(() => backend.close());

const idOf = (name: string) => fields.find((field) => field.name === name)!.id;
const by = (name: string, direction: "asc" | "desc" = "asc") => ({ field_id: idOf(name), direction });
const ask = async (query: ViewRecordsQuery = {}): Promise<ViewRecordsResponse> =>
  (await client.send(ann, "POST", VIEW.RECORDS(viewId), query)).data!;
const titles = ({ records }: ViewRecordsResponse) =>
  (records as TableRecord[]).map((record) => record.fields[fields[0]!.id] ?? null);

it("sorts as people read, with empty cells last both ways, and follows each change", async () => {
  const names = ["item 10", "Äpfel", "item 2", "中", "阿", null].map((name) => ({ 名称: name }));
  const records = await client.fill(ann, table, ...names);
  expect(titles(await ask())).toEqual(["item 10", "Äpfel", "item 2", "中", "阿", null]);
  const sorted = ["Äpfel", "item 2", "item 10", "阿", "中"];
  expect(titles(await ask({ sorts: [by("名称")] }))).toEqual([...sorted, null]);
  expect(titles(await ask({ sorts: [by("名称", "desc")] }))).toEqual([...sorted.toReversed(), null]);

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
  const rows = ["Done", null, "Open", "Done", "Open"].map((Status, index) => ({
    名称: `${index}`,
    Status,
    Amount: index % 2,
  }));
  await client.fill(ann, table, ...rows);
  const groups = [by("Status"), by("Amount", "desc")];
  const page = await ask({ groups, page_size: 2 });
  expect([page.total, ...titles(page)]).toEqual([5, "2", "4"]);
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
  expect([page.page, page.metadata!.around_index]).toEqual([3, 25]);
  const filters = [{ id: "1", field_id: idOf("Amount"), operator: "greater_than", value: 27 }];
  expect((await ask({ filters, around: records[4]!.id })).metadata!.around_index).toBeNull();
  expect((await ask({ filters, sorts, fields: [] })).records).toEqual([
    { id: records[29]!.id, order: 0 },
    { id: records[28]!.id, order: 1 },
  ]);
});
