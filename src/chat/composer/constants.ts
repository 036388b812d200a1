/** Longer texts are better sent as a file, which the agent reads piece by piece. */
export const MAX_MESSAGE_LENGTH = 100_000;
/** From how many letters on the composer counts along. */
export const COUNTED_LENGTH = 500;
/** Presses that follow each other so quickly mean the same. */
export const DOUBLE_PRESS_MS = 800;
