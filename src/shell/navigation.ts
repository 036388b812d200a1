import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

type MainTab = "agent" | "me";
type AppPage = "space" | "project";

/** The tab of the main navigation: the chat with agents, or the person's own and organisation area. */
export const useMainNavStore = create<{ currentTab: MainTab; setCurrentTab(tab: MainTab): void }>()(
  (set) => ({
    currentTab: "agent",
    setCurrentTab: (currentTab) => set({ currentTab }),
  }),
);

registerStoreReset("main-navigation", useMainNavStore);

export const useAppPageStore = create<{ activePage: AppPage }>()(() => ({ activePage: "space" }));

registerStoreReset("app-page", useAppPageStore);
