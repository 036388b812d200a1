/*
 * Checks how `useTyped` merges typed values with stored ones, also through callbacks from an
 * earlier render. Each test has its own form name, since typed values are kept in the window under
 * it.
 */
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { useTyped } from "./useTyped.ts";

test("what was saved elsewhere meanwhile shows beside what was typed", () => {
  const { result, rerender } = renderHook((rules: string) => useTyped("shared", { rules }), {
    initialProps: "Old",
  });
  act(() => result.current.change({ rules: "Mine" }));
  expect(result.current.newer).toEqual({});
  // "Theirs" is neither the typed "Mine" nor the "Old" noted at the first change, so it counts as
  // newer.
  rerender("Theirs");
  expect(result.current).toMatchObject({ values: { rules: "Mine" }, newer: { rules: "Theirs" } });
  act(() => result.current.forget());
  expect(result.current).toMatchObject({ values: { rules: "Theirs" }, newer: {} });
});

test("what was typed while the form was saved stays, and what was saved is forgotten", () => {
  const { result } = renderHook(() => useTyped("rules", { name: "Old", rules: "" }));
  act(() => result.current.change({ name: "New", rules: "Be" }));
  // This `forget` remembers the render with "Be": `name` is unchanged since and goes, while "Be
  // brief" differs and stays.
  const { forget } = result.current;
  act(() => result.current.change({ rules: "Be brief" }));
  act(forget);
  expect(result.current.values).toEqual({ name: "Old", rules: "Be brief" });
});

test("what an upload brings later leaves what was typed meanwhile", () => {
  const { result } = renderHook(() => useTyped("uploading", { name: "", logo: "" }));
  const { change } = result.current;
  act(() => result.current.change({ name: "Harbour" }));
  act(() => change({ logo: "logo.png" }));
  expect(result.current.values).toEqual({ name: "Harbour", logo: "logo.png" });
});
