/** The size below which asking for an instant hit costs more than sending the file. */
export const MIN_HASHED_BYTES = 64 * 1024;
/** Up to here the browser hashes a file at one go; larger ones are read in pieces. */
export const WHOLE_HASH_LIMIT = 32 * 1024 * 1024;
/** How much is hashed in one go: small enough that it never holds up typing. */
export const HASH_PIECE_BYTES = 1024 * 1024;

/** A line slower than this counts as broken. */
export const SLOWEST_BYTES_PER_SECOND = 32 * 1024;
export const TRANSFER_GRACE_MS = 60_000;
/** How long an upload address lasts when the backend doesn't say. */
export const PRESIGN_LIFETIME_MS = 15 * 60_000;

export const RETRY_DELAY_MS = 1_000;
/** How much of a storage's refusal is worth showing. */
export const SHOWN_BODY_LENGTH = 500;

/** The backend forgets a transfer that nobody has confirmed by then. */
export const PENDING_LIFE_MS = 7 * 24 * 3_600_000;
export const PENDING_RETRY_MS = 60_000;
