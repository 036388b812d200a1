import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { useAppPageStore, useMainNavStore } from "#src/shell/navigation.ts";
import { useChatStore } from "./useChatStore.ts";

/** The conversation that the window shows. Behind other pages one stays open, but nobody sees it. */
export function sessionInView(): string | null {
  const isShown =
    useMainNavStore.getState().currentTab === "agent" && useAppPageStore.getState().activePage === null;
  return isShown ? useChatStore.getState().currentSessionId : null;
}

/** Hears of another conversation, or none, in view. */
export function onSessionInView(listener: () => void): Unsubscribe {
  let last = sessionInView();
  const look = () => {
    const next = sessionInView();
    if (next === last) return;
    last = next;
    listener();
  };
  const endings = [useMainNavStore, useAppPageStore, useChatStore].map((store) => store.subscribe(look));
  return () => endings.forEach((end) => end());
}
