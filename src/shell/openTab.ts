import i18n from "#src/services/i18n.ts";
import { lettersWritten } from "#src/ui/lastInput.ts";
import { toast } from "#src/ui/toast.tsx";
import { useAppPageStore, useMainNavStore } from "./navigation.ts";
import { type OpenTab, useSpaceContextTabsStore } from "./useSpaceContextTabsStore.ts";
import { workbench } from "./workbenchPort.ts";

/** Opens a tab where the person sees it; a silent one waits in its strip. */
export function openTab(scopeKey: string, tab: OpenTab): void {
  useSpaceContextTabsStore.getState().openResourceTab(scopeKey, tab);
  if (!tab.silent) workbench().revealTabScope(scopeKey);
}

/**
 * Watches a place for what opens after long work: answers whether the person still is where they were when it began,
 * and writes nothing. Nobody is taken away from what they have turned to meanwhile.
 */
export function watchPlace(scopeKey: string): () => boolean {
  const place = () =>
    [
      useMainNavStore.getState().currentTab,
      useAppPageStore.getState().activePage,
      useSpaceContextTabsStore.getState().getNavigationRevision(scopeKey),
      lettersWritten(),
    ].join();
  const before = place();
  return () => place() === before;
}

/** Opens what long work has made: whoever has gone on finds it behind their tab, and reads that it is there. */
export function openMade(scopeKey: string, tab: OpenTab, isStillHere: () => boolean): void {
  const silent = !isStillHere();
  openTab(scopeKey, { ...tab, silent });
  if (silent)
    toast.info(tab.title ?? "", {
      action: { label: i18n.t("context:library.open"), onClick: () => openTab(scopeKey, tab) },
    });
}
