/*
 * Connects shared tasks to the window: it registers the tabs for a task and for one of its files,
 * routes file links pressed inside a task, and closes everything once access ends. The tabs' meta
 * ties these together. It carries the share id, from which the panes take their share, the link
 * handler learns which task it is in, and the closing step finds the tabs to remove.
 */
import { File, SquareCheckBig } from "lucide-react";
import { createElement } from "react";
import { text } from "#src/bridge/values.ts";
import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useSessionShareStore } from "#src/chat/runtime/useSessionShareStore.ts";
import { registerForeignFiles } from "#src/opening/localFiles.ts";
import i18n from "#src/services/i18n.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { isMessagesScopeKey } from "#src/shell/conversationScopes.ts";
import { openTab } from "#src/shell/openTab.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { late } from "#src/ui/late.ts";
import { toast } from "#src/ui/toast.tsx";
import { SHARED_TASK_TAB } from "./openSharedTask.ts";

const SHARED_FILE_TAB = "shared_session_file";

const SharedTaskPane = late(() => import("./sharedTaskPane.tsx"));
const SharedFilePane = late(() => import("./sharedFilePane.tsx"));

/** Called once, when the window starts. */
export function registerSharedTasks(): void {
  contextRegistry.register({
    type: SHARED_TASK_TAB,
    appId: "im",
    // The key makes another task mount a new pane, so no component state is carried over from the
    // task shown before.
    renderPane: ({ id, meta }, { tabScopeKey }) =>
      createElement(SharedTaskPane, {
        key: id,
        sessionId: id,
        shareId: text(meta?.["shareId"]) ?? "",
        tabScopeKey,
      }),
    getTabLabel: ({ title }) => title || i18n.t("kivchat:sessionShareTitleFallback", "未命名任务"),
    getTabIcon: () => createElement(SquareCheckBig, { size: 14 }),
  });
  contextRegistry.register({
    type: SHARED_FILE_TAB,
    appId: "im-file",
    renderPane: ({ id, meta }) =>
      createElement(SharedFilePane, {
        key: id,
        sessionId: text(meta?.["sessionId"]) ?? "",
        shareId: text(meta?.["shareId"]) ?? "",
        path: text(meta?.["path"]) ?? "",
      }),
    getTabIcon: () => createElement(File, { size: 14 }),
  });
  // The answer tells the caller whether the path was taken: false for a link that does not come
  // from a shared task. The tab id joins share and path, so share "s1" with "out/a.md" gives
  // "s1/out/a.md", and the same path in another share gets a tab of its own.
  registerForeignFiles((path, { tabScopeKey, title }) => {
    const task = sharedTaskAt(tabScopeKey);
    if (!task) return false;
    openTab(tabScopeKey, {
      type: SHARED_FILE_TAB,
      id: `${task.shareId}/${path}`,
      title: title || fileNameOf(path),
      meta: { ...task, path },
    });
    return true;
  });
  useSessionShareStore.subscribe(({ sessionShares }, { sessionShares: before }) => {
    // The store also reports changes to its other fields; the same object means that no share has
    // changed.
    if (sessionShares === before) return;
    for (const [shareId, { detail, accessDenied }] of Object.entries(sessionShares)) {
      // Only the step from open to closed counts. A share that was not known before, or was
      // already closed, has no open state to lose, so nothing is closed for it.
      const wasOpen = before[shareId]?.detail?.actions.can_open && !before[shareId].accessDenied;
      const isOpen = detail?.actions.can_open && !accessDenied;
      if (detail?.role === "recipient" && wasOpen && !isOpen) closeSharedTask(shareId, detail.session_id);
    }
  });
}

/** Whoever presses a link in a pane makes it the active one first. */
function sharedTaskAt(tabScopeKey: string): { sessionId: string; shareId: string } | undefined {
  // The task is taken from the active tab alone, so a link in any other kind of tab gives
  // undefined.
  if (!isMessagesScopeKey(tabScopeKey)) return undefined;
  const { activeKey, items } = tabScope(tabScopeKey);
  const { type, id, meta } = items[activeKey ?? ""] ?? {};
  const shareId = text(meta?.["shareId"]);
  return type === SHARED_TASK_TAB && id && shareId ? { sessionId: id, shareId } : undefined;
}

/** Closes a task whose owner has ended the share: nothing of it stays in the window. */
function closeSharedTask(shareId: string, sessionId: string): void {
  const { scopes, closeResourceTabEverywhere } = useSpaceContextTabsStore.getState();
  // Matching on the share id in meta finds the task's own tab and its file tabs alike, in each
  // scope.
  const tabs = Object.values(scopes)
    .flatMap(({ items }) => Object.values(items))
    .filter(({ meta }) => meta?.["shareId"] === shareId);
  for (const { type, id } of tabs) closeResourceTabEverywhere(type, id);
  // The session and its access entry are dropped even if no tab was open; only the notice depends
  // on tabs having been closed.
  useChatStore.getState().forgetSessions([sessionId]);
  useSharedSessionAccessStore.getState().clearSharedAccess(sessionId);
  if (tabs.length > 0) toast.info(i18n.t("kivchat:sessionShareRevokedNote", "所有者已停止共享此任务"));
}
