import { type OpenTab, useSpaceContextTabsStore } from "./useSpaceContextTabsStore.ts";
import { workbench } from "./workbenchPort.ts";

/** Opens a tab where the person sees it; a silent one waits in its strip. */
export function openTab(scopeKey: string, tab: OpenTab): void {
  useSpaceContextTabsStore.getState().openResourceTab(scopeKey, tab);
  if (!tab.silent) workbench().revealTabScope(scopeKey);
}
