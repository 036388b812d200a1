import { DEVICE_EVENT } from "./api/device.ts";
import { ORGANIZATION_EVENT } from "./api/organization.ts";

/**
 * The gateway: one websocket a window, over which the backend tells it what happens and the window asks for
 * what needs no HTTP call. Every frame is one JSON envelope. Features that talk over it add their messages in
 * files of their own.
 */
export const GATEWAY_PATH = "/ws/v1/gateway";
export const GATEWAY_VERSION = 1;

export const GATEWAY_MESSAGE = {
  /** First message on every socket; nothing else is answered before it. */
  AUTH: "auth",
  AUTH_OK: "auth.ok",
  /** The sign-in ended (signed out elsewhere, account closed): coming back needs a new one. */
  AUTH_REVOKE: "auth.revoke",

  SUBSCRIBE: "subscribe",
  SUBSCRIBE_OK: "subscribe.ok",
  UNSUBSCRIBE: "unsubscribe",
  /** Replays what was missed: of some topics (`cursors`) or of all that the connection hears (`cursor`). */
  RESUME: "resume",
  RESUME_OK: "resume.ok",
  /** The server knows of events that the client has missed; a resume brings them. */
  RESUME_HINT: "connection.resume_hint",
  /** The user may no longer hear the topic on which this comes. It can be subscribed again when they may. */
  TOPIC_ENDED: "topic.ended",

  PING: "ping",
  PONG: "pong",
  TICK: "tick",
  ERROR: "error",
  /** A piece of a message that is too large for one frame. */
  FRAGMENT: "frame_fragment",

  /** Tells which chat session the user has before them, or none. */
  PRESENCE: "presence.update",
  DEVICE_STATUS: DEVICE_EVENT.DEVICE_STATUS,
  DEVICE_UNBOUND: DEVICE_EVENT.DEVICE_UNBOUND,
  MEMBERSHIP_CHANGED: ORGANIZATION_EVENT.MEMBERSHIP_CHANGED,
  ORGANIZATION_UPDATED: ORGANIZATION_EVENT.UPDATED,
} as const;

/** The topics of events: dotted names whose last part is an id. */
export const GATEWAY_TOPIC = {
  /** What concerns the signed-in user, on whatever device. Every connection hears it without subscribing. */
  ACCOUNT: "account.events",
  agentSession: (sessionId: string) => `agent.session.${sessionId}`,
  document: (documentId: string) => `doc.events.${documentId}`,
} as const;

export const RESOURCE_TOPIC_PREFIX = "resource.events";

export const RESOURCE_TOPIC = {
  organization: (organizationId: string) => `${RESOURCE_TOPIC_PREFIX}.organization.${organizationId}`,
  space: (spaceId: string) => `${RESOURCE_TOPIC_PREFIX}.${spaceId}`,
  user: (userId: string) => `${RESOURCE_TOPIC_PREFIX}.user.${userId}`,
} as const;

export type GatewayPayload = Record<string, unknown>;

/** What a message concerns, where the payload alone doesn't say it. */
interface MessageScope {
  thread_id?: string;
  trace_id?: string;
  organization_id?: string;
  session_id?: string;
  table_id?: string;
  instance_id?: string;
}

/** A message from the client to the server. */
export interface GatewayEnvelope extends MessageScope {
  v: typeof GATEWAY_VERSION;
  type: string;
  /** The request's id, new for every message; the answer carries it back. */
  request_id: string;
  /** When the message was sent, as Unix time in seconds. */
  ts: number;
  device_id: string;
  role: string;
  payload: GatewayPayload;
}

/** A message from the server to the client. */
export interface GatewayMessage extends MessageScope {
  type: string;
  /** The id of the request that this answers. */
  request_id?: string;
  payload?: GatewayPayload;
  /**
   * Position in the stream: two numbers with a hyphen, compared number by number. What has none is kept for nobody who
   * was away.
   */
  event_id?: string;
  _topic?: string;
  _delivery?: "replay";
}

export interface AuthOkPayload {
  organization_ids: string[];
  organization_id: string | null;
  /** What this server can do beyond the basics, see `GATEWAY_CAPABILITY`. */
  transport_capabilities: string[];
  /** The event id of the moment at which the window began to load, by the server's clock. */
  loading_since: string;
}

export interface SubscribePayload {
  topics: string[];
  /** What else the server must know to judge the right to hear each topic, such as a share link's id. */
  contexts?: Record<string, GatewayPayload>;
}

export interface SubscribeOkPayload {
  topics: string[];
  /** The newest event of each topic when live delivery began. Who has seen it has missed nothing. */
  boundary_cursors: Record<string, string>;
}

export type ResumePayload = { cursor: string } | { cursors: Record<string, string> };

export interface ResumeOkPayload {
  replayed: number;
  /** Answers `cursor`: where the next page begins, when there is one. */
  next_cursor?: string;
  /** The topics that have more events, and where to go on; answers `cursors`. */
  next_cursors?: Record<string, string>;
  has_more?: boolean;
}

export interface FragmentPayload {
  frame_id: string;
  original_request_id: string;
  original_type: string;
  index: number;
  count: number;
  /** How long the whole message is, in UTF-8. */
  total_bytes: number;
  sha256: string;
  encoding: typeof FRAGMENT_ENCODING;
  data: string;
}

export const FRAGMENT_ENCODING = "base64";

export const GATEWAY_CAPABILITY = {
  FRAGMENTS: "frame_fragment.v1",
} as const;

export const GATEWAY_LIMIT = {
  /** The largest message that is sent whole; larger ones go in fragments. */
  MESSAGE_BYTES: 256 * 1024,
  LOGICAL_FRAME_BYTES: 16 * 1024 * 1024,
  FRAME_FRAGMENTS: 128,
  /** How many topics one connection hears. */
  TOPICS: 5_000,
} as const;

/** Why the server refuses a message. */
export const GATEWAY_ERROR = {
  UNAUTHENTICATED: "WS_1001_UNAUTHENTICATED",
  /** The token's time is over: a renewed one is welcome. */
  TOKEN_EXPIRED: "WS_1002_TOKEN_EXPIRED",
  /** Malformed, or built too long ago; `details.field` names the field. */
  SCHEMA_INVALID: "WS_1003_SCHEMA_INVALID",
  UNKNOWN_TYPE: "WS_1004_UNKNOWN_TYPE",
  /** `details.topics` names the refused topics. */
  PERMISSION_DENIED: "WS_1005_PERMISSION_DENIED",
  SESSION_REVOKED: "WS_1006_SESSION_REVOKED",
  RATE_LIMITED: "WS_1007_RATE_LIMITED",
  MESSAGE_TOO_LARGE: "WS_1008_MESSAGE_TOO_LARGE",
  FRAGMENT_INVALID: "WS_1009_FRAGMENT_INVALID",
  TOO_MANY_TOPICS: "WS_1010_TOO_MANY_TOPICS",
  INTERNAL: "WS_1011_INTERNAL",
  CURSOR_INVALID: "WS_1013_CURSOR_INVALID",
  /** Events after the cursor are no longer kept; `details` is a `ReplayGapDetails`. */
  REPLAY_GAP: "WS_1014_REPLAY_GAP",
  ORGANIZATION_ACCESS_DENIED: "WS_ORGANIZATION_ACCESS_DENIED",
} as const;

export interface ReplayGapDetails {
  topics: string[];
}

/** Close codes beyond the standard ones. Whoever gets one may come back. */
export const GATEWAY_CLOSE = {
  RESTARTING: 1012,
  TOKEN_EXPIRED: 4401,
  AUTH_TIMEOUT: 4408,
  TOO_SLOW: 4409,
} as const;
