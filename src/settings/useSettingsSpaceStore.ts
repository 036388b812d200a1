import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

export type SettingsRoute =
  | { category: "profile" | "device"; section: string }
  | { category: "organization"; section: string; organizationId?: string };

interface SettingsSpaceState {
  /** The open page of the settings; nothing while they are closed. */
  route: SettingsRoute | null;
  setRoute(route: SettingsRoute): void;
  closeSettings(): void;
}

/** The settings, which lie over the workbench. */
export const useSettingsSpaceStore = create<SettingsSpaceState>()((set) => ({
  route: null,
  setRoute: (route) => set({ route }),
  closeSettings: () => set({ route: null }),
}));

registerStoreReset("settings", useSettingsSpaceStore);
