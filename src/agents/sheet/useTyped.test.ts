/*
 * Checks that forget drops just the values unchanged since its render.
 */
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { useTyped } from "./useTyped.ts";

test("what was typed while the form was saved stays, and what was saved is forgotten", () => {
  const { result } = renderHook(() => useTyped("rules", { name: "Old", rules: "" }));
  act(() => result.current[1]({ name: "New", rules: "Be" }));
  // Taken before the next change, so it compares with rules "Be", as a save begun now would.
  const [, , forget] = result.current;
  act(() => result.current[1]({ rules: "Be brief" }));
  act(forget);
  expect(result.current[0]).toEqual({ name: "Old", rules: "Be brief" });
});
