/*
 * Checks that a board's columns follow people's names for a user field, but the raw values for a
 * multi-select.
 */
import { expect, test } from "vitest";
import type { FieldType } from "./fieldTypes.ts";
import { inColumnOrder } from "./groupPath.ts";

/**
 * Lowercase "ada" leads only if case is ignored; plain string comparison would put it after "Zoe".
 */
const names: Record<string, string> = { c: "ada", a: "Zoe", b: "Ben", "b,a": "Ben, Zoe" };

test.each<[FieldType, string[]]>([
  ["user", ["c", "b", "b,a", "a"]],
  ["multi_select", ["a", "b", "b,a", "c"]],
])("the columns of a board by a field of type %s stand in the order %j", (field_type, order) => {
  expect(inColumnOrder(Object.keys(names), { field_type }, (value) => names[value]!)).toEqual(order);
});
