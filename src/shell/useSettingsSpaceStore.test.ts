/*
 * Opens two settings pages in a row: the second setRoute runs while the tab is already "me", and
 * must not replace the remembered "drive" as the place to return to.
 */
import { expect, test } from "vitest";
import { useMainNavStore } from "./navigation.ts";
import { useSettingsSpaceStore } from "./useSettingsSpaceStore.ts";

test("the settings lead back to where somebody came from, whichever of their pages they have seen", () => {
  const { setRoute, leaveSettings } = useSettingsSpaceStore.getState();
  useMainNavStore.getState().setCurrentTab("drive");
  setRoute({ category: "device", section: "storage" });
  setRoute({ category: "profile", section: "appearance" });
  leaveSettings();
  expect(useMainNavStore.getState().currentTab).toBe("drive");
});
