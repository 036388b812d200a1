import { expect, test } from "vitest";
import { useUIStore } from "./useUIStore.ts";

test("what another window stores shows here, within the limits of the window's parts", () => {
  const state = {
    uiFontSize: "large",
    sidebarTheme: "pink",
    theme: "sepia",
    chatSidePanelWidth: 300,
    sidebarWidth: 1_000,
    canvasSidePanelWidth: 612.6,
  };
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
