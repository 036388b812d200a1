import type { ChatSession } from "#protocol/api/chat.ts";
import { registerResetAction } from "#src/services/resets.ts";

/** A session that is leaving the lists while the server hasn't said yes. */
export interface PendingArchive {
  spaceId: string;
  session: ChatSession;
  /** The session that came in place of the archived one, which was on screen; null for a new task. */
  replacedBy?: string | null;
}

export const pendingArchives = new Map<string, PendingArchive>();
registerResetAction("pending-archives", "reset", () => pendingArchives.clear());

export const isArchiving = (sessionId: string) => pendingArchives.has(sessionId);
