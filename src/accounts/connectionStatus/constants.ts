/** Shorter interruptions mend themselves before anybody could read about them. */
export const SETTLE_MS = 1_000;

/** A window that has just opened may take this long to connect before it is worth a word. */
export const START_GRACE_MS = 8_000;

/** The messages follow the network and the gateway: what mends itself in between is no news. */
export const IM_GRACE_MS = 4_000;

/** After how many vain attempts to renew the sign-in it is better to sign in again. */
export const VAIN_RENEWALS_LIMIT = 2;

/**
 * How long to check the organisations: on a bad network the answer may take far longer than the user wants to wait for
 * a reconnect.
 */
export const ORGANIZATION_CHECK_MS = 3_000;
