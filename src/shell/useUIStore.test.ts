/*
 * Checks the one store that both tests share: first what it accepts from a stored record, then how
 * the sidebar toggle depends on the wide editor in sight.
 */
import { expect, test } from "vitest";
import { isSidebarHidden, useUIStore } from "./useUIStore.ts";

test("what another window stores shows here, within the limits of the window's parts", () => {
  const state = {
    uiFontSize: "large",
    sidebarTheme: "pink",
    theme: "sepia",
    chatSidePanelWidth: 300,
    sidebarWidth: 1_000,
    canvasSidePanelWidth: 612.6,
  };
  // Unknown names fall back to defaults, while widths move to the nearest limit or whole number:
  // 300 becomes 435, 1000 becomes 400 and 612.6 becomes 613.
  const newValue = JSON.stringify({ state, version: 0 });
  localStorage.setItem("norvane-prefs-ui", newValue);
  window.dispatchEvent(new StorageEvent("storage", { key: "norvane-prefs-ui", newValue }));
  expect(useUIStore.getState()).toMatchObject({
    theme: "system",
    uiFontSize: "large",
    sidebarTheme: "white",
    chatSidePanelWidth: 435,
    sidebarWidth: 400,
    canvasSidePanelWidth: 613,
  });
  expect(document.documentElement.dataset).toMatchObject({ textSize: "large" });
});

test("whoever brings the sidebar back beside a table finds it there next time, and it still folds for slides", () => {
  const { toggleSidebar } = useUIStore.getState();
  const isHidden = () => isSidebarHidden(useUIStore.getState());
  useUIStore.setState({ isSidebarFolded: true, wideEditor: "kivdata" });
  toggleSidebar();
  expect([isHidden(), useUIStore.getState().sidebarBeside]).toEqual([false, ["kivdata"]]);
  // Hiding it beside a wide editor only folds it and leaves `sidebarCollapsed` false, so it shows
  // again once the fold ends.
  toggleSidebar();
  expect([isHidden(), useUIStore.getState().sidebarBeside]).toEqual([true, []]);
  // the room was for the table alone
  useUIStore.setState({ isSidebarFolded: false, wideEditor: null });
  expect(isHidden()).toBe(false);
  // Without a wide editor, the toggle changes the lasting choice instead.
  toggleSidebar();
  expect(useUIStore.getState()).toMatchObject({ sidebarCollapsed: true, sidebarBeside: [] });
});
