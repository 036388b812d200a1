/*
 * Checks that position keys keep rising however records are inserted, stay short in bulk, differ
 * within one gap and fail loudly once a gap is used up. Keys made by one call serve as the bounds
 * of the next.
 */
import { expect, test } from "vitest";
import { newId } from "../ids.ts";
import { allocatePositionIdBetween, allocatePositionIds, isPosition } from "./positions.ts";

const ids = (count: number) => Array.from({ length: count }, () => newId());

/** The same numbers in each run. */
function createDice(seed: number) {
  return (below: number) => {
    // The unsigned shift keeps the seed from 0 up to 2 ** 32 - 1, so the quotient stays under 1
    // and a roll under `below`.
    seed = (Math.imul(seed, 1103515245) + 12345) >>> 0;
    return Math.floor((seed / 2 ** 32) * below);
  };
}

function expectRising(keys: readonly string[]) {
  expect(keys.every(isPosition)).toBe(true);
  // Equal neighbours count as a fault too, so -1 also proves that no key occurs twice.
  expect(keys.findIndex((key, index) => index > 0 && key <= keys[index - 1]!)).toBe(-1);
}

test("records that are put anywhere, one after another, stand where they were put", () => {
  const roll = createDice(7);
  const keys: string[] = [];
  for (const id of ids(3000)) {
    // mostly near the last place, as people work
    const at = roll(3) ? Math.min(keys.length, 20 + roll(3)) : roll(keys.length + 1);
    keys.splice(at, 0, allocatePositionIdBetween(keys[at - 1] ?? null, keys[at] ?? null, id));
  }
  expectRising(keys);
});

// 22 is 8 digits of head, one zero, 12 characters of the id and the closing V. Neighbours leave no
// free head between them, so those keys need further digits.
test.each([
  ["at the end of an empty table", false, false, 22],
  ["before the first record", false, true, 22],
  ["behind the last one", true, false, 22],
  ["between two neighbours", true, true, 30],
])("100,000 records go in %s, with short keys", (_where, hasLeft, hasRight, longest) => {
  const [left, right] = allocatePositionIds(null, null, ids(2));
  const keys = allocatePositionIds(hasLeft ? left! : null, hasRight ? right! : null, ids(100_000));
  expectRising([...(hasLeft ? [left!] : []), ...keys, ...(hasRight ? [right!] : [])]);
  expect(Math.max(...keys.map((key) => key.length))).toBeLessThanOrEqual(longest);
});

test("two people who use the same gap get different keys", () => {
  const [left, right] = allocatePositionIds(null, null, ids(2));
  const [mine, yours] = ids(2).map((id) => allocatePositionIdBetween(left!, right!, id));
  expect(mine).not.toBe(yours);
});

test("a gap that always takes the next one beside the last is used up late, and says so", () => {
  const [left, right] = allocatePositionIds(null, null, ids(2));
  let [key, count] = [right!, 0];
  expect(() => {
    // Each new key becomes the right bound, so the gap shrinks towards `left` until the length
    // limit throws.
    for (; count < 100_000; count++) key = allocatePositionIdBetween(left!, key, newId());
  }).toThrow("exceeds the allocation limit");
  expect(count).toBeGreaterThan(1000);
});
