import { useEffect } from "react";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { getGateway } from "./gateway.ts";
import { startPresence } from "./gateway/presenceHeartbeat.ts";

interface OpenSession {
  id(): string | null;
  onChange(listener: () => void): Unsubscribe;
}

let openSession: OpenSession = { id: () => null, onChange: () => () => undefined };

/** The chat says which of its sessions the user has before them. */
export function setOpenSession(next: OpenSession): void {
  openSession = next;
}

/** Tells the server which chat session the user has before them, while the window runs. */
export function usePresenceHeartbeat({ enabled }: { enabled: boolean }): void {
  useEffect(() => {
    if (!enabled) return;
    return startPresence({
      gateway: getGateway,
      currentSessionId: openSession.id,
      onSessionChange: openSession.onChange,
    });
  }, [enabled]);
}
