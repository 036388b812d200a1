import type { TabContext } from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import { splitOf, tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";

/** Tabs that show where to begin, or all things of one kind. */
export const HOME_TYPE = "apphome";
/** The id of the first of these tabs; the others bear that of their app. */
export const HOME = "home";
const HOME_KEY = contextRegistry.buildTabKey(HOME_TYPE, HOME);

/** What "+" opens beside a task. */
export const openHome = ({ tabScopeKey }: TabContext): void =>
  openTab(tabScopeKey, { type: HOME_TYPE, id: HOME });

export const openAppHome = ({ tabScopeKey }: TabContext, appId: string): void =>
  openTab(tabScopeKey, { type: HOME_TYPE, id: appId });

/** What somebody begins on a home tab takes its place, as a page does in a browser's new tab. */
export async function inPlaceOfHome({ tabScopeKey }: TabContext, begin: () => unknown): Promise<void> {
  const wasAtHome = tabScope(tabScopeKey).activeKey === HOME_KEY;
  await begin();
  const scope = tabScope(tabScopeKey);
  const { activeKey } = scope;
  if (!wasAtHome || activeKey === HOME_KEY) return;
  const { takePlace, closeTab } = useSpaceContextTabsStore.getState();
  // also beside others
  if (activeKey && splitOf(scope, HOME_KEY) && !splitOf(scope, activeKey))
    takePlace(tabScopeKey, activeKey, HOME_KEY);
  closeTab(tabScopeKey, HOME_KEY);
}
