import { useEffect } from "react";
import { create } from "zustand";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import {
  chosenViewMode,
  type TaskViewMode,
  useSpaceViewPrefsStore,
} from "#src/shell/useSpaceViewPrefsStore.ts";

/**
 * A window can be too narrow to show a conversation and its files side by side. Then it shows the one that the person
 * turned to last, and both again as soon as there is room.
 */
export const useRoomStore = create<{ isNarrow: boolean; side: "chat-focus" | "app-focus" }>()(() => ({
  isNarrow: false,
  side: "chat-focus",
}));

/** What the person chose for this conversation; until then its tabs show as soon as one was opened. */
export function useTaskViewMode(scopeKey: string): TaskViewMode {
  const chosen = useSpaceViewPrefsStore((state) => chosenViewMode(state, scopeKey));
  const hasOpened = useTabScope(scopeKey).activeKey !== null;
  const { isNarrow, side } = useRoomStore();
  useEffect(() => useSpaceViewPrefsStore.getState().noteShown(scopeKey), [scopeKey]);
  const mode = chosen ?? (hasOpened ? "split" : "chat-focus");
  return mode === "split" && isNarrow ? side : mode;
}

export function chooseViewMode(scopeKey: string, mode: TaskViewMode): void {
  const { isNarrow } = useRoomStore.getState();
  if (mode !== "split") useRoomStore.setState({ side: mode });
  useSpaceViewPrefsStore.getState().setTaskViewMode(scopeKey, isNarrow ? "split" : mode);
}

/** Somebody has opened a tab and wants to see it. */
export const revealTabScope = (scopeKey: string): void => reveal(scopeKey, "app-focus");

/** Somebody wants to write, and not only to look at files. */
export const revealConversation = (scopeKey: string): void => reveal(scopeKey, "chat-focus");

function reveal(scopeKey: string, side: "chat-focus" | "app-focus"): void {
  useRoomStore.setState({ side });
  const state = useSpaceViewPrefsStore.getState();
  const chosen = chosenViewMode(state, scopeKey);
  if (chosen && chosen !== "split" && chosen !== side) state.setTaskViewMode(scopeKey, "split");
}
