/** Raised on the window whenever a document's connection was found stuck. */
export const STUCK_CONNECTING_EVENT = "norvane:collab-stuck-connecting";

export interface StuckConnectingDetail {
  documentName: string;
  /** How often in a row. */
  watchdogTriggerCount: number;
}

export function announceStuckConnection(detail: StuckConnectingDetail): void {
  globalThis.window?.dispatchEvent(new CustomEvent(STUCK_CONNECTING_EVENT, { detail }));
}
