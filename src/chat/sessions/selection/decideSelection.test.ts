/*
 * Checks `decideSelection` case by case: each row changes a few fields of a resting state and
 * names the decision expected from it.
 */
import { expect, test } from "vitest";
import { decideSelection, type SelectionState } from "./decideSelection.ts";

/**
 * Nothing on screen, nothing remembered, and a list that has loaded with "a" and "b". A row states
 * only what differs from this.
 */
const NOTHING: SelectionState = {
  currentSessionId: null,
  rememberedSessionId: null,
  isDraft: false,
  listedIds: ["a", "b"],
  isEntering: false,
};

// Each row holds the end of the test's name, the changed fields and the decision as words. In the
// last row "a" is remembered and listed, so without `isEntering` it would be restored.
test.each<[string, Partial<SelectionState>, string]>([
  ["comes back to its last session", { rememberedSessionId: "a", currentSessionId: "other" }, "restore a"],
  [
    "trusts its memory before the list is there",
    { rememberedSessionId: "x", listedIds: undefined },
    "restore x",
  ],
  ["begins anew when the last session is gone", { rememberedSessionId: "x" }, "draft"],
  ["keeps what is on screen already", { rememberedSessionId: "a", currentSessionId: "a" }, "noop"],
  ["leaves a new task alone", { isDraft: true }, "noop"],
  [
    "shows its new task in place of another space's session",
    { isDraft: true, currentSessionId: "o" },
    "draft",
  ],
  ["shows a new task where nothing was open", { currentSessionId: "other" }, "draft"],
  ["waits for somebody on the way to a session", { rememberedSessionId: "a", isEntering: true }, "noop"],
])("a space %s", (_what, state, expected) => {
  const selection = decideSelection({ ...NOTHING, ...state });
  // Joins the decision's values in the order they were written: type "restore" with session "a"
  // reads "restore a", and a decision without a session is its type alone.
  expect(Object.values(selection).join(" ")).toBe(expected);
});
