import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";
import { useMainNavStore } from "./navigation.ts";

export type SettingsRoute =
  | { category: "profile" | "device"; section: string }
  | { category: "organization"; section: string; organizationId?: string; tab?: string };

interface SettingsSpaceState {
  /** The open page of the settings; nothing until one was chosen. */
  route: SettingsRoute | null;
  /** Shows this page, also from elsewhere in the window. */
  setRoute(route: SettingsRoute): void;
  closeSettings(): void;
}

/** The settings take the place of the workbench in the person's own tab of the main navigation. */
export const useSettingsSpaceStore = create<SettingsSpaceState>()((set) => ({
  route: null,
  setRoute(route) {
    set({ route });
    useMainNavStore.getState().setCurrentTab("me");
  },
  closeSettings() {
    set({ route: null });
    useMainNavStore.getState().setCurrentTab("agent");
  },
}));

registerStoreReset("settings-route", useSettingsSpaceStore);
