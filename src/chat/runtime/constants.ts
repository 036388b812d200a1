/** The engine is heard every 15 seconds while it works, also when it only waits. */
export const SILENCE_MS = 60_000;
export const SILENCE_CHECK_MS = 15_000;

/** A message is sent even if the host takes longer to say that this window hears the answer. */
export const WATCH_PATIENCE_MS = 1_500;
export const FIRST_WATCH_RETRY_MS = 250;
export const LAST_WATCH_RETRY_MS = 5_000;

/** How often a run's state is asked for at most, as several callers may wonder at once. */
export const RUN_CHECK_INTERVAL_MS = 5_000;

/** How many attachments one message takes. */
export const MAX_ATTACHMENTS = 10;

/** Models see no more of a larger picture, and some services refuse one of more than 5 MB. */
export const MAX_PICTURE_SIDE = 2_048;
export const MAX_PICTURE_BYTES = 4 * 1024 * 1024;
export const PICTURE_QUALITY = 0.9;

/**
 * What a drag carries: something that an agent can be pointed to, a file of a message, a drawing, or several things.
 * dragData.ts reads them.
 */
export const CONTEXT_DRAG_TYPE = "application/x-norvane-context";
export const ATTACHMENT_DRAG_TYPE = "application/x-norvane-attachment";
export const DRAWING_DRAG_TYPE = "application/x-norvane-drawing";
export const SELECTION_DRAG_TYPE = "application/x-norvane-selection";
