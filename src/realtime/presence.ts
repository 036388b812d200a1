import { useEffect } from "react";
import { getGateway } from "./gateway.ts";
import { startPresence } from "./gateway/presenceHeartbeat.ts";

/** Tells the server which chat session the user has before them, while the window runs. */
export function usePresenceHeartbeat({ enabled }: { enabled: boolean }): void {
  useEffect(() => {
    if (!enabled) return;
    let stop: (() => void) | undefined;
    let isOver = false;
    void import("#src/chat/runtime/useChatStore.ts").then(({ useChatStore }) => {
      if (isOver) return;
      stop = startPresence({
        gateway: getGateway,
        currentSessionId: () => useChatStore.getState().currentSessionId,
        onSessionChange: (listener) =>
          useChatStore.subscribe((state, before) => {
            if (state.currentSessionId !== before.currentSessionId) listener();
          }),
      });
    });
    return () => {
      isOver = true;
      stop?.();
    };
  }, [enabled]);
}
