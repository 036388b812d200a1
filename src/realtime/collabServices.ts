import type { TFunction } from "i18next";
import { create } from "zustand";
import { CollabCloseCode } from "#protocol/collab.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import type { CollabProviderState } from "./collab/state.ts";
import { CollabConnectionStatus, CollabStatus } from "./collabStatus.ts";

/** How the open collaborative documents stand, for screens that know nothing else of them. */

export type CollabServiceTone = "muted" | "success" | "warning" | "destructive";

export interface CollabService {
  tone: CollabServiceTone;
  textKey: TextKey;
}

/** All services of a document in one: the worst speaks for the others. */
export interface CollabServiceSummary {
  tone: CollabServiceTone;
  detail: string;
}

interface CollabServicesState {
  /** The services by document key. */
  services: Readonly<Record<string, CollabService>>;
  /** Where people edit without the live connection: that counts more than how it is doing. */
  fallbacks: Readonly<Record<string, CollabService>>;
}

export const useCollabServicesStore = create<CollabServicesState>()(() => ({ services: {}, fallbacks: {} }));

/** The editor saves by requests meanwhile; with null it no longer does. */
export function reportCollabFallback(documentKey: string, textKey: TextKey | null): void {
  useCollabServicesStore.setState((state) => {
    if (state.fallbacks[documentKey]?.textKey === (textKey ?? undefined)) return state;
    const { [documentKey]: _before, ...others } = state.fallbacks;
    const service = textKey && { tone: "warning" as const, textKey };
    return { fallbacks: service ? { ...others, [documentKey]: service } : others };
  });
}

export function reportCollabService(documentKey: string, service: CollabService | null): void {
  useCollabServicesStore.setState((state) => {
    if (state.services[documentKey]?.textKey === service?.textKey) return state;
    const { [documentKey]: _before, ...others } = state.services;
    return { services: service ? { ...others, [documentKey]: service } : others };
  });
}

const SEVERITY: readonly CollabServiceTone[] = ["muted", "success", "warning", "destructive"];

/** How the shared documents stand as a whole; nothing while none is open. */
export function summarizeCollabServices(
  { services, fallbacks }: CollabServicesState,
  translate: TFunction,
): CollabServiceSummary | null {
  const [worst] = Object.values({ ...services, ...fallbacks }).sort(
    (one, other) => SEVERITY.indexOf(other.tone) - SEVERITY.indexOf(one.tone),
  );
  return worst ? { tone: worst.tone, detail: translate(worst.textKey) } : null;
}

const BY_STATUS: Record<CollabStatus, CollabService> = {
  [CollabStatus.INITIAL]: { tone: "muted", textKey: "common:collab.statusInitial" },
  [CollabStatus.CONNECTING]: { tone: "warning", textKey: "common:collab.statusConnecting" },
  [CollabStatus.SYNCING]: { tone: "warning", textKey: "common:collab.statusSyncing" },
  [CollabStatus.SYNCED]: { tone: "success", textKey: "common:collab.statusSynced" },
  [CollabStatus.EDITS_REFUSED]: { tone: "destructive", textKey: "common:collab.statusEditsRefused" },
  [CollabStatus.DISCONNECTED]: { tone: "destructive", textKey: "common:collab.statusDisconnected" },
  [CollabStatus.FORCE_CLOSED]: { tone: "destructive", textKey: "common:collab.statusForceClosed" },
};

const STUCK: CollabService = { tone: "destructive", textKey: "common:ws.serviceCollabStuckConnecting" };

const TOLD_BY_PANES: readonly unknown[] = [
  CollabCloseCode.DOCUMENT_NOT_FOUND,
  CollabCloseCode.PERMISSION_CHANGED,
  CollabCloseCode.PERMISSION_DENIED,
];

/**
 * Nothing of a document that was deleted, or that the person may not read any more: that is no trouble of the
 * connection, and its pane tells who still looks at it.
 */
export function describeCollabService({
  status,
  connectionStatus,
  forceCloseMessage,
}: Pick<CollabProviderState, "status" | "connectionStatus" | "forceCloseMessage">): CollabService | null {
  if (TOLD_BY_PANES.includes(forceCloseMessage?.code)) return null;
  return connectionStatus === CollabConnectionStatus.STUCK_CONNECTING ? STUCK : BY_STATUS[status];
}
