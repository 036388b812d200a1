/** The tab scopes of conversations: each has its own tabs, canvas and drafts. */
export const conversationScopeKey = (sessionId: string) => `conversation:${sessionId}`;

/** Whether it is that of a conversation with an agent, or of a new task. */
export const isConversationScopeKey = (scopeKey: string) => scopeKey.startsWith("conversation:");

/** The scope of a new task: its tabs move to the conversation that its first message makes. */
export const draftScopeKey = (spaceId: string) => `${DRAFT_PREFIX}${spaceId}`;

/** The tabs of an organisation's Drive. */
export const driveScopeKey = (organizationId: string) => `cloud-docs:${organizationId}`;

/** What stands open beside a conversation with people. */
export const messagesScopeKey = (conversationId: string) => `${MESSAGES_PREFIX}${conversationId}`;

export const isMessagesScopeKey = (scopeKey: string) => scopeKey.startsWith(MESSAGES_PREFIX);

export const isDraftScopeKey = (scopeKey: string) => draftSpaceId(scopeKey) !== null;

/** The space in which the new task begins; nothing for another scope. */
export const draftSpaceId = (scopeKey: string) =>
  (scopeKey.startsWith(DRAFT_PREFIX) && scopeKey.slice(DRAFT_PREFIX.length)) || null;

/** The conversation to which a scope belongs; nothing for a new task and for places without one. */
export const scopeSessionId = (scopeKey: string) =>
  (!isDraftScopeKey(scopeKey) && /^conversation:(.+)$/.exec(scopeKey)?.[1]) || null;

const DRAFT_PREFIX = "conversation:draft:";
const MESSAGES_PREFIX = "im:";

/** Where the tabs of a conversation are, or of the new task that a space shows without one. */
export const tabScopeKeyOf = (spaceId: string, sessionId: string | null | undefined) =>
  sessionId ? conversationScopeKey(sessionId) : draftScopeKey(spaceId);
