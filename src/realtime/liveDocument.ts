import { CollabCloseCode } from "#protocol/collab.ts";
import { ApiError } from "#src/services/api.ts";
import { withTimeout } from "#src/services/flow.ts";
import type { CollabProvider } from "./collab/provider.ts";
import type { CollabProviderState } from "./collab/state.ts";
import { CollabStatus } from "./collabStatus.ts";
import { resolveCollabSyncMode } from "./collab/syncMode.ts";

/** What editors ask of the live connection of the document that they show. */

export { isOnline } from "./collabStatus.ts";

/** Whether both sides have everything, but for edits that the server refuses. */
export const isLevelWith = (status: CollabStatus): boolean =>
  status === CollabStatus.SYNCED || status === CollabStatus.EDITS_REFUSED;

/** The connection stays closed though the server answers: edits have to go by requests. */
export function hasToGiveWay(
  { status, forceCloseMessage, watchdogTriggerCount }: CollabProviderState,
  disconnectTimedOut: boolean,
): boolean {
  const sync = resolveCollabSyncMode({
    providerConfigured: true,
    status,
    forceCloseCode: forceCloseMessage?.code,
    disconnectTimedOut,
    watchdogTriggerCount,
  });
  return sync.mode === "legacy" && sync.reason !== "permission_denied";
}

/** Settles once everything edited so far is on the server's disk. */
export async function allConfirmed(provider: CollabProvider): Promise<void> {
  const isDone = () =>
    provider.getState().status === CollabStatus.SYNCED &&
    !provider.hasUnsyncedEdits() &&
    !provider.getState().storeFailed;
  if (isDone()) return;
  const { promise, resolve } = Promise.withResolvers<void>();
  const end = provider.subscribe(() => {
    if (isDone()) resolve();
  });
  await promise.finally(end);
}

/**
 * Waits until the server has all of the document, and fails when that takes longer than this. Nothing settles before
 * there is a road to it.
 */
export async function settlesWithin(ms: number, settling: Promise<void> | undefined): Promise<void> {
  const late = Symbol("late");
  if ((await withTimeout(settling ?? new Promise<void>(() => {}), ms, late)) === late)
    throw new Error("the server doesn't have all of it yet");
}

export type ClosedStatus = "gone" | "denied" | "refused" | "failed";

/** What keeps a resource from opening, by the answer to a request. */
export function statusAfter(error: unknown): ClosedStatus {
  const status = error instanceof ApiError ? error.status : 0;
  if (status === 404) return "gone";
  return status === 403 ? "denied" : "failed";
}

/** The same for one that the server closed. */
export function statusAfterClose(code: number): ClosedStatus {
  if (code === CollabCloseCode.DOCUMENT_NOT_FOUND) return "gone";
  const isDenied = code === CollabCloseCode.PERMISSION_CHANGED || code === CollabCloseCode.PERMISSION_DENIED;
  return isDenied ? "denied" : "refused";
}
