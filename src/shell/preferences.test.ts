/*
 * Checks how hiding or showing the tabs changes a task's view mode, and how the UI store takes
 * over preferences that arrive through a storage event.
 */
import { expect, test } from "vitest";
import { useSpaceViewPrefsStore } from "./useSpaceViewPrefsStore.ts";
import { useUIStore } from "./useUIStore.ts";

test.each([
  [undefined, true, "chat-focus"],
  ["split", true, "chat-focus"],
  ["app-focus", true, "chat-focus"],
  [undefined, false, "split"],
  ["chat-focus", false, "split"],
  ["app-focus", false, "app-focus"],
] as const)("a task that shows %s, its tabs hidden: %s", (before, collapsed, after) => {
  const { setTaskViewModeForScope, setCanvasCollapsedForScope, clearTaskViewModeForScope } =
    useSpaceViewPrefsStore.getState();
  // The cases share one store: without this, a case that starts from undefined would find the mode
  // of the one before.
  clearTaskViewModeForScope("task");
  if (before) setTaskViewModeForScope("task", before);
  setCanvasCollapsedForScope("task", collapsed);
  expect(useSpaceViewPrefsStore.getState().taskViewModeByScopeKey["task"]).toBe(after);
});

test("what another window stores shows here, within the limits of the window's parts", () => {
  const state = { theme: "sepia", chatSidePanelWidth: 300, sidebarWidth: 1_000, canvasSidePanelWidth: 612.6 };
  const newValue = JSON.stringify({ state, version: 0 });
  localStorage.setItem("norvane-prefs-ui", newValue);
  // Browsers send this event only to other windows, so the test sends it itself.
  window.dispatchEvent(new StorageEvent("storage", { key: "norvane-prefs-ui", newValue }));
  // The unknown theme falls back, 300 rises to 435, 1000 drops to 400, and 612.6 is rounded.
  expect(useUIStore.getState()).toMatchObject({
    theme: "system",
    chatSidePanelWidth: 435,
    sidebarWidth: 400,
    canvasSidePanelWidth: 613,
  });
});
