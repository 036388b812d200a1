/*
 * Checks how a view decides which fields its form asks for, and what is left of that when fields
 * are chosen, removed and added back. Each test derives a changed view from VIEW and compares
 * plain lists of ids.
 */
import { expect, test } from "vitest";
import type { TableField, TableView } from "#protocol/tables/model.ts";
import { layoutOfForm, splitFormFields, withFieldsAdded } from "./formLayout.ts";

/**
 * Fields not named here become "text". The user field is what the first test expects to be left
 * off at first.
 */
const TYPES: Record<string, string> = { made: "created_time", owner: "user" };
const FIELDS = ["name", "mail", "note", "owner", "salary", "made"].map(
  (id, sort_order) =>
    ({
      id,
      sort_order,
      is_primary: id === "name",
      field_type: TYPES[id] ?? "text",
      visibility_roles: id === "salary" ? ["manager"] : [],
      options: {},
    }) as unknown as TableField,
);
const VIEW = { visible_fields: [], field_order: [], column_meta: {} } as unknown as TableView;

/**
 * Gives three lists, relying on the key order of the result: on the form, addable, unavailable.
 */
const idsOf = (view: TableView) =>
  Object.values(splitFormFields(view, FIELDS)).map((fields: TableField[]) => fields.map(({ id }) => id));

test("a form asks for everything that people can fill in but for colleagues' names, until somebody chooses", () => {
  expect(idsOf(VIEW)).toEqual([["name", "mail", "note"], ["owner"], ["salary", "made"]]);
});

test("the chosen fields stand in their order, whatever was said of single columns, and the title stays", () => {
  const view = { ...VIEW, column_meta: { note: { hidden: true, width: 90 }, mail: { order: 0 } } };
  expect(idsOf(view)[1]).toEqual(["note", "owner"]);
  const changed = { ...view, ...layoutOfForm(view, FIELDS, ["note", "name"]) };
  expect(idsOf(changed)).toEqual([
    ["note", "name"],
    ["mail", "owner"],
    ["salary", "made"],
  ]);
  // The hidden mark is gone, as it would contradict the choice, but the width stays.
  expect(changed.column_meta["note"]).toEqual({ width: 90 });
  expect(idsOf({ ...changed, visible_fields: ["mail"] })[0]).toEqual(["mail", "name"]);
});

test("a field that was taken off the form comes back to where it stood", () => {
  // Leaving "mail" out must not lose its place between the other two, which the next line relies
  // on.
  const without = { ...VIEW, ...layoutOfForm(VIEW, FIELDS, ["name", "note"]) };
  expect(withFieldsAdded(without, FIELDS, ["mail"])).toEqual(["name", "mail", "note"]);
});
