/** How a document stands, as its users see it. */
export const CollabStatus = {
  /** Not connected yet, or disconnected on purpose. */
  INITIAL: "initial",
  CONNECTING: "connecting",
  SYNCING: "syncing",
  SYNCED: "synced",
  DISCONNECTED: "disconnected",
  /** Closed by the server; only reloading the document leads out of it. */
  FORCE_CLOSED: "force-closed",
} as const;
export type CollabStatus = (typeof CollabStatus)[keyof typeof CollabStatus];

export const CollabConnectionStatus = {
  CONNECTING: "connecting",
  CONNECTED: "connected",
  RECONNECTING: "reconnecting",
  /** Attempts neither succeed nor fail. */
  STUCK_CONNECTING: "stuck-connecting",
  FAILED: "failed",
} as const;
export type CollabConnectionStatus = (typeof CollabConnectionStatus)[keyof typeof CollabConnectionStatus];

export const isOnline = (status: CollabStatus): boolean =>
  status === CollabStatus.SYNCING || status === CollabStatus.SYNCED;

/** Whether it makes sense to offer the user another attempt at once. */
export function canManualReconnect(status: CollabStatus, connection?: CollabConnectionStatus): boolean {
  return (
    connection === CollabConnectionStatus.STUCK_CONNECTING ||
    status === CollabStatus.CONNECTING ||
    status === CollabStatus.DISCONNECTED
  );
}
