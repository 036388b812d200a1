import { expect, test } from "vitest";
import type { TableField, TableView } from "#protocol/tables/model.ts";
import { cardLayout } from "./cardLayout.ts";

const FIELDS = [
  ["code", "number"],
  ["about", "text"],
  ["title", "long_text"],
  ["state", "select"],
].map(([id, field_type], sort_order) => ({
  id,
  name: id,
  field_type,
  sort_order,
  options: {},
  is_primary: sort_order === 0,
})) as unknown as TableField[];

const layout = (view_type: string, config: object) => {
  const view = { view_type, config, visible_fields: [], field_order: [], column_meta: {} };
  const { titles, facts } = cardLayout(view as unknown as TableView, FIELDS);
  return [titles, facts].map((fields) => fields.map(({ id }) => id).join(" "));
};

test.each([
  ["gallery", {}, ["code about title", "title state"]],
  ["gallery", { title_field: "state" }, ["state", "code about title"]],
  ["kanban", { group_by_field: "state" }, ["code about title", "title"]],
  // a day has room for the title alone, which should say something
  ["calendar", { title_field: "state" }, ["state code about title", "code about title"]],
])("a %s with %j has these titles and facts", (type, config, expected) => {
  expect(layout(type, config)).toEqual(expected);
});
