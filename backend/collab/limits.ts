import { MINUTE, SECOND } from "../core/time.ts";

/** A whole document has to fit into one message of a first synchronisation. */
export const DOCUMENT_BYTES = 12 * 1024 * 1024;
export const MESSAGE_BYTES = 16 * 1024 * 1024;

/** When the areas work out what follows from the edits, such as a preview. */
export const PAUSE_AFTER = { lastEdit: 5 * SECOND, firstEdit: MINUTE };

/**
 * Every edit is stored at once. So many of them become one state, which takes up to 50 ms; fewer only once everybody
 * has left.
 */
export const COMPACT_AFTER_EDITS = 1000;

/** How soon a fallen role, a token that runs out or a full disk is noticed. */
export const REVIEW_EVERY = 2 * SECOND;

/** Clients are asked for a renewed token this long before theirs runs out, and have as long to send it. */
export const RENEWAL_TIME = MINUTE;

/** Windows in the background speak rarely, but their browser answers pings, if need be after a large document. */
export const PING_EVERY = 20 * SECOND;
export const SILENCE_TIME = 2 * MINUTE;
