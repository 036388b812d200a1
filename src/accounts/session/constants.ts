/** A token that lasts no longer than this is renewed before the window starts to work with it. */
export const RENEW_BEFORE_EXPIRY_MINUTES = 5;

/** How long the window waits for a new token: without a network it opens all the same. */
export const RENEWAL_PATIENCE_MS = 2_000;

/** However the host does, nobody waits longer for a step of the sign-out. */
export const SIGN_OUT_STEP_LIMIT_MS = 3_000;

/** The first screen after a sign-in waits so long for the language that the user has chosen elsewhere. */
export const LANGUAGE_PATIENCE_MS = 1_000;
