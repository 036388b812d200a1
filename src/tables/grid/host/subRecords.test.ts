/*
 * Checks below which record a dragged one would hang, whether dragged rows stay where they are,
 * and which view notes the linking field after a first sub-record. The first two are plain
 * functions fed with small trees; the last runs on a test table with the API call replaced by a
 * fixed answer.
 */
import { expect, test, vi } from "vitest";
import { apiService } from "#src/services/api.ts";
import { openTestTable } from "#src/tables/data/testing.ts";
import { changePersonalView } from "#src/tables/data/views.ts";
import { insertSubRecord, stayInPlace, subRecordMovePlan } from "./subRecords.ts";

/** The records of the tests: a > b > c > d, and e. */
const tree: Record<string, { parentId: string | null; depth: number }> = {
  a: { parentId: null, depth: 0 },
  b: { parentId: "a", depth: 1 },
  c: { parentId: "b", depth: 2 },
  d: { parentId: "c", depth: 3 },
  e: { parentId: null, depth: 0 },
};

// Inside d, e would come to depth 4, which is too deep. Inside e, b comes to depth 1 and d, two
// levels below b, to 3, which still fits.
test.each([
  ["into another", ["e"], "b", "inside", "b", false],
  ["between the children of another", ["e"], "c", "before", "b", false],
  ["out of its parent", ["b", "c"], "a", "before", null, false],
  ["too deep", ["e"], "d", "inside", "d", true],
  ["with all that hangs below it", ["b", "c", "d"], "e", "inside", "e", false],
] as const)("a dragged record goes %s", (_, moved, targetRowId, dropMode, newParentId, depthExceeded) => {
  const plan = subRecordMovePlan((id) => tree[id], moved, { targetRowId, dropMode });
  expect(plan).toEqual({ recordId: moved[0], newParentId, depthExceeded });
});

test("nothing hangs elsewhere when the parent stays, or when strangers are dragged together", () => {
  const plan = (moved: string[], targetRowId: string) =>
    subRecordMovePlan((id) => tree[id], moved, { targetRowId, dropMode: "after" });
  expect(plan(["e"], "a")).toBeNull();
  // Neither hangs below the other, so there are two roots and no single record to move.
  expect(plan(["c", "e"], "a")).toBeNull();
});

test.each([
  [[5], 5, true],
  [[5], 6, true],
  [[5], 4, false],
  [[5], 7, false],
  [[4, 5], 6, true],
  // gathered
  [[3, 5], 5, false],
  // a, with what hangs below it, stands before e already
  [[0], 4, true],
  [[4], 1, true],
  [[1], 4, true],
])("rows %j dropped before %i stay: %s", (rows, dropIndex, stays) => {
  // Rows 0 to 3 have the depths 0 to 3, the others 0. Row 4 dropped before 1 passes only deeper
  // rows and stays; row 5 dropped before 4 passes one of its own depth and moves.
  expect(stayInPlace(rows, dropIndex, (row) => [0, 1, 2, 3][row] ?? 0)).toBe(stays);
});

test.each([
  ["everybody's", {}, false, ["link", undefined]],
  ["one's own", {}, true, [undefined, "link"]],
  ["a locked", { is_locked: true }, false, [undefined, undefined]],
] as const)("the first record below another is made in %s view", async (_, view, isOwn, noted) => {
  const { session } = openTestTable({ records: 1, fields: [{}], view });
  const surface = session.surface("pane");
  // The rows arrive later than the surface, and r0 has to be there as the parent.
  await vi.waitFor(() => expect(surface.rows.count).toBe(1));
  changePersonalView(surface, isOwn ? {} : null);
  const call = vi.spyOn(apiService, "call").mockResolvedValue({ parent_field_id: "link" });
  expect(await insertSubRecord(surface, "r0")).toEqual(expect.any(String));
  expect(call).toHaveBeenCalledOnce();
  const { personal } = surface.store.getState();
  // The shared view comes first, the personal layout second. In the locked view neither notes the
  // field, yet the new record's id must still come back.
  expect([
    session.store.getState().views[0]!.config.subRecordParentFieldId,
    personal?.layout?.config?.subRecordParentFieldId,
  ]).toEqual(noted);
  // The service is shared by the cases, and each counts its calls from zero.
  call.mockRestore();
});
