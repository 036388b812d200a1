/** How a document stands, as its users see it. */
export const CollabStatus = {
  /** The document isn't connected yet, or was disconnected on purpose. */
  INITIAL: "initial",
  CONNECTING: "connecting",
  SYNCING: "syncing",
  /** Nothing waits to be sent or confirmed, but for what was typed a moment ago. */
  SYNCED: "synced",
  /** In sync, except for edits made here that the server doesn't take, because this person may only read. */
  EDITS_REFUSED: "edits-refused",
  DISCONNECTED: "disconnected",
  /** Closed by the server; only reloading the document leads out of it. */
  FORCE_CLOSED: "force-closed",
} as const;
export type CollabStatus = (typeof CollabStatus)[keyof typeof CollabStatus];

export const CollabConnectionStatus = {
  CONNECTING: "connecting",
  CONNECTED: "connected",
  RECONNECTING: "reconnecting",
  /** Attempts to connect neither succeed nor fail. */
  STUCK_CONNECTING: "stuck-connecting",
  FAILED: "failed",
} as const;
export type CollabConnectionStatus = (typeof CollabConnectionStatus)[keyof typeof CollabConnectionStatus];

const ONLINE: readonly CollabStatus[] = [
  CollabStatus.SYNCING,
  CollabStatus.SYNCED,
  CollabStatus.EDITS_REFUSED,
];

export const isOnline = (status: CollabStatus): boolean => ONLINE.includes(status);
