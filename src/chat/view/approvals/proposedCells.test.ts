/*
 * Checks when `columnsOf` gives columns for new records, and when it gives none.
 */
import { expect, test } from "vitest";
import { columnsOf } from "./proposedCells.ts";

const meals = [
  { Gericht: "Linsensuppe", Essen: "Montag" },
  { Gericht: "Auflauf mit Nudeln", Essen: "Dienstag" },
];
const rows = (...records: Record<string, unknown>[]) => records.map((values) => ({ values }));

// "Linsensuppe" needs 11 × 7 + 20 = 97 pixels and "Dienstag" 8 × 7 + 20 = 76. Together that is
// 173, which fits 200 but not 150.
test.each<[what: string, records: ReturnType<typeof rows>, room: number, columns: string[] | undefined]>([
  ["short words have room", rows(...meals), 200, ["Gericht", "Essen"]],
  ["words would be broken", rows(...meals), 150, undefined],
  ["Chinese lines end anywhere", rows({ 菜: "红烧牛肉面配时令蔬菜" }, { 菜: "汤" }), 60, ["菜"]],
  ["a cell is long", rows({ a: "word ".repeat(9) }, { a: "" }), 900, undefined],
  ["one record", rows(meals[0]!), 900, undefined],
])("new records stand as rows where there is room for them: %s", (_, records, room, columns) => {
  expect(columnsOf(records, room)?.map(({ name }) => name)).toEqual(columns);
});
