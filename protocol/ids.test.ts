import { expect, it } from "vitest";
import { newId } from "./ids.ts";

it("makes ids that rise in the order in which they are made, also when the clock doesn't", () => {
  const now = Date.parse("2030-01-01");
  const ids = Array.from({ length: 10_000 }, (_, number) => newId(number < 9_000 ? now : now - 60_000));
  expect(ids.toSorted()).toEqual(ids);
  expect(new Set(ids).size).toBe(ids.length);
  expect(ids[0]).toMatch(/^0[\da-f]{7}-[\da-f]{4}-7[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/);
});
