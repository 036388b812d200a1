import { MINUTE, SECOND } from "../core/time.ts";

/** How large a message may be: clients send requests of a few words only. */
export const MESSAGE_BYTES = 64 * 1024;
/** How much may wait to be sent to one client. A slower one is cut off and catches up. */
export const OUTBOUND_BYTES = 16 * 1024 * 1024;
/** Whoever hears more than one message in this time gets the others together at its end. Milliseconds. */
export const PUSH_PAUSE = 50;
export const CHANNELS = 5_000;

/** How often clients are asked for a sign of life: whoever misses two is gone. */
export const PING_EVERY = 15 * SECOND;
export const SWEEP_EVERY = 5 * SECOND;
export const SIGN_IN_TIME = 15 * SECOND;
/** Clients renew their token this long before it runs out: later than the pages themselves would. */
export const RENEWAL_TIME = 2 * MINUTE;

/**
 * How many messages each channel keeps for who comes back after a short interruption. After a longer one, pages load
 * anew.
 */
export const KEPT_PUBLICATIONS = 1_000;
export const KEPT_TIME = 30 * MINUTE;
