/*
 * Checks what valueInColumn makes of a cell when its card changes column: single values are
 * replaced, lists lose the old column's entries and gain the new one's without doubles.
 */
import { expect, test } from "vitest";
import type { CellValue } from "#protocol/tables/model.ts";
import { valueInColumn } from "./moveCard.ts";

test.each<[CellValue | null, CellValue | null, CellValue | null, CellValue | null]>([
  ["Open", "Open", "Done", "Done"],
  [true, true, false, false],
  // somebody has added "c" since the board was read
  [["a", "b", "c"], ["a", "b"], ["d"], ["c", "d"]],
  [["a"], ["a"], null, null],
  [["c"], null, ["c", "d"], ["c", "d"]],
])("%j goes from the column of %j to that of %j: %j", (current, from, to, expected) => {
  expect(valueInColumn(current, from, to)).toEqual(expected);
});
