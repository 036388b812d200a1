import { IM_DISCONNECT, IM_ERROR } from "#protocol/im.ts";

/** A short interruption should not make everybody in a member list look away. */
export const PRESENCE_RESET_MS = 3_000;

/** The client tries again by itself for ever; after so many attempts the user should know, and may help. */
export const HOPEFUL_ATTEMPTS = 5;

/** The longest wait between two attempts. */
export const MAX_RECONNECT_DELAY_MS = 10_000;

/** Between two renewals of a token that the server refuses, or that can't be renewed now. */
export const RENEWAL_RETRY_MS = 10_000;

/** The code of the protocol's client for having no token to sign in with. */
const CLIENT_UNAUTHORIZED = 1;

/** Reasons of a refusal that another token may help against. */
export const AUTH_FAILURE_CODES: readonly number[] = [
  CLIENT_UNAUTHORIZED,
  IM_ERROR.UNAUTHORIZED.code,
  IM_ERROR.TOKEN_EXPIRED.code,
  IM_DISCONNECT.INVALID_TOKEN.code,
];
