/*
 * Checks `placeNow` for “b”, last seen at place 1, in lists of one-letter ids; once “b” is gone,
 * place 1 remains.
 */
import { expect, test } from "vitest";
import { placeNow } from "./current.ts";

test.each([
  ["nothing has changed", "abcd", 1],
  ["something new stands above it", "xabcd", 2],
  ["it has come to the top", "bacd", 0],
  ["it has gone: the next one", "acd", 1],
])("the keyboard stays at “b” when %s", (_what, list, place) => {
  const entryAt = (at: number) => (list[at] ? { id: list[at] } : undefined);
  expect(placeNow({ at: 1, id: "b" }, entryAt)).toBe(place);
});
