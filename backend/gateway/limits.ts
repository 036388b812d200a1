import { DAY, HOUR, MINUTE, SECOND } from "../core/time.ts";

/** Events kept of each topic. Whoever missed more loads the topic's content anew. */
export const KEPT_EVENTS = 10_000;
export const KEPT_TIME = 7 * DAY;
/**
 * How much is kept of all topics together: some 600,000 events, or the answers of 60 long conversations with agents.
 */
export const KEPT_BYTES = 256 * 1024 * 1024;
/** Events of a topic after which it is worth looking for old ones to drop. */
export const TRIM_EVERY = 1_000;

/**
 * When old events are looked for first: once the windows have had their first answers. After that it is done now and
 * then.
 */
export const FIRST_CLEANING_AFTER = 30 * SECOND;
export const CLEANING_EVERY = HOUR;
/**
 * Most events that are dropped in one step: nobody notices so many, nor the pause in which everybody else is served.
 */
export const DROPPED_AT_ONCE = 500;
export const MEASURED_AT_ONCE = 2_000;
export const CLEANING_PAUSE = 10;

/**
 * How many events one page of a replay has: the next request leaves room for other clients in between, and a slow link
 * carries it before the client gives up waiting.
 */
export const PAGE_EVENTS = 2_000;
export const PAGE_BYTES = 1024 * 1024;
/** Read from the disk at once: single events can be large, and all but one page of them would be read in vain. */
export const EVENTS_READ_AT_ONCE = 20;

/** How long a client may take to sign in: long enough to renew an expired token in between. */
export const AUTH_TIME = 30 * SECOND;
/** After how long a silent client is gone: clients speak at least every 20 seconds. */
export const SILENCE_TIME = 90 * SECOND;
export const SWEEP_EVERY = 5 * SECOND;
/** How old a message may be, from being built to being read. More means that it slept with its machine. */
export const MESSAGE_AGE = 2 * MINUTE;

export const MESSAGES_PER_SECOND = 200;
export const MESSAGE_BURST = 2_000;

/** How much may wait to be sent to one client. A slower one is cut off and catches up. */
export const OUTBOUND_BYTES = 64 * 1024 * 1024;

export const OPEN_FRAMES = 4;
export const FRAME_TIME = 30 * SECOND;
