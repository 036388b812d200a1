/*
 * Runs the conditions that `whereRules` builds against a real SQLite table in memory, so that the
 * SQL itself is tested and not just its wording. Three records are stored through `toColumn`, with
 * one column for each kind of field, and every case names the numbers of the records it should
 * find. The third record is empty throughout and shows what each operator does with an empty cell.
 */
import { DatabaseSync, type SQLInputValue } from "node:sqlite";
import { beforeAll, expect, it } from "vitest";
import { toColumn } from "../columns.ts";
import { type StoredField, toField } from "../fields.ts";
import { whereRules } from "./where.ts";

/**
 * In Shanghai it is already 04:00 on 1 March at this moment, while in UTC it is still 28 February.
 * The cases with "today" therefore find different records in the two zones.
 */
const NOW = Date.parse("2027-02-28T20:00:00Z");
/**
 * The type also serves as id and name, so a case can name its field by type. `options` comes last
 * and replaces what `toField` made of the settings.
 */
const field = (type: string, slot: number, options = {}): StoredField => ({
  ...toField(
    {
      no: slot,
      id: type,
      table_id: "t",
      name: type,
      type,
      slot,
      link: null,
      place: slot,
      is_primary: 0,
      settings: "{}",
      deleted_at: null,
    },
    slot,
  ),
  options,
});
/**
 * The order has to be that of the values in each row below, which are matched to their fields by
 * index.
 */
const FIELDS = [
  field("text", 1),
  field("number", 2),
  field("select", 3),
  field("multi_select", 4),
  field("checkbox", 5),
  field("date", 6, { formatting: { timeZone: "Asia/Shanghai" } }),
  field("user", 7),
];

let db: DatabaseSync;
beforeAll(() => {
  db = new DatabaseSync(":memory:");
  // The conditions call `folded()` for letters beyond English, and SQLite refuses to prepare a
  // statement with a function it doesn't know.
  db.function("folded", (text) => (text === null ? null : String(text).toLowerCase()));
  // SQLite numbers the rows 1, 2 and 3 by itself. The other columns have no type, so values stay
  // as `toColumn` gives them.
  db.exec(`CREATE TABLE rows (n INTEGER PRIMARY KEY, ${FIELDS.map(({ slot }) => `c${slot}`).join(", ")})`);
  // The first date is a bare day, the second an instant: 17:00 in UTC is 01:00 on 1 March in
  // Shanghai, so there both fall on the same day.
  const rows = [
    ["Ärger 100%", 0, "a", ["a", "b"], true, "2027-03-01", "u1"],
    ["it's_so", 5, "b", ["b"], false, "2027-02-28T17:00:00.000Z", "u2"],
    [null, null, null, null, null, null, null],
  ] as const;
  for (const row of rows) {
    const values = row.map((value, index) => toColumn(FIELDS[index]!, value));
    db.prepare(`INSERT INTO rows (${FIELDS.map(({ slot }) => `c${slot}`)}) VALUES (?, ?, ?, ?, ?, ?, ?)`).run(
      ...values,
    );
  }
});

const today = { mode: "today", timeZone: "" };
// Each case gives field, operator, value and the records found. The 60,000 percent signs are too
// long for a LIKE pattern. The 4,000 people are more than `itemsOf` may let through, but u1 and u2
// stand near the front and are still found.
it.each<[string, string, unknown, number[]]>([
  ["text", "contains", "ÄRGER", [1]],
  ["text", "contains", "100%", [1]],
  ["text", "contains", "_", [2]],
  ["text", "contains", "", [1, 2, 3]],
  ["text", "contains", "%".repeat(60_000), []],
  ["text", "not_contains", "'", [1, 3]],
  ["text", "equals", "", [3]],
  ["text", "not_equals", "it's_so", [1, 3]],
  ["text", "is_empty", null, [3]],
  ["number", "less_than", 5, [1]],
  ["number", "equals", "0", [1]],
  ["number", "equals", "many", []],
  ["number", "not_equals", 0, [2, 3]],
  ["number", "greater_than", "", []],
  ["number", "contains", "0", [1]],
  ["number", "is_any_of", [0, "5", 7], [1, 2]],
  ["number", "is_none_of", [5], [1, 3]],
  ["date", "is_none_of", ["2027-03-01"], [3]],
  ["date", "less_than", "2027-02-28T17:30:00Z", [2]],
  ["date", "greater_than_or_equals", "2027/3/1", [1, 2]],
  ["select", "is_any_of", ["a", "c"], [1]],
  ["select", "is_none_of", ["a"], [2, 3]],
  ["select", "is_any_of", [], []],
  ["select", "has_none_of", ["a"], [2, 3]],
  ["multi_select", "has_all_of", ["a", "b"], [1]],
  ["multi_select", "has_all_of", [], [1, 2, 3]],
  ["multi_select", "is_exactly", ["b"], [2]],
  ["multi_select", "is_not_exactly", ["b"], [1, 3]],
  ["multi_select", "is_not_exactly", [], [1, 2]],
  ["multi_select", "contains", "A,b", [1]],
  ["multi_select", "has_none_of", ["a"], [2, 3]],
  ["checkbox", "is", true, [1]],
  ["checkbox", "is", null, [2, 3]],
  ["date", "equals", today, [1, 2]],
  ["date", "is_within", { ...today, timeZone: "UTC" }, [2]],
  ["date", "greater_than", { ...today, timeZone: "UTC" }, [1]],
  ["date", "less_than_or_equals", { mode: "exactDate", exactDate: "2027-02-28" }, []],
  ["date", "not_equals", { mode: "exactDate", exactDate: "" }, [1, 2, 3]],
  ["user", "equals", "u1", [1]],
  ["user", "is_none_of", ["u1"], [2, 3]],
  ["user", "is_any_of", [..."u2".repeat(2_000)].map((_, index) => `u${index}`), [1, 2]],
])("%s %s %j", (field_id, operator, value, found) => {
  // The fixed time keeps the cases with "today" independent of the clock.
  const { text, values } = whereRules(FIELDS, [{ id: "1", field_id, operator, value }], "and", NOW);
  const rows = db.prepare(`SELECT n FROM rows WHERE ${text}`).all(...(values as SQLInputValue[]));
  expect(rows.map(({ n }) => n)).toEqual(found);
});

it("leaves out rules that are off or ask about nothing, also where one of several would do", () => {
  const off = { id: "1", field_id: "text", operator: "is_empty", value: null, enabled: false };
  const gone = { id: "2", field_id: "gone", operator: "is_empty", value: null };
  // Both rules drop out, and joining nothing gives TRUE even with "or", so all records pass.
  expect(whereRules(FIELDS, [off, gone], "or")).toEqual({ text: "TRUE", values: [] });
});
