/*
 * Checks the order of views that orderAfterDrop gives after a drag, with and without pinned views.
 */
import { expect, test } from "vitest";
import { orderAfterDrop } from "./useViewActions.ts";

// With d pinned, c dropped on d becomes the first of all, while d itself stays last in the table's
// order.
test.each([
  ["c", "a", "", "cabd"],
  ["a", "c", "", "bcad"],
  ["a", "gone", "", "abcd"],
  // shown as d a b c
  ["c", "a", "d", "cabd"],
  ["c", "d", "d", "cabd"],
  ["a", "c", "d", "bcad"],
  // shown as b d a c
  ["d", "b", "bd", "adbc"],
  ["b", "c", "bd", "acdb"],
])("%s dropped on %s, with “%s” pinned: %s", (id, ontoId, pins, order) => {
  const pinned = Array.from(pins);
  const shown = [...pinned, ...Array.from("abcd").filter((one) => !pinned.includes(one))];
  expect(orderAfterDrop(Array.from("abcd"), { id, ontoId, shown, pinned }).join("")).toBe(order);
});
