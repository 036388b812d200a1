import { type ById, without } from "#src/services/byId.ts";
import type { HostPendingSend } from "../types.ts";
import type { SliceAccess } from "./slice.ts";

export interface SendingSlice {
  sendInFlightBySessionId: ById<boolean>;
  /** Turns that wait behind the running one, next first. */
  hostPendingSendsBySessionId: ById<readonly HostPendingSend[]>;
  lastContextSyncFingerprintBySessionId: ById<string>;

  setSendInFlight(sessionId: string, isInFlight: boolean): void;
  enqueueHostPendingSend(send: HostPendingSend): void;
  removeHostPendingSend(sessionId: string, runId: string): void;
  /** Keeps those of the waiting turns that still wait. */
  keepHostPendingSends(sessionId: string, runIds: readonly string[]): void;
  /** Notes which context was written last. Without a mark, the next one is written whatever it says. */
  setContextFingerprint(sessionId: string, fingerprint: string | null): void;
}

export function sendingSlice({ set }: SliceAccess): SendingSlice {
  const changeQueue = (
    sessionId: string,
    change: (queue: readonly HostPendingSend[]) => readonly HostPendingSend[],
  ) =>
    set((state) => {
      const before = state.hostPendingSendsBySessionId[sessionId] ?? [];
      const queue = change(before);
      if (queue.length === before.length && queue.every((send, place) => send === before[place]))
        return state;
      const others = without(state.hostPendingSendsBySessionId, sessionId);
      return { hostPendingSendsBySessionId: queue.length > 0 ? { ...others, [sessionId]: queue } : others };
    });

  return {
    sendInFlightBySessionId: {},
    hostPendingSendsBySessionId: {},
    lastContextSyncFingerprintBySessionId: {},

    setSendInFlight: (sessionId, isInFlight) =>
      set(({ sendInFlightBySessionId }) => ({
        sendInFlightBySessionId: withEntry(sendInFlightBySessionId, sessionId, isInFlight || null),
      })),

    // the window that sent it and the host both tell of it, in any order
    enqueueHostPendingSend: (send) =>
      changeQueue(send.sessionId, (queue) => {
        const place = queue.findIndex(({ runId }) => runId === send.runId);
        return place < 0 ? [...queue, send] : queue.with(place, { ...queue[place], ...send });
      }),
    removeHostPendingSend: (sessionId, runId) =>
      changeQueue(sessionId, (queue) => queue.filter((send) => send.runId !== runId)),
    keepHostPendingSends: (sessionId, runIds) =>
      changeQueue(sessionId, (queue) => queue.filter(({ runId }) => runIds.includes(runId))),

    setContextFingerprint: (sessionId, fingerprint) =>
      set(({ lastContextSyncFingerprintBySessionId: known }) => ({
        lastContextSyncFingerprintBySessionId: withEntry(known, sessionId, fingerprint),
      })),
  };
}

/** The same map with another entry; null takes the entry out. */
const withEntry = <Value>(map: ById<Value>, id: string, value: Value | null): ById<Value> =>
  value === null ? without(map, id) : { ...map, [id]: value };
