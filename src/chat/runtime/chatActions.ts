import type { SendResult, Turn } from "./types.ts";

/**
 * What the chat's lower rooms ask of the ones above them. Each owner fills in its own functions at start; before
 * that nothing happens.
 */
export interface ChatActions {
  /** Every turn of a person goes this way. */
  sendMessage(sessionId: string, turn: Turn): Promise<SendResult>;
  loadSessions(
    spaceId: string,
    organizationId: string | undefined,
    options?: { excludeAgentMentionSessions?: boolean },
  ): Promise<void>;
  selectSession(spaceId: string, sessionId: string, options?: SelectSessionOptions): Promise<void>;
  /** Takes the person there from anywhere, and says itself what went wrong; false when they didn't arrive. */
  enterSession(
    spaceId: string | null,
    sessionId: string,
    options?: { organizationId?: string | undefined; messageId?: string | undefined },
  ): Promise<boolean>;
  startDraftSessionForSpace(
    spaceId: string,
    isForeground: boolean,
    options?: { draftScopeKey?: string; organizationId?: string; executionWorkspaceId?: string },
  ): void;
  /** What the composer's stop button does: stop, or take the message back when nothing has come yet. */
  abortStreamFromComposer(sessionId: string): Promise<void>;
  focusComposer(sessionId: string | null): void;
  /** Puts words behind what the person has written there. */
  writeBehind(scopeKey: string, words: string, gap?: string): void;
}

export interface SelectSessionOptions {
  draftScopeKey?: string;
  sharedAccess?: { shareId: string };
  organizationId?: string;
}

const actions: ChatActions = {
  sendMessage: async () => ({ accepted: false, reason: "not_ready" }),
  loadSessions: async () => undefined,
  selectSession: async () => undefined,
  enterSession: async () => false,
  startDraftSessionForSpace: () => undefined,
  abortStreamFromComposer: async () => undefined,
  focusComposer: () => undefined,
  writeBehind: () => undefined,
};

export const chatActions = (): ChatActions => actions;

export function registerChatActions(owned: Partial<ChatActions>): void {
  Object.assign(actions, owned);
}
