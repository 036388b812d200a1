/*
 * Pins down which fields a view shows, in which order and how wide. The first tests call the
 * layout functions on plain objects, where single letters serve as field ids and a string such as
 * "dbac" stands for a whole order. The last two go through a session and a test server, and wait
 * until the surface is ready before they change anything.
 */
import { expect, test, vi } from "vitest";
import type { TableField, TableView } from "#protocol/tables/model.ts";
import { addField } from "./addField.ts";
import {
  resolveColumnWidth,
  fieldsOnCards,
  buildFieldLayoutPatch,
  mergeVisibleFieldOrder,
  resolveDisplayedFields,
} from "./fieldLayout.ts";
import { openTestTable } from "./testing.ts";
import { changeColumn, viewOf } from "./views.ts";

const FIELDS = ["a", "b", "c", "d"].map((id, sort_order) => ({ id, sort_order, width: null }) as TableField);
const layout = (view: Partial<TableView>) => ({
  visible_fields: [],
  field_order: [],
  column_meta: {},
  config: {},
  ...view,
});

// Each row is a view, the ids expected from it in order, and the id of a title field where there
// is one. In the last row every column is switched off, and yet all four fields are expected.
test.each<[view: Partial<TableView>, shown: string, title?: string]>([
  [{}, "abcd"],
  [{ visible_fields: ["c", "a", "gone"] }, "ac"],
  // a field that came later stands at the end
  [{ field_order: ["d", "b", "a"] }, "dbac"],
  [{ field_order: ["d"], visible_fields: ["a"] }, "a"],
  [{ column_meta: { a: { hidden: true }, b: { order: 3 }, d: { order: 1 } } }, "dbc"],
  // the title shows also where it was hidden before it became that
  [{ visible_fields: ["a", "p"] }, "ap", "p"],
  [{ visible_fields: ["a"] }, "ap", "p"],
  [{ column_meta: { p: { hidden: true } } }, "abcdp", "p"],
  [{ column_meta: Object.fromEntries(FIELDS.map(({ id }) => [id, { visible: false }])) }, "abcd"],
])("a view with %j shows %s", (view, ids, title) => {
  // Sort order 9 places the title behind a to d, so a "p" at the end of the result comes from the
  // title's own rule and not from an early place.
  const primary = title ? [{ id: title, sort_order: 9, is_primary: true } as TableField] : [];
  expect(resolveDisplayedFields([...FIELDS, ...primary], layout(view)).map(({ id }) => id)).toEqual(
    Array.from(ids),
  );
});

test("all fields that are switched on show, and later ones too, whatever was said of single columns", () => {
  const view = layout({ visible_fields: ["a"], column_meta: { b: { hidden: true, width: 90 } } });
  const show = (ids: string) => buildFieldLayoutPatch(view, FIELDS, new Set(ids));
  // The patch takes `hidden` from b but leaves its width, and the full set becomes an empty list.
  expect(show("abcd")).toEqual({ visible_fields: [], column_meta: { b: { width: 90 } } });
  // who only gives a column another width keeps it
  expect(buildFieldLayoutPatch(layout({ column_meta: { b: { width: 90 } } }), FIELDS, new Set("a"))).toEqual({
    visible_fields: ["a"],
  });
  // Lays the patch over the view as a save would: b shows only because its `hidden` went along
  // with the new list.
  expect(resolveDisplayedFields(FIELDS, { ...view, ...show("ab") }).map(({ id }) => id)).toEqual(["a", "b"]);
});

test("cards show what their view lists for them, by id or name, else what it shows", () => {
  const onCards = (visible_fields?: string[]) => {
    const view = { ...layout({ visible_fields: ["a"] }), config: { visible_fields } } as unknown as TableView;
    return fieldsOnCards([...FIELDS, { id: "e", name: "Due" } as TableField], view).map(({ id }) => id);
  };
  // "Due" and "e" are the same field, which appears once, at its first mention. "gone" names
  // nothing, and a list that comes to nothing counts as none.
  expect([onCards(["Due", "b", "gone", "e"]), onCards(["gone"]), onCards()]).toEqual([
    ["e", "b"],
    ["a"],
    ["a"],
  ]);
});

test("a width is what somebody has set, and no nonsense", () => {
  const widthOf = (width: number, column_widths = {}) =>
    resolveColumnWidth(layout({ column_meta: { a: { width } }, config: { column_widths } }), FIELDS[0]!);
  // The two 150s differ in origin: 149.6 is rounded, while 0 is no width and leaves the default.
  // With -5 the search goes on to the view's 80.4, which gives 80.
  expect([widthOf(149.6), widthOf(0), widthOf(-5, { a: 80.4 })]).toEqual([150, 150, 80]);
});

test("moving columns leaves the hidden ones where they are", () => {
  // The places of a, b and c are filled in turn with c, a and b, and the second place stays with
  // the hidden field.
  const order = mergeVisibleFieldOrder(["a", "hidden", "b", "c"], ["a", "b", "c"], ["c", "a", "b"]);
  expect(order).toEqual(["c", "hidden", "a", "b"]);
});

test("a new field shows where it was made, also in a view that shows only some fields", async () => {
  // f1 is left out of `visible_fields`, so it stays hidden, though it stands between the two
  // others in `field_order`.
  const view = {
    visible_fields: ["f2", "f0"],
    field_order: ["f2", "f1", "f0"],
    column_meta: { f1: { width: 9 } },
  };
  const { session } = openTestTable({ records: 10, fields: [{}, {}, {}], view });
  const surface = session.surface("pane");
  await vi.waitFor(() => expect(surface.store.getState().status).toBe("ready"));
  const settings = {
    name: "New",
    field_type: "text",
    reference_field_id: "f2",
    insert_position: "after",
  } as const;
  const { id } = await addField(surface, settings);
  const shown = () =>
    resolveDisplayedFields(session.store.getState().fields, viewOf(surface)!).map((field) => field.id);
  expect(shown()).toEqual(["f2", id, "f0"]);
  expect(viewOf(surface)!.column_meta).toEqual({ f1: { width: 9 } });
});

test("two people who change different columns at the same time both keep theirs", async () => {
  const { session, server } = openTestTable({ records: 10, fields: [{}, {}] });
  const surface = session.surface("pane");
  await vi.waitFor(() => expect(surface.store.getState().status).toBe("ready"));
  // Goes straight to the server, as another person's change would, and not through this surface.
  await server.updateColumns(viewOf(surface)!.id, { f0: { width: 90 } });
  await changeColumn(surface, "f1", { statistic: "Sum" });
  // Had the second change sent all columns as the surface knew them before the first, the width of
  // f0 would be lost.
  expect(viewOf(surface)!.column_meta).toEqual({ f0: { width: 90 }, f1: { statistic: "Sum" } });
});
