/*
 * Runs record moves through the table API against a fresh backend for each test, and reads the
 * result back as people would see it. Records go by one-letter titles, so that a string such as
 * "bd" names several at once and a whole order fits into one word. The first half moves records
 * beside an anchor and undoes that; the second builds trees of sub-records and checks depth, order
 * and rings.
 */
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { type MoveRecordsRequest, RECORD, UNDO_REDO, VIEW } from "#protocol/api/table.ts";
import type { LinkedRecord, TableField, TableInfo, TableRecord } from "#protocol/tables/model.ts";
import type { TestBackend, TestPerson } from "../../testing.ts";
import { startWithTable, type TableClient } from "../testing.ts";

let backend: TestBackend;
let client: TableClient;
let ann: TestPerson;
let table: TableInfo;
let title: TableField;
let records: Record<string, TableRecord>;

beforeEach(async () => {
  ({ backend, client, ann, table } = await startWithTable());
  title = (await client.fieldsOf(ann, table))[0]!;
  // Cells are sent by field name here but come back under field ids, hence the lookup by
  // `title.id` below.
  const made = await client.fill(ann, table, ...["a", "b", "c", "d", "e"].map((name) => ({ 名称: name })));
  records = Object.fromEntries(made.map((record) => [record.fields[title.id], record]));
});
afterEach(() => backend.close());

const idsOf = (names: string) => [...names].map((name) => records[name]!.id);
/**
 * Reads the order from the preview of the table's card, which holds five rows: all of them at
 * first, only the top ones once a test adds more.
 */
const order = () =>
  backend.resources.kindOf("kivdata")!.card!({ userId: ann.id }, table.id)
    .preview_table!.rows.map((row) => row[title.id])
    .join("");
const move = (names: string, to: Partial<MoveRecordsRequest> = {}) =>
  client.send(ann, "POST", RECORD.MOVE, { table_id: table.id, record_ids: idsOf(names), ...to });

it.each([
  ["bd", "before", "a", "bdace"],
  ["bd", "after", "c", "acbde"],
  // onto one of themselves: they come to stand together
  ["bd", "before", "d", "acbde"],
  ["bd", "after", "b", "abdce"],
  ["ca", "after", "e", "bdeca"],
  ["a", undefined, undefined, "bcdea"],
] as const)("moves %s %s %s", async (names, position, anchor, expected) => {
  // Without an anchor nothing is sent beside the ids, and the records go behind the last one that
  // stays: a ends up after e.
  const to = anchor && { position, anchor_record_id: records[anchor]!.id };
  expect((await move(names, to)).data).toMatchObject({ success_count: names.length, previous_version: 1 });
  expect(order()).toBe(expected);
  // One undo takes back the whole move, however many records it had.
  await client.send(ann, "POST", UNDO_REDO.UNDO(table.id));
  expect(order()).toBe("abcde");
});

describe("sub-records", () => {
  const below = (parent: string, name: string) =>
    client.send(ann, "POST", RECORD.CREATE_SUB_RECORD, {
      table_id: table.id,
      parent_record_id: records[parent]!.id,
      fields: { [title.id]: name },
    });
  const parentOf = async (name: string, field: string) => {
    const { data } = await client.send(ann, "GET", RECORD.DETAIL(records[name]!.id));
    return (data!.fields[field] as LinkedRecord[] | undefined)?.[0]?.title;
  };

  it("get a field of their own, once, and hang four levels deep at most", async () => {
    const first = await below("a", "f");
    expect(first.data!.parent_field_id).toBeTruthy();
    records.f = first.data!.record;
    const second = await below("f", "g");
    expect(second.data!.parent_field_id).toBe(first.data!.parent_field_id);
    records.g = second.data!.record;
    records.h = (await below("g", "h")).data!.record;
    // a, f, g and h are the four levels; i would be a fifth.
    expect(await below("h", "i")).toMatchObject({ status: 409, code: "PARENT_DEPTH" });
    expect((await client.fieldsOf(ann, table)).map(({ name }) => name)).toEqual(["名称", "父记录"]);
  });

  it("stand below each other as they were made", async () => {
    for (const name of ["f", "g", "h"]) records[name] = (await below("b", name)).data!.record;
    // the card shows the first five
    expect(order()).toBe("abfgh");
  });

  it("move with those below them, and never below themselves", async () => {
    const { parent_field_id: field, record } = (await below("a", "f")).data!;
    records.f = record;
    records.g = (await below("f", "g")).data!.record;
    // Null takes the parent away, whereas leaving the key out would not touch the parent at all.
    const to = (name: string | null) => ({
      parent_record_id: name && records[name]!.id,
      parent_field_id: field,
    });

    // g hangs below f and f below a, so this would close a ring. The refusal is thrown inside the
    // transaction, hence a keeps no parent.
    expect(await move("a", to("g"))).toMatchObject({ status: 409, code: "PARENT_CYCLE" });
    expect(await parentOf("a", field)).toBeUndefined();
    // f brings g along, which stays below it
    await move("fg", to("b"));
    // Only f gets b as its parent: g is skipped because its own parent moves too.
    expect([await parentOf("f", field), await parentOf("g", field)]).toEqual(["b", "f"]);
    await move("f", to(null));
    expect(await parentOf("f", field)).toBeUndefined();

    // also who writes the cell itself can't make a ring, once a view shows the records as a tree
    const { data: views } = await client.send(ann, "GET", VIEW.LIST(table.id));
    await client.send(ann, "PATCH", VIEW.UPDATE(views!.views[0]!.id), {
      config: { subRecordParentFieldId: field },
    });
    const updates = [{ record_id: records.f.id, fields: { [field]: records.g.id } }];
    // Unlike a move, a bulk update reports the refusal per record in `errors`.
    const { data } = await client.send(ann, "POST", RECORD.BULK_UPDATE, { updates });
    expect(data!.errors).toMatchObject([{ record_id: records.f.id, code: "PARENT_CYCLE" }]);
  });
});
