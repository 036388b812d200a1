import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

/**
 * What the window shows: "agent", the tasks; "me", the person's own and the organisation's settings; or one of the
 * domains that rooms have registered (`domains.ts`).
 */
export const useMainNavStore = create<{ currentTab: string; setCurrentTab(tab: string): void }>()((set) => ({
  currentTab: "agent",
  setCurrentTab: (currentTab) => set({ currentTab }),
}));

registerStoreReset("main-navigation", useMainNavStore);

/** The domain with the organisation's projects. */
export const PROJECTS = "projects";

/** What has taken the place of the conversation: a page that a room has registered (`taskPages.ts`). */
interface AppPageState {
  activePage: string | null;
  openAppPage(page: string): void;
  closeAppPage(): void;
}

export const useAppPageStore = create<AppPageState>()((set) => ({
  activePage: null,
  openAppPage: (activePage) => set({ activePage }),
  closeAppPage: () => set({ activePage: null }),
}));

registerStoreReset("app-page", useAppPageStore);
