import { expect, it } from "vitest";
import { newId } from "./ids.ts";

it("makes ids that differ and stand in the order of their making", () => {
  const ids = [1, 2 ** 32 - 1, 2 ** 32, Date.now(), Date.now() + 1].map((time) => newId(time));
  expect(ids.toSorted()).toEqual(ids);
  for (const id of ids)
    expect(id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-7[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  expect(new Set(Array.from({ length: 1000 }, () => newId(1))).size).toBe(1000);
});
