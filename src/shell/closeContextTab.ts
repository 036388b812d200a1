import { createLogger } from "#src/services/log.ts";
import { type ContextTabItem, contextRegistry, type TabContext } from "./contextRegistry.ts";
import { tabScope, useSpaceContextTabsStore } from "./useSpaceContextTabsStore.ts";

const log = createLogger("CloseTab");

/**
 * The one way in which people and agents close a tab. Its type may ask the person first, unless they have been asked
 * already: false says that the tab stays.
 */
export async function closeContextTab(
  tabKey: string,
  context: TabContext,
  { isAsked = false, next = [] }: { isAsked?: boolean; next?: readonly ContextTabItem[] } = {},
): Promise<boolean> {
  const { tabScopeKey } = context;
  const tabs = useSpaceContextTabsStore.getState;
  const find = () => tabScope(tabScopeKey).items[tabKey];
  const asked = find();
  if (!asked) return true;
  if (!isAsked && !(await mayClose(() => contextRegistry.dispatchBeforeClose(asked, context, next))))
    return false;

  // it may have been renamed or closed while the person thought about it
  const tab = find();
  if (!tab) return true;
  const before = tabScope(tabScopeKey);
  const last = contextRegistry.currentItem(tab, context);
  const needsClose = await release(() => contextRegistry.dispatchClose(tab, context));
  if (needsClose) tabs().closeExplicitTab(tabScopeKey, tabKey);
  else tabs().recordExplicitTabClose(tabScopeKey, tabKey);
  if (!contextRegistry.getHandler(tab.type)?.isBlank?.(last))
    tabs().rememberClosedTab(tabScopeKey, last, before);
  await release(() => contextRegistry.dispatchAfterClose(tab, context));
  return true;
}

/** Asks before a tab closes. Who can't ask about unsaved work must not lose it. */
async function mayClose(ask: () => Promise<boolean>): Promise<boolean> {
  try {
    return await ask();
  } catch (error) {
    log.error("the tab stays, because its type failed to ask:", error);
    return false;
  }
}

/** Puts a tab's resources away. Whatever fails at that, the tab closes. */
async function release(close: () => Promise<{ needsClose: boolean } | void>): Promise<boolean> {
  try {
    return (await close())?.needsClose ?? true;
  } catch (error) {
    log.error("the tab's type failed to end it:", error);
    return true;
  }
}
