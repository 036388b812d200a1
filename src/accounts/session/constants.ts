/** A token that lasts no longer than this is renewed before the window starts to work with it. */
export const RENEW_BEFORE_EXPIRY_MINUTES = 5;

/** However the host does, nobody waits longer for a step of the sign-out. */
export const SIGN_OUT_STEP_LIMIT_MS = 3_000;
