/*
 * Checks recentFirst on one list read from its end: c, d, the unknown gone, then c again, already
 * placed.
 */
import { expect, test } from "vitest";
import { recentFirst } from "./recentFirst.ts";

test("what was visited last comes first, each once, and what has gone is left out", () => {
  const items = ["a", "b", "c", "d"].map((id) => ({ id }));
  const ids = recentFirst(items, ["c", "gone", "d", "c"]).map(({ id }) => id);
  expect(ids).toEqual(["c", "d", "a", "b"]);
});
