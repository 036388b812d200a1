export const HEARTBEAT_MS = 30_000;
/** Three heartbeats: whoever missed them all is gone, though the server may not have noticed. */
export const AWARENESS_STALE_MS = 90_000;

/** From how many updates on the local copy's are put together, which keeps the next opening fast. */
export const COMPACT_FROM = 300;
/** How long to wait before a copy is deleted, as another window may hold it open. */
export const BLOCKED_DELETION_MS = 3_000;

/**
 * A window that starts a document over deletes the copy of all windows. By then the others know whether their
 * own content is to be dropped, too.
 */
export const NEW_COPY_DELAY_MS = 5_000;

/** Noting what the server has reads the whole document: once a pause is enough. */
export const CONFIRMED_NOTE_DELAY_MS = 2_000;

/** Edits are usually confirmed within milliseconds: only what waits longer is worth a word. */
export const CONFIRMATION_MS = 1_000;
/** How long after the last confirmation the user reads that all is saved. Between two letters it would only flicker. */
export const TYPING_PAUSE_MS = 500;

/** How often a connection is built anew with one token: another refusal of the same one says nothing new. */
export const AUTH_REBUILD_LIMIT = 1;
export const SHUTDOWN_NOTICE_MS = 10_000;
export const LONG_OFFLINE_MS = 30 * 60_000;

/** An attempt that neither succeeds nor fails for this long is stuck. */
export const WATCHDOG_MS = 15_000;

/** A server that says nothing for so long is gone: everybody's presence is told more often than that. */
export const SERVER_SILENCE_MS = 30_000;
/**
 * How long both sides may take to level documents: a large one is a single message, and slow links take long over it.
 */
export const SERVER_SILENCE_AT_FIRST_MS = 120_000;

/** Between the attempts to come back. A backend on the same machine is up again soon. */
export const RECONNECTION = { delay: 500, minDelay: 500, factor: 1.5, maxDelay: 10_000, jitter: true };

export const RELEASE_DELAY_MS = 3_000;
export const TOKEN_RETRY_MS = 5_000;
/** So long without live collaboration, though the backend answers otherwise, and documents are saved the older way. */
export const DISCONNECT_LIMIT_MS = 60_000;
