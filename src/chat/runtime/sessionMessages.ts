import { create } from "zustand";
import { singleFlight } from "#src/services/flow.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";

/** How long what a session shows counts as what the server has. */
const FRESH_MS = 30_000;

interface FreshnessState {
  syncedAt: Readonly<Record<string, number>>;
  /** Whether the session's messages are due to be fetched again. */
  isStale(sessionId: string, ttlMs?: number): boolean;
}

export const useSessionFreshnessStore = create<FreshnessState>()((_set, get) => ({
  syncedAt: {},
  isStale: (sessionId, ttlMs = FRESH_MS) => Date.now() - (get().syncedAt[sessionId] ?? 0) > ttlMs,
}));

registerStoreReset("session-freshness", useSessionFreshnessStore);

export interface ReconcileOptions {
  /** Whether to load also when the session counts as fresh. */
  force?: boolean;
  retry?: boolean;
  ttlMs?: number;
  silentOnError?: boolean;
  reason?: string;
}

interface ReconcileResult {
  newCount: number;
  changed: boolean;
}

const UNCHANGED: ReconcileResult = { newCount: 0, changed: false };

const runs = singleFlight<ReconcileResult>();
let fetchMessages: ((sessionId: string) => Promise<ReconcileResult>) | undefined;

/** The messages' store says how it brings a session level with the server. */
export function setSessionMessageSource(source: (sessionId: string) => Promise<ReconcileResult>): void {
  fetchMessages = source;
}

/**
 * Brings a session's messages level with the server. Calls for one session share a run, but for a forced one: the run
 * under way may have begun before what its caller knows of.
 */
export async function reconcileSessionMessages(
  sessionId: string,
  { force = false, retry = false, ttlMs, silentOnError = false }: ReconcileOptions = {},
): Promise<ReconcileResult> {
  if (!force && !useSessionFreshnessStore.getState().isStale(sessionId, ttlMs)) return UNCHANGED;
  try {
    return await runs[force ? "runAnew" : "run"](sessionId, () => reconcile(sessionId, retry));
  } catch (error) {
    if (silentOnError) return UNCHANGED;
    throw error;
  }
}

async function reconcile(sessionId: string, retry: boolean): Promise<ReconcileResult> {
  if (!fetchMessages) throw new Error("No chat messages on this page");
  const isSameAccount = watchAccount();
  const result = await fetchMessages(sessionId).catch((error) => {
    if (!retry) throw error;
    return fetchMessages!(sessionId);
  });
  if (!isSameAccount()) return UNCHANGED;
  useSessionFreshnessStore.setState(({ syncedAt }) => ({
    syncedAt: { ...syncedAt, [sessionId]: Date.now() },
  }));
  return result;
}
