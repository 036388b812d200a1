import { RESOURCE_TYPES } from "#protocol/api/resource.ts";
import { norvane } from "#src/bridge/host.ts";
import { mayCloseFiles } from "#src/files/closing.ts";
import { openLocalFileInSpace } from "#src/opening/localFiles.ts";
import { mentionTab } from "#src/opening/injectContext.ts";
import { failureText } from "#src/services/failureText.ts";
import { showBillingErrorToast } from "#src/shell/billingToast.ts";
import i18n from "#src/services/i18n.ts";
import { closeContextTab } from "#src/shell/closeContextTab.ts";
import { leaveField } from "#src/shell/leaveField.ts";
import {
  type ContextTabItem,
  contextRegistry,
  type QuickAction,
  type TabContext,
} from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import { shownKeyOf, tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { workbench } from "#src/shell/workbenchPort.ts";
import { resolveSpaceWorkingDir } from "#src/spaces/useSpaceStore.ts";
import { awaitOpened, hideRing, tabStopsIn } from "#src/ui/focus.ts";
import { wasPointerUsedLast } from "#src/ui/lastInput.ts";
import { toast } from "#src/ui/toast.tsx";
import { enterArea, isInSight } from "../layout/areas.ts";
import { panelIdOf } from "./panes.tsx";
import { stripEntries } from "./stripEntries.ts";
import { moveTabBlock } from "./stripOrder.ts";

/** Asks once about the unsaved files among them; other types ask one after the other. What the person keeps stays open. */
export async function closeTabs(tabKeys: readonly string[], context: TabContext): Promise<void> {
  leaveField();
  const { items } = tabScope(context.tabScopeKey);
  const isFile = (tabKey: string) => tabKeys.length > 1 && items[tabKey]?.type === "file";
  const files = tabKeys.filter(isFile).map((tabKey) => [items[tabKey]!.id, 1] as const);
  if (!(await mayCloseFiles(new Map(files)))) return;
  for (const [place, tabKey] of tabKeys.entries()) {
    const next = tabKeys.slice(place + 1).flatMap((key) => items[key] ?? []);
    await closeContextTab(tabKey, context, { isAsked: isFile(tabKey), next });
  }
}

/** The tab that was closed last comes back, and into sight. */
export function reopenTab(scopeKey: string): void {
  if (!useSpaceContextTabsStore.getState().reopenClosedTab(scopeKey)) return;
  workbench().revealTabScope(scopeKey);
  goOnInActivePane(scopeKey);
}

/** Shows the next tab; goes on from the last one to the first, and back. */
export function stepThroughTabs(scopeKey: string, step: 1 | -1, hasHome: boolean): void {
  const keys = keysInStrip(scopeKey, hasHome);
  const at = keys.indexOf(shownKeyOf(tabScope(scopeKey), hasHome));
  // from nowhere, back leads to the last one
  const next = at < 0 && step < 0 ? keys.at(-1) : keys.at((at + step) % keys.length);
  if (next !== undefined) turnTo(scopeKey, next);
}

function turnTo(scopeKey: string, tabKey: string | null): void {
  useSpaceContextTabsStore.getState().setActiveKey(scopeKey, tabKey);
  goOnInActivePane(scopeKey);
}

/**
 * Puts the keyboard into the active pane: whoever works in one of several writes on in the one that they turn to by
 * keys.
 */
function goOnInActivePane(scopeKey: string): void {
  const left = document.activeElement?.closest("[role=tabpanel]");
  if (!left) return;
  requestAnimationFrame(() => {
    const pane = document.getElementById(panelIdOf(scopeKey, tabScope(scopeKey).activeKey ?? ""));
    // what went out of sight hands the keyboard on by itself
    if (pane && !pane.contains(left) && isInSight(left)) enterArea(pane);
  });
}

const LOOK_MS = 250;
/** How many looks there are once something stands in the tab. */
const LOOKS = 12;
/** How many of them wait for the work itself to load, before a button beside it will do. */
const PATIENT_LOOKS = 6;
/** How long a tab may take to load before its person has surely gone on. */
const LONGEST_MS = 60_000;

/**
 * Puts the keyboard into the active tab as soon as that has a place for it, for whoever asked for this very one, unless
 * they do something else.
 */
export function goIntoActiveTab(scopeKey: string, firstLookMs = LOOK_MS): void {
  const waiting = awaitOpened();
  const began = performance.now();
  const look = (left: number) => {
    if (waiting.signal.aborted) return;
    const pane = document.getElementById(panelIdOf(scopeKey, tabScope(scopeKey).activeKey ?? ""));
    // nobody who pressed with the mouse means the first button that stands there
    const orAnywhere = !wasPointerUsedLast() && left <= LOOKS - PATIENT_LOOKS;
    const isThere =
      pane?.contains(document.activeElement) || (pane && isInSight(pane) && enterArea(pane, { orAnywhere }));
    const isLoading = !pane || tabStopsIn(pane).length === 0;
    if (isThere || left === 0 || performance.now() - began > LONGEST_MS) waiting.abort();
    else setTimeout(look, LOOK_MS, isLoading ? left : left - 1);
    if (isThere && wasPointerUsedLast()) hideRing(document.activeElement!);
  };
  setTimeout(look, firstLookMs, LOOKS);
}

const keysInStrip = (scopeKey: string, hasHome: boolean): readonly (string | null)[] => [
  ...(hasHome ? [null] : []),
  ...tabScope(scopeKey).order,
];

/** The tab in which the person works. */
export function activeTab(scopeKey: string, hasHome: boolean): ContextTabItem | undefined {
  const scope = tabScope(scopeKey);
  return scope.items[shownKeyOf(scope, hasHome) ?? ""];
}

/** Goes to a tab as the strip shows them from left to right; the ninth key leads to the last one, as in browsers. */
export function goToTab(scopeKey: string, place: number, hasHome: boolean): void {
  const keys = keysInStrip(scopeKey, hasHome);
  const tabKey = place === 8 ? keys.at(-1) : keys[place];
  if (tabKey !== undefined) turnTo(scopeKey, tabKey);
}

/** Moves the active tab along the strip, with those that show beside it. */
export function moveActiveTab(scopeKey: string, step: 1 | -1, hasHome: boolean): void {
  const scope = tabScope(scopeKey);
  const entries = stripEntries(scope);
  const at = entries.findIndex((keys) => keys.includes(shownKeyOf(scope, hasHome) ?? ""));
  const place = at + step;
  if (at >= 0 && place >= 0 && place < entries.length)
    useSpaceContextTabsStore.getState().setTabOrder(scopeKey, moveTabBlock(entries, at, place));
}

export const canRefresh = (tab: ContextTabItem | undefined): boolean =>
  tab !== undefined && contextRegistry.getHandler(tab.type)?.onRefresh !== undefined;

export const refreshTab = (tab: ContextTabItem | undefined): void =>
  tab && contextRegistry.getHandler(tab.type)?.onRefresh?.(tab);

/** Points the agent to what the tab shows, with the message that the person is writing. */
export function addTabToChat(tab: ContextTabItem, context: TabContext): void {
  if (contextRegistry.buildContextAttachment(tab)) mentionTab(tab, context);
  else
    toast.error(i18n.t("context:tab.menu.addToChatFailedTitle", "当前标签不支持加入对话"), {
      description: i18n.t("context:tab.menu.addToChatFailedDesc", "请等待页面加载完成后再试"),
    });
}

/** What can be begun in a place: without a workspace there is no folder for a terminal to work in. */
export function quickActionsIn({ spaceId }: TabContext): QuickAction[] {
  const isResource = ({ type }: QuickAction) => (RESOURCE_TYPES as readonly string[]).includes(type);
  const actions = contextRegistry.getQuickActions();
  return spaceId === null ? actions.filter(isResource) : actions;
}

/** Makes something new of this kind, and shows it. */
export async function beginTab({ type, labelKey, create }: QuickAction, context: TabContext): Promise<void> {
  try {
    const made = await create(context);
    if (!made) return;
    openTab(context.tabScopeKey, { type, ...made });
    goIntoActiveTab(context.tabScopeKey);
  } catch (error) {
    if (showBillingErrorToast(error)) return;
    const appName = i18n.t(labelKey);
    toast.error(
      failureText(error, i18n.t("context:apps.createFailed", "无法在 {{appName}} 中新建", { appName })),
    );
  }
}

/** Whether files can be opened: without a pane for them there is nothing to open them in. */
export const canOpenFiles = () => contextRegistry.getHandler("file") !== undefined;

/** Lets the person choose a file of this computer, which opens as a tab. */
export async function openChosenFile({ spaceId, tabScopeKey }: TabContext): Promise<void> {
  const chosen = await norvane()?.showOpenDialog?.({
    properties: ["openFile", "multiSelections"],
    defaultFolder: resolveSpaceWorkingDir(spaceId),
  });
  for (const path of chosen ?? []) {
    const result = await openLocalFileInSpace(spaceId, path, { tabScopeKey });
    if (!result.ok) toast.error(result.message);
  }
  if (chosen?.length) goIntoActiveTab(tabScopeKey);
}
