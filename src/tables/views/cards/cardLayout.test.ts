/*
 * Checks which fields become a card's title candidates and which its facts, for different kinds of
 * view, by reducing each layout to short strings of field ids.
 */
import { expect, test } from "vitest";
import type { TableField, TableView } from "#protocol/tables/model.ts";
import { cardLayout } from "./cardLayout.ts";

/**
 * The order matters: the first field becomes the primary one, and `about` is the first of type
 * text. Each id is also the name, so `title` can be found by what it is called.
 */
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
  const { titles, facts, showsId } = cardLayout(view as unknown as TableView, FIELDS);
  return [...[titles, facts].map((fields) => fields.map(({ id }) => id).join(" ")), showsId];
};

// Without a chosen title, `title` is both a candidate and a fact, since only the usual two are
// kept out of the facts.
test.each([
  ["gallery", {}, ["code about title", "title state", true]],
  ["gallery", { title_field: "state" }, ["state", "code about title", false]],
  ["kanban", { group_by_field: "state" }, ["code about title", "title", false]],
  // a day has room for the title alone, which should say something
  ["calendar", { title_field: "state" }, ["state code about title", "code about title", false]],
])("a %s with %j has these titles and facts, and shows ids or not", (type, config, expected) => {
  expect(layout(type, config)).toEqual(expected);
});
