/*
 * Runs the hook through moves and a changed list of parts, against the real preferences store.
 */
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { useSpaceViewPrefsStore } from "#src/shell/useSpaceViewPrefsStore.ts";
import { useRailOrder } from "./useRailOrder.ts";

test("the rail keeps the person's order, also when a part comes or goes", () => {
  const { result, rerender } = renderHook((ids: string[]) => useRailOrder(ids), {
    initialProps: ["tasks", "messages", "drive"],
  });
  const move = (id: string, step: 1 | -1) => act(() => result.current.mover(id, step)?.());
  move("drive", -1);
  move("drive", -1);
  // "drive" is already first after two moves, so mover returns undefined and this call changes
  // nothing.
  move("drive", -1);
  expect(result.current.order).toEqual(["drive", "tasks", "messages"]);
  rerender(["tasks", "projects", "drive"]);
  expect(result.current.order).toEqual(["drive", "tasks", "projects"]);
  move("projects", -1);
  expect(result.current.order).toEqual(["drive", "projects", "tasks"]);
  // Later moves replace the person's saved order instead of adding another.
  expect(Object.values(useSpaceViewPrefsStore.getState().railOrders)).toHaveLength(1);
});
