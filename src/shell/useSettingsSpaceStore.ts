import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";
import { useMainNavStore } from "./navigation.ts";

export type SettingsRoute =
  | { category: "profile" | "device"; section: string }
  | { category: "organization"; section: string; organizationId?: string; tab?: string };

interface SettingsSpaceState {
  /** The open page of the settings; nothing until one was chosen. */
  route: SettingsRoute | null;
  /** What the window showed before. */
  cameFrom: string;
  /** Shows this page, also from elsewhere in the window. */
  setRoute(route: SettingsRoute): void;
  /** Shows the tasks instead. */
  closeSettings(): void;
  /** Leaves the settings, back to where the person came from. */
  leaveSettings(): void;
}

/** The settings take the place of the workbench in the person's own tab of the main navigation. */
export const useSettingsSpaceStore = create<SettingsSpaceState>()((set, get) => ({
  route: null,
  cameFrom: "agent",
  setRoute(route) {
    set({ route });
    useMainNavStore.getState().setCurrentTab("me");
  },
  closeSettings() {
    set({ route: null });
    useMainNavStore.getState().setCurrentTab("agent");
  },
  leaveSettings() {
    set({ route: null });
    useMainNavStore.getState().setCurrentTab(get().cameFrom);
  },
}));

useMainNavStore.subscribe(({ currentTab }, { currentTab: cameFrom }) => {
  if (currentTab === "me" && cameFrom !== "me") useSettingsSpaceStore.setState({ cameFrom });
});

registerStoreReset("settings-route", useSettingsSpaceStore);
