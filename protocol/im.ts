/**
 * The messaging connection: one websocket a window that speaks the JSON form of the Centrifugo client protocol.
 * Over it the backend tells at once what happens in conversations, who is there, and what concerns the user.
 */
export const IM_PATH = "/connection/websocket";

export const IM_CHANNEL = {
  /** The events of one conversation. */
  chat: (conversationId: string) => `chat:${conversationId}`,
  /** Tells who of an organisation's or a space's people is there. */
  space: (spaceId: string) => `space:${spaceId}`,
  /** Tells what concerns one user, on whatever device. Every connection hears its own without subscribing. */
  user: (userId: string) => `user:${userId}`,
} as const;

/** What a connection begins with. Reconnecting brings a fresh token. */
export interface IMConnectData {
  token: string;
}

/** What arrives on every channel. */
export interface IMPublication {
  /** Such as "im.message"; all of them begin with `IM_EVENT_PREFIX`. */
  type: string;
  data?: Record<string, unknown>;
}

export const IM_EVENT_PREFIX = "im.";

/** Refusals of a request. */
export const IM_ERROR = {
  INTERNAL: { code: 100, message: "internal server error", temporary: true },
  UNAUTHORIZED: { code: 101, message: "unauthorized" },
  PERMISSION_DENIED: { code: 103, message: "permission denied" },
  METHOD_NOT_FOUND: { code: 104, message: "method not found" },
  ALREADY_SUBSCRIBED: { code: 105, message: "already subscribed" },
  LIMIT_EXCEEDED: { code: 106, message: "limit exceeded" },
  BAD_REQUEST: { code: 107, message: "bad request" },
  TOKEN_EXPIRED: { code: 109, message: "token expired" },
} as const;

/** Why the server ends a connection. From 3500 on the client must not come back by itself. */
export const IM_DISCONNECT = {
  /** The token has run out and no other one came in time. */
  EXPIRED: { code: 3005, reason: "connection expired" },
  /** The token counts for nothing, or does no longer: its session has ended. */
  INVALID_TOKEN: { code: 3500, reason: "invalid token" },
  BAD_REQUEST: { code: 3501, reason: "bad request" },
  /** The connection is closed, as nobody signed in over it. */
  STALE: { code: 3502, reason: "stale" },
} as const;

/** Why the server ends a subscription: the right to hear the channel is gone. */
export const IM_UNSUBSCRIBED = { code: 2000, reason: "permission denied" } as const;
/** The client subscribes again at once. */
export const IM_RESUBSCRIBE = { code: 2500, reason: "insufficient state" } as const;
