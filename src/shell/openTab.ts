import { useAppPageStore, useMainNavStore } from "./navigation.ts";
import { type OpenTab, useSpaceContextTabsStore } from "./useSpaceContextTabsStore.ts";
import { workbench } from "./workbenchPort.ts";

/** Opens a tab where the person sees it; a silent one waits in its strip. */
export function openTab(scopeKey: string, tab: OpenTab): void {
  useSpaceContextTabsStore.getState().openResourceTab(scopeKey, tab);
  if (!tab.silent) workbench().revealTabScope(scopeKey);
}

/**
 * For what opens after long work: answers whether the person still is where they were when it began. Nobody is taken away
 * from what they have turned to meanwhile, and perhaps write in.
 */
export function watchPlace(scopeKey: string): () => boolean {
  const place = () =>
    [
      useMainNavStore.getState().currentTab,
      useAppPageStore.getState().activePage,
      useSpaceContextTabsStore.getState().getNavigationRevision(scopeKey),
    ].join();
  const before = place();
  return () => place() === before;
}
