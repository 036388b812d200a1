import { useEffect } from "react";
import { create } from "zustand";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { registeredDomains } from "#src/shell/domains.ts";
import { useAppPageStore, useMainNavStore } from "#src/shell/navigation.ts";
import {
  isScopeInSight,
  noteScopeInSight,
  tabScope,
  useTabScope,
} from "#src/shell/useSpaceContextTabsStore.ts";
import {
  chosenViewMode,
  type TaskViewMode,
  useSpaceViewPrefsStore,
} from "#src/shell/useSpaceViewPrefsStore.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { isAmongWords } from "#src/ui/lastInput.ts";

interface Room {
  isNarrow: boolean;
  side: "chat-focus" | "app-focus";
}

const SIDE = "side-in-sight";

/**
 * A window can be too narrow to show a conversation and its files side by side. Then it shows the one that the person
 * turned to last, and both again as soon as there is room.
 */
export const useRoomStore = create<Room>()(() => ({
  isNarrow: false,
  side: readFromWindow(SIDE) === "app-focus" ? "app-focus" : "chat-focus",
}));
useRoomStore.subscribe(({ side }, before) => side !== before.side && keepInWindow(SIDE, side));

export function useTaskViewMode(scopeKey: string): TaskViewMode {
  const chosen = useSpaceViewPrefsStore((state) => chosenViewMode(state, scopeKey));
  const hasOpened = useTabScope(scopeKey).activeKey !== null;
  const room = useRoomStore();
  useEffect(() => {
    useSpaceViewPrefsStore.getState().noteShown(scopeKey);
    return noteScopeInSight(scopeKey);
  }, [scopeKey]);
  return modeIn(room, chosen, hasOpened);
}

/** How a conversation and its tabs show, as the person chose it; until then the tabs show as soon as one was opened. */
function modeIn({ isNarrow, side }: Room, chosen: TaskViewMode | null, hasOpened: boolean): TaskViewMode {
  const mode = chosen ?? (hasOpened ? "split" : "chat-focus");
  return mode === "split" && isNarrow ? side : mode;
}

/** Whether whoever comes to this task, or is there, sees its tabs. */
export function areTabsShown(scopeKey: string): boolean {
  const chosen = chosenViewMode(useSpaceViewPrefsStore.getState(), scopeKey);
  return modeIn(useRoomStore.getState(), chosen, tabScope(scopeKey).activeKey !== null) !== "chat-focus";
}

/**
 * Shows the tabs of an agent that was asked to show something: only to whoever is at its task, and never over what they
 * write.
 */
export function showTabsOfAgent(scopeKey: string): void {
  const isAtTask =
    isScopeInSight(scopeKey) &&
    useMainNavStore.getState().currentTab === "agent" &&
    useAppPageStore.getState().activePage === null;
  if (isAtTask && !(useRoomStore.getState().isNarrow && isAmongWords())) revealTabScope(scopeKey);
}

/** What can be chosen now. */
export const viewModesOf = (isNarrow: boolean): TaskViewMode[] =>
  isNarrow ? ["chat-focus", "app-focus"] : ["chat-focus", "split", "app-focus"];

export function chooseViewMode(scopeKey: string, mode: TaskViewMode): void {
  const { isNarrow } = useRoomStore.getState();
  if (mode !== "split") useRoomStore.setState({ side: mode });
  useSpaceViewPrefsStore.getState().setTaskViewMode(scopeKey, isNarrow ? "split" : mode);
}

/** Shows both, or without what stands to the right: the files, or the conversation. */
export function toggleSide(scopeKey: string, mode: TaskViewMode): void {
  const isRight = useUIStore.getState().chatPosition === "right";
  const [alone, other] = isRight
    ? (["app-focus", "chat-focus"] as const)
    : (["chat-focus", "app-focus"] as const);
  const { isNarrow } = useRoomStore.getState();
  chooseViewMode(scopeKey, mode !== alone ? alone : isNarrow ? other : "split");
}

/** Shows the tabs of a scope, as somebody has opened one and wants to see it. */
export function revealTabScope(scopeKey: string): void {
  const domain = registeredDomains().find(({ holdsScope }) => holdsScope?.(scopeKey));
  if (domain) useMainNavStore.getState().setCurrentTab(domain.id);
  else reveal(scopeKey, "app-focus");
}

/** Shows the conversation to somebody who wants to write, and not only to look at files. */
export const revealConversation = (scopeKey: string): void => reveal(scopeKey, "chat-focus");

function reveal(scopeKey: string, side: "chat-focus" | "app-focus"): void {
  useAppPageStore.getState().closeAppPage();
  useRoomStore.setState({ side });
  const views = useSpaceViewPrefsStore.getState();
  const chosen = chosenViewMode(views, scopeKey);
  if (chosen && chosen !== "split" && chosen !== side) views.setTaskViewMode(scopeKey, "split");
}
