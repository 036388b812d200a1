/** What the client does unless its owner says otherwise. */
export const CLIENT_DEFAULTS = {
  connectTimeoutMs: 10_000,
  requestTimeoutMs: 30_000,
  /** Half of it without a word from the server makes the client ask; as long without an answer ends the link. */
  idleTimeoutMs: 10_000,
  healthCheckIntervalMs: 2_000,
  /** How often the client makes itself heard: below what proxies and routers allow a silent connection. */
  outboundPingIntervalMs: 20_000,
  reconnectMinDelayMs: 500,
  reconnectMaxDelayMs: 30_000,
  reconnectFactor: 2,
  maxOutboundMessageBytes: 0,
  catchupBufferLimitPerTopic: 20_000,
  tokenRevalidateIntervalMs: 0,
  emitTicks: false,
} as const;

/** Pages that one catch-up may take; a server that never comes to an end is not followed further. */
export const RESUME_PAGE_LIMIT = 1_000;
/** Leaves the window free for other work between the pages of a resume that nobody waits for. */
export const RESUME_PAGE_DELAY_MS = 50;
/** How many events are remembered so as not to be told twice: well above those that the server keeps of one topic. */
export const CATCHUP_DEDUP_WINDOW = 50_000;
export const RECENT_EVENT_ID_LIMIT = 5_000;
/** Remembered, so that one which always comes damaged doesn't end every connection. */
export const DAMAGED_FRAMES = 20;

/** Over how long windows spread their answers: when the server hints at missed events it tells all of them at once. */
export const RESUME_HINT_SPREAD_MS = 2_000;

/**
 * A window that was reloaded has subscribed again by then to what it showed before. Topics that come later are
 * opened afresh, with content that has just been loaded.
 */
export const KEPT_PLACE_MS = 60_000;

/** How long after its first connection a new window needs no longer to hear the topics of what it shows. */
export const LOADING_MS = 5_000;

/** Released events are handed on in slices of this length, so that the window still draws in between. */
export const RELEASE_SLICE_MS = 8;

/** How often a screen's topic is tried. After the last time the subscription waits for the next connection. */
export const TOPIC_RETRY = { limit: 8, baseDelayMs: 1_000, maxDelayMs: 30_000 } as const;
export const DELIVERED_EVENT_IDS = 1_000;

export const PRESENCE_HEARTBEAT_MS = 30_000;
export const PRESENCE_PROBE = { delayMs: 2_000, limit: 10 } as const;
