import { type TaskViewMode, useSpaceViewPrefsStore } from "#src/shell/useSpaceViewPrefsStore.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";

/** What the person chose for this conversation; until then its tabs show as soon as one was opened. */
export function useTaskViewMode(scopeKey: string): TaskViewMode {
  const chosen = useSpaceViewPrefsStore((state) => state.taskViewModes[scopeKey]);
  const hasOpened = useTabScope(scopeKey).activeKey !== null;
  return chosen ?? (hasOpened ? "split" : "chat-focus");
}

/** Somebody has opened a tab and wants to see it. */
export function revealTabScope(scopeKey: string): void {
  const { taskViewModes, setTaskViewMode } = useSpaceViewPrefsStore.getState();
  if (taskViewModes[scopeKey] === "chat-focus") setTaskViewMode(scopeKey, "split");
}

/** Somebody wants to write, and not only to look at files. */
export function revealConversation(scopeKey: string): void {
  const { taskViewModes, setTaskViewMode } = useSpaceViewPrefsStore.getState();
  if (taskViewModes[scopeKey] === "app-focus") setTaskViewMode(scopeKey, "split");
}
