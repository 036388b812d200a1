/*
 * Checks the arithmetic that turns a page's elements into rows of the list, and a drag into a new
 * place. Elements are numbered from the lowest, while the drop indicator counts from the top of
 * the list, so the two kinds of expectation run in opposite directions.
 */
import { expect, it } from "vitest";
import type { SlideElement } from "#protocol/slides/model.ts";
import { buildLayerRows, layerDropIndicator, type LayerMove, layerMoveTarget } from "./layerRows.ts";

/** "A Bg C" is three elements, of which B belongs to the group g. */
const elements = (text: string) =>
  text.split(" ").map(([id, groupId]) => ({ id, type: "text", groupId }) as unknown as SlideElement);

it("gathers a group at its lowest member, and takes a lonely one for itself", () => {
  const rows = buildLayerRows(elements("A Bg C Dg Eh"));
  expect(rows.map(({ key }) => key)).toEqual(["el:A", "group:g:1:3", "el:C", "el:E"]);
  expect(rows[1]).toMatchObject({ ids: ["B", "D"], memberIndices: [1, 3] });
});

it("shows where a dragged row gets in", () => {
  const rows = buildLayerRows(elements("A B C"));
  // the list has C above B above A
  expect(layerDropIndicator(rows, "el:A", 2)).toEqual({ targetVisualIndex: 0, insertionVisualIndex: 0 });
  // Taking C out and putting it lowest turns the list into B, A, C. As C goes down from 0 to 2,
  // the line belongs below its new place, at 3.
  expect(layerDropIndicator(rows, "el:C", 0)).toEqual({ targetVisualIndex: 2, insertionVisualIndex: 3 });
  expect(layerDropIndicator(rows, "el:B", 1)).toBeUndefined();
});

const at = (start: number, end = start) => ({ start, end });
// The expected places count with the dragged elements taken out: moving 0 above 3 gives 3 - 1 + 1
// = 3, because one element beneath the target has left.
it.each<[string, Partial<LayerMove> & Pick<LayerMove, "drag" | "target">, number | undefined]>([
  ["above another", { drag: at(0), target: at(3) }, 3],
  ["below another", { drag: at(0), target: at(3), placement: "after" }, 2],
  ["down", { drag: at(4), target: at(1), placement: "after" }, 1],
  ["onto itself", { drag: at(2), target: at(2) }, undefined],
  ["to where it is", { drag: at(2), target: at(1) }, undefined],
  [
    "a group over what lies among its members",
    { drag: at(0, 3), target: at(2), dragMemberIndices: [0, 3] },
    2,
  ],
  [
    "a scattered group to where it begins",
    { drag: at(0, 2), target: at(1), placement: "after", dragMemberIndices: [0, 2] },
    0,
  ],
  ["a group onto a member", { drag: at(0, 2), target: at(2), dragMemberIndices: [0, 2] }, undefined],
  ["beyond the page", { drag: at(0), target: at(5) }, undefined],
])("moves %s", (_, move, start) => {
  expect(layerMoveTarget({ placement: "before", totalCount: 5, ...move })).toBe(start);
});
