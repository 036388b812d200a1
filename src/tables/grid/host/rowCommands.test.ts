/*
 * Checks which group values placeInGroup gives a new record, depending on its cells, the field's
 * default and the field type.
 */
import { expect, test } from "vitest";
import type { TableField } from "#protocol/tables/model.ts";
import type { TableSurface } from "#src/tables/data/types.ts";
import { placeInGroup } from "./rowCommands.ts";

// Each row holds the field type, its default, the given cells and the expected group values. An
// empty text is left out, while an empty checkbox counts as false.
test.each([
  ["text", null, {}, {}],
  ["text", null, { f: "Open" }, { f: "Open" }],
  // of what the table fills in nothing else may be said
  ["text", { mode: "literal", value: "Done" }, {}, { f: "Done" }],
  ["checkbox", null, {}, { f: false }],
])("the group of a new record, by a field of %s with the default %j and the cells %j", (...given) => {
  const [field_type, default_value, cells, groupValues] = given;
  const field = { id: "f", field_type, default_value, options: {} } as TableField;
  // Holds just what placeInGroup reads: the fields and the grouping. The nodes can stay empty, as
  // it doesn't look at them.
  const surface = {
    session: { store: { getState: () => ({ fields: [field] }) } },
    rows: { groups: { fields: [{ field_id: "f", direction: "asc" }], nodes: [] } },
  } as unknown as TableSurface;
  expect(placeInGroup(surface, cells)).toEqual({ groupValues });
});
