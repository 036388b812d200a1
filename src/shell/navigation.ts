import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

type MainTab = "agent" | "me";
/** Pages that take the place of the conversation. */
type AppPage = "project";

/** The tab of the main navigation: the chat with agents, or the person's own and organisation area. */
export const useMainNavStore = create<{ currentTab: MainTab; setCurrentTab(tab: MainTab): void }>()(
  (set) => ({
    currentTab: "agent",
    setCurrentTab: (currentTab) => set({ currentTab }),
  }),
);

registerStoreReset("main-navigation", useMainNavStore);

interface AppPageState {
  activePage: AppPage | null;
  openAppPage(page: AppPage): void;
  closeAppPage(): void;
}

export const useAppPageStore = create<AppPageState>()((set) => ({
  activePage: null,
  openAppPage: (activePage) => set({ activePage }),
  closeAppPage: () => set({ activePage: null }),
}));

registerStoreReset("app-page", useAppPageStore);
