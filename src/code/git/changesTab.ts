/*
 * Opens the tab that shows a folder's changes, describes that kind of tab to the context registry,
 * and moves tabs along when a conversation changes folders. A request is flattened into the tab's
 * meta by openCodeChangesTab; renderPane reads it back later and checks the views again, since
 * meta is untyped. The rehoming functions find their tabs by scope and type through tabsOf, then
 * compare the paths in the same meta. They open or look up the new place before they close the old
 * tab.
 */
import { FileDiff } from "lucide-react";
import { createElement } from "react";
import { norvane } from "#src/bridge/host.ts";
import { text } from "#src/bridge/values.ts";
import { resolveWorkFolder } from "#src/opening/workFolder.ts";
import i18n from "#src/services/i18n.ts";
import { isSamePath, normalizeSlashPath, pathBelow } from "#src/services/paths.ts";
import { type ContextTabItem, contextRegistry } from "#src/shell/contextRegistry.ts";
import { scopeSessionId } from "#src/shell/conversationScopes.ts";
import { openTab } from "#src/shell/openTab.ts";
import { isUnsaved } from "#src/shell/unsavedResources.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { chooseWorkFolder } from "#src/spaces/chooseFolder.ts";
import { late } from "#src/ui/late.ts";
import { openExecutionRootTab } from "../folderTabs.ts";
import { holdsUnsaved } from "../folder/openInRoots.ts";

/** "agent": what an agent did in its turn; "uncommitted": all since the last commit; "history": what commits changed. */
export type ChangesView = "agent" | "uncommitted" | "history";

const CODE_CHANGES_TYPE = "codechanges";
const DEFAULT_VIEW: ChangesView = "uncommitted";

export interface CodeChangesRequest {
  tabScopeKey: string;
  rootPath: string;
  spaceId?: string | null;
  sessionId?: string | null;
  initialView?: ChangesView;
  /** The last message of the turn to show. */
  agentTurnEndMessageId?: string;
  /** The view to show; an open tab goes there, too. */
  focusView?: ChangesView;
  /**
   * Blank text counts as no path. A path without a focusView asks for the uncommitted view.
   */
  focusRelativePath?: string;
  silent?: boolean;
}

/**
 * Counts up for as long as the module lives, so two requests for the same view and file still
 * differ in their viewIntentId.
 */
let intents = 0;

/** Shows what has changed in a folder. */
export function openCodeChangesTab(request: CodeChangesRequest): void {
  const { tabScopeKey, spaceId, sessionId, initialView = DEFAULT_VIEW, agentTurnEndMessageId } = request;
  const { focusView, silent = false } = request;
  // The normalized path is both the tab's id and its meta path, so spellings that normalize alike
  // share one id. An empty one opens nothing, without an error.
  const rootPath = normalizeSlashPath(request.rootPath);
  if (!rootPath) return;
  // With "src/a.ts" and no focusView, the meta gets requestedView "uncommitted",
  // requestedRelativePath "src/a.ts" and a new viewIntentId. With neither, all three keys are left
  // out.
  const requestedRelativePath = request.focusRelativePath?.trim();
  openTab(tabScopeKey, {
    type: CODE_CHANGES_TYPE,
    id: rootPath,
    title: "Changes",
    silent,
    meta: {
      path: rootPath,
      initialView,
      ...(spaceId && { spaceId }),
      ...(sessionId && { sessionId }),
      ...(agentTurnEndMessageId && { agentTurnEndMessageId }),
      ...((focusView || requestedRelativePath) && {
        requestedView: focusView ?? DEFAULT_VIEW,
        ...(requestedRelativePath && { requestedRelativePath }),
        viewIntentId: String(++intents),
      }),
    },
  });
}

/**
 * Shared by the lazy pane and prefetch, so both ask for the same module, which is evaluated once.
 */
const load = () => import("./changes/codeChangesPane.tsx");
const CodeChangesPane = late(load);

export function registerChangesTab(): void {
  // The keys in transientMeta are the ones openCodeChangesTab writes together for a single request
  // to go somewhere; a new key of that kind has to be named in both places.
  contextRegistry.register({
    type: CODE_CHANGES_TYPE,
    appId: CODE_CHANGES_TYPE,
    persistOnly: true,
    keepAlive: true,
    transientMeta: ["requestedView", "requestedRelativePath", "viewIntentId"],
    prefetch: load,
    // Tabs from create carry no meta, hence the fallbacks to the id, the scope's session and the
    // default view. requestedView gets no default: undefined means that nobody asked to go
    // anywhere.
    renderPane: ({ id, tabKey, meta = {} }, { spaceId, tabScopeKey, isPaneActive }) =>
      createElement(CodeChangesPane, {
        rootPath: text(meta["path"]) ?? id,
        spaceId,
        tabScopeKey,
        contextTabKey: tabKey,
        isPaneActive,
        sessionId: text(meta["sessionId"]) ?? scopeSessionId(tabScopeKey),
        initialView: viewOf(meta["initialView"]) ?? DEFAULT_VIEW,
        agentTurnEndMessageId: text(meta["agentTurnEndMessageId"]),
        requestedView: viewOf(meta["requestedView"]),
        requestedRelativePath: text(meta["requestedRelativePath"]),
        viewIntentId: text(meta["viewIntentId"]),
      }),
    getTabLabel: () => i18n.t("context:codeWorkspace.changes", "更改"),
    getTabIcon: () => createElement(FileDiff),
    appMeta: { idField: "", resolve: (tab) => ({ current_code_project_path: pathOf(tab) }) },
    async create({ spaceId, tabScopeKey }) {
      // The chooser is asked just when the scope resolves to no folder. If that gives nothing
      // either, undefined is returned and there is no tab to make.
      const rootPath = resolveWorkFolder(spaceId, tabScopeKey) ?? (await chooseWorkFolder())?.path;
      return rootPath ? { id: normalizeSlashPath(rootPath), title: "Changes" } : undefined;
    },
    quickAction: {
      icon: createElement(FileDiff, { size: 16 }),
      labelKey: "context:codeWorkspace.changes",
      shortLabelKey: "context:codeWorkspace.changes",
    },
    // whoever knows nothing of this room opens it by a link or a press on a turn's files
    onSelect({ id, meta = {} }, { spaceId, tabScopeKey }) {
      // A known view is passed on both as initialView and as focusView, so a tab that is already
      // open is sent there too. An unknown one is dropped, and the default applies.
      const view = viewOf(meta["initialView"]);
      const messageId = text(meta["agentTurnEndMessageId"]);
      openCodeChangesTab({
        tabScopeKey,
        rootPath: text(meta["path"]) ?? id,
        spaceId,
        sessionId: text(meta["sessionId"]) ?? scopeSessionId(tabScopeKey),
        ...(view && { initialView: view, focusView: view }),
        ...(messageId && { agentTurnEndMessageId: messageId }),
      });
    },
  });
}

/**
 * Narrows untyped meta: "history" comes back as a ChangesView, while any other text, or a missing
 * value, gives undefined for the callers' fallbacks.
 */
const viewOf = (value: unknown) =>
  (["agent", "uncommitted", "history"] as const).find((view) => view === value);

const pathOf = ({ id, meta }: ContextTabItem) => text(meta?.["path"]) ?? id;

/**
 * Gives a new array, so callers can close tabs while they loop over it.
 */
const tabsOf = (scopeKey: string, ...types: string[]) =>
  Object.values(tabScope(scopeKey).items).filter(({ type }) => types.includes(type));

/** The conversation works in another folder now: what shows changes shows those there. */
export function rehomeCodeChangesTabs({
  tabScopeKey,
  spaceId,
  nextRootPath,
  sessionId,
  reopenIfAnyWereOpen = true,
}: {
  tabScopeKey: string;
  spaceId: string | null;
  nextRootPath: string;
  /**
   * Without it, all changes tabs of the scope are rehomed.
   */
  sessionId?: string;
  /**
   * When false, tabs for other folders are closed and nothing is opened in their place.
   */
  reopenIfAnyWereOpen?: boolean;
}): void {
  // openCodeChangesTab would ignore an empty path, but the loop at the end would still close the
  // old tabs, so this has to stop first.
  if (!normalizeSlashPath(nextRootPath)) return;
  // A tab that names no session of its own counts as belonging to the scope's session.
  const own = tabsOf(tabScopeKey, CODE_CHANGES_TYPE).filter(
    ({ meta }) => !sessionId || (text(meta?.["sessionId"]) ?? scopeSessionId(tabScopeKey)) === sessionId,
  );
  if (own.length === 0) return;
  // Read before the new tab opens, as opening may change it. The new tab is silent unless one of
  // the old ones was active.
  const { activeKey } = tabScope(tabScopeKey);
  if (reopenIfAnyWereOpen)
    openCodeChangesTab({
      tabScopeKey,
      rootPath: nextRootPath,
      spaceId,
      ...(sessionId && { sessionId }),
      silent: !own.some(({ tabKey }) => tabKey === activeKey),
    });
  const { closeTab } = useSpaceContextTabsStore.getState();
  // Tabs already on the new folder stay. With tabs for /a and /b and a move to /b, just the one
  // for /a closes.
  for (const tab of own) if (!isSamePath(pathOf(tab), nextRootPath)) closeTab(tabScopeKey, tab.tabKey);
}

/** The same for what shows the folder itself. One with unsaved words stays beside the new one. */
export function rehomeCodeProjectTabs({
  tabScopeKey,
  previousRootPath,
  nextRootPath,
  spaceId,
}: {
  tabScopeKey: string;
  previousRootPath: string;
  nextRootPath: string;
  spaceId: string | null;
}): void {
  const next = normalizeSlashPath(nextRootPath);
  // For an unchanged folder the loop below would close tabs that already show the right place.
  if (!next || !previousRootPath || isSamePath(previousRootPath, next)) return;
  const { activeKey } = tabScope(tabScopeKey);
  const { closeTab, setActiveKey } = useSpaceContextTabsStore.getState();
  const old = tabsOf(tabScopeKey, "kivcode", "kivfolder").filter(({ meta }) =>
    isSamePath(text(meta?.["path"]) ?? "", previousRootPath),
  );
  for (const { tabKey, type } of old) {
    const view = type === "kivcode" ? "code" : "folder";
    openExecutionRootTab({ workingDir: next, view, tabScopeKey, spaceId });
    // This asks about the whole old folder, not this one tab, so unsaved work there can keep both
    // its code tab and its folder tab.
    if (!holdsUnsaved(tabScopeKey, previousRootPath)) closeTab(tabScopeKey, tabKey);
  }
  // only what the person was looking at moves before their eyes
  if (activeKey !== null && !old.some(({ tabKey }) => tabKey === activeKey))
    setActiveKey(tabScopeKey, activeKey);
}

/** The same for files in tabs of their own, where they are there, too. One with unsaved words stays. */
export async function rehomeFileTabs({
  tabScopeKey,
  previousRootPath,
  nextRootPath,
}: {
  tabScopeKey: string;
  previousRootPath: string;
  nextRootPath: string;
}): Promise<void> {
  const next = normalizeSlashPath(nextRootPath);
  if (!next || isSamePath(previousRootPath, next)) return;
  for (const { tabKey, meta } of tabsOf(tabScopeKey, "file")) {
    const path = text(meta?.["path"]) ?? "";
    const below = pathBelow(previousRootPath, path);
    // The second check matters when the new folder lies inside the old one: moving from /r to
    // /r/wt, the file /r/wt/a.ts would otherwise be looked for at /r/wt/wt/a.ts.
    if (!below || pathBelow(next, path) || isUnsaved(tabKey)) continue;
    const target = `${next}/${below}`;
    // Moving from /a to /b, /a/src/x.ts is looked for at /b/src/x.ts. If it isn't there, or no
    // host answers, the tab stays as it is.
    const found = await norvane()?.fileSystem?.pathExists?.(target);
    if (!found?.success || !found.exists) continue;
    const moved = { ...meta, path: target, working_dir: next, opened_at: Date.now() };
    const { closeTab, replaceTabKey } = useSpaceContextTabsStore.getState();
    const nextKey = contextRegistry.buildTabKey("file", target);
    // Looked up after the wait, when tabs may have changed. If the target already has a tab, the
    // old one closes, since two tabs can't share a key.
    if (tabScope(tabScopeKey).items[nextKey]) closeTab(tabScopeKey, tabKey);
    else replaceTabKey(tabScopeKey, tabKey, nextKey, target, moved);
  }
}
