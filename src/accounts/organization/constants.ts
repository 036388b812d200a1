/** Selecting the organisation that one is in asks the server again only after this time. */
export const RECENT_SELECTION_TTL_MS = 30_000;

export const MAX_LIST_RETRIES = 3;
export const FIRST_LIST_RETRY_MS = 2_000;
export const LAST_LIST_RETRY_MS = 8_000;
