/** A busy machine needs its time; a test that hangs is found all the same. */
export const TEST_TIMEOUT_MS = 30_000;

/** How long a test waits for something to happen. */
export const PATIENCE_MS = TEST_TIMEOUT_MS / 2;
