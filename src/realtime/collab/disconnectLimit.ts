import { useConnectionStateStore } from "../connectionState.ts";
import { DISCONNECT_LIMIT_MS } from "./constants.ts";
import type { CollabProvider } from "./provider.ts";
import { CollabStatus } from "../collabStatus.ts";

/**
 * Tells when live collaboration has been away for too long, and when it is back. Counts only while the backend answers
 * otherwise: without it, saving the older way would fail just as well.
 */
export function followDisconnectLimit(provider: CollabProvider, tell: (isOver: boolean) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isOver = false;
  const change = (next: boolean) => {
    if (next !== isOver) tell((isOver = next));
  };
  const review = () => {
    const { status } = provider.getState();
    const isAway = status === CollabStatus.CONNECTING || status === CollabStatus.DISCONNECTED;
    if (isAway && useConnectionStateStore.getState().phase === "connected")
      timer ??= setTimeout(() => change(true), DISCONNECT_LIMIT_MS);
    else {
      clearTimeout(timer);
      timer = undefined;
    }
    if (!isAway) change(false);
  };
  const endings = [provider.subscribe(review), useConnectionStateStore.subscribe(review)];
  review();
  return () => {
    clearTimeout(timer);
    for (const end of endings) end();
  };
}
