/** Pieces of one block that arrive faster than this go out together: a screen can't show more. */
export const JOIN_MS = 30;
/** A window takes a session for stalled after two minutes without a word. */
export const HEARTBEAT_MS = 15_000;
/** A window that reads so slowly loses events, and is told to load the messages anew once it has caught up. */
export const MAX_UNSENT_BYTES = 8 * 1024 * 1024;
export const CAUGHT_UP_BYTES = 256 * 1024;
export const CATCH_UP_CHECK_MS = 250;
/** How long whoever stops a run waits for its end. */
export const ABORT_PATIENCE_MS = 5_000;
/** A turn's end is told when the backend has its messages, or doesn't take them. */
export const SYNC_PATIENCE_MS = 5_000;
/** What an answer has brought so far is kept so often: a crash costs no more than somebody can have read since. */
export const KEEP_PARTIAL_MS = 200;
/** A half-written answer of so many characters takes noticeable time to store. */
export const LARGE_PARTIAL = 64 * 1024;
export const KEEP_LARGE_PARTIAL_MS = 1_000;
/**
 * How many subagents of one conversation work at once. More would only take each other's time: most services answer few
 * requests at once.
 */
export const MAX_SUBAGENTS_AT_WORK = 3;
/** How many subagents one message of the person may start, with those that subagents start themselves. */
export const MAX_SUBAGENTS = 20;
/** How far each subagent may go before it has to end. */
export const SUBAGENT_LIMITS = { steps: 50, tokens: 300_000, ms: 30 * 60_000 };
/** How often windows hear how far a subagent is. */
export const SUBAGENT_PROGRESS_MS = 500;
/** How many characters are taken of what a subagent says in the end. */
export const MAX_SUBAGENT_ANSWER = 8_000;
