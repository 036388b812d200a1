import { create } from "zustand";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";

export interface ChatSession {
  id: string;
  organization_id: string;
}

interface ChatState {
  /** The chat session that the user has open. */
  currentSessionId: string | null;
  sessionsBySpace: Readonly<Record<string, readonly ChatSession[]>>;
  /** Drops what is kept for an organisation: the named spaces, and all others whose sessions are its own. */
  purgeOrganizationSpaces(organizationId: string, spaceIds?: readonly string[]): void;
}

const log = createLogger("Chat");
const EMPTY = { currentSessionId: null, sessionsBySpace: {} };

export const useChatStore = create<ChatState>()((set, get) => ({
  ...EMPTY,
  purgeOrganizationSpaces(organizationId, spaceIds = []) {
    const { currentSessionId, sessionsBySpace } = get();
    const isGone = (spaceId: string, sessions: readonly ChatSession[]) =>
      spaceIds.includes(spaceId) ||
      (sessions.length > 0 && sessions.every(({ organization_id }) => organization_id === organizationId));
    const spaces = Object.entries(sessionsBySpace);
    const kept = spaces.filter(([spaceId, sessions]) => !isGone(spaceId, sessions));
    if (kept.length === spaces.length) return;

    const dropped = spaces.filter(([spaceId, sessions]) => isGone(spaceId, sessions));
    const droppedSessions = dropped.flatMap(([, sessions]) => sessions.map(({ id }) => id));
    set({
      sessionsBySpace: Object.fromEntries(kept),
      ...(currentSessionId && droppedSessions.includes(currentSessionId) && { currentSessionId: null }),
    });
    log.info("purgeOrganizationSpaces", {
      spaces: dropped.length,
      sessions: droppedSessions.length,
    });
  },
}));

registerResetAction("chat", "reset", () => useChatStore.setState(EMPTY));
