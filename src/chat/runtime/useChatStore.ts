import { create } from "zustand";
import { createLogger } from "#src/services/log.ts";
import { registerStoreReset } from "#src/services/resets.ts";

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

export const useChatStore = create<ChatState>()((set, get) => ({
  currentSessionId: null,
  sessionsBySpace: {},
  purgeOrganizationSpaces(organizationId, spaceIds = []) {
    const { currentSessionId, sessionsBySpace } = get();
    const isGone = ([spaceId, sessions]: [string, readonly ChatSession[]]) =>
      spaceIds.includes(spaceId) ||
      (sessions.length > 0 && sessions.every(({ organization_id }) => organization_id === organizationId));
    const spaces = Object.entries(sessionsBySpace);
    const dropped = spaces.filter(isGone);
    if (dropped.length === 0) return;

    const droppedSessions = dropped.flatMap(([, sessions]) => sessions.map(({ id }) => id));
    set({
      sessionsBySpace: Object.fromEntries(spaces.filter((space) => !isGone(space))),
      ...(currentSessionId && droppedSessions.includes(currentSessionId) && { currentSessionId: null }),
    });
    log.info("purgeOrganizationSpaces", {
      spaces: dropped.length,
      sessions: droppedSessions.length,
    });
  },
}));

registerStoreReset("chat", useChatStore);
