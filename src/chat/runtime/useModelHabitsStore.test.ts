/*
 * Checks that the record of modes kept for all windows and this window's own copy stay apart: a
 * storage event changes the first, while `modeHabit` goes on answering from the second.
 */
import { expect, test } from "vitest";
import { PERSIST_KEYS } from "#src/services/persist.ts";
import { keepHabit, keepModeHabit, modeHabit } from "./useModelHabitsStore.ts";

const kept = () => JSON.parse(localStorage.getItem(PERSIST_KEYS.modelHabits)!);

test("a mode chosen in another window is kept for later, and changes no new task in this one", () => {
  keepModeHabit("a", "plan");
  const record = kept();
  record.state.modeByAgent = { a: "ask", b: "ask" };
  const newValue = JSON.stringify(record);
  localStorage.setItem(PERSIST_KEYS.modelHabits, newValue);
  window.dispatchEvent(new StorageEvent("storage", { key: PERSIST_KEYS.modelHabits, newValue }));
  expect(["a", "b"].map(modeHabit)).toEqual(["plan", "agent"]);
  // A write persists the whole state, so this unrelated one would put the old modes back if the
  // event had not been taken in.
  keepHabit("a", "m", {});
  expect(kept().state.modeByAgent).toEqual({ a: "ask", b: "ask" });
});
