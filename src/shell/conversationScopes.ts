/** The tab scopes of conversations: each has its own tabs, canvas and drafts. */
export const conversationScopeKey = (sessionId: string) => `conversation:${sessionId}`;

/** Of a new task: its tabs move to the conversation that its first message makes. */
export const draftScopeKey = (spaceId: string) => `${DRAFT_PREFIX}${spaceId}`;

export const isDraftScopeKey = (scopeKey: string) =>
  scopeKey.startsWith(DRAFT_PREFIX) && scopeKey.length > DRAFT_PREFIX.length;

const DRAFT_PREFIX = "conversation:draft:";
