/** A run must not wait long to learn that its messages are up to date: the backend is near, or away. */
export const HEAD_TIMEOUT_MS = 3_000;
/** How long a page of a long conversation may take, also over a slow line. */
export const PAGE_TIMEOUT_MS = 30_000;
export const PAGE_SIZE = 200;
/** The pauses between two tries to bring the backend what it lacks. */
export const RETRY_DELAYS_MS = [1_000, 2_000, 5_000, 15_000, 30_000];
/** How long the last messages may take when the host ends; the rest goes with the next start. */
export const FAREWELL_MS = 1_000;
/** The start has more urgent things to do. */
export const CLEANING_AFTER_MS = 60_000;
/** What was deleted by mistake, or is missing in a backend that was put back to an older state, can be saved so long. */
export const KEEP_DELETED_MS = 7 * 24 * 60 * 60 * 1000;
/** So often the backend hears of a run that has nothing new to tell. */
export const REPEAT_RUNS_MS = 30_000;
