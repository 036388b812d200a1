import { type ById, raised, without } from "#src/services/byId.ts";
import type { HostPendingSend } from "../types.ts";
import type { SliceAccess } from "./slice.ts";

export interface ReplyTarget {
  messageId: string;
  preview: string;
}

/** What a checkpoint of the turn will need to know of the moment before it. */
export interface CheckpointPendingContext {
  spaceId: string | null;
  /** The state of the folder before the turn; nothing when it could not be kept. */
  baselineHashPromise: Promise<string | undefined>;
  userLocalMessageId: string;
  userClientMessageId: string;
}

export interface SendingSlice {
  sendInFlightBySessionId: ById<boolean>;
  /** Turns that wait behind the running one, next first. */
  hostPendingSendsBySessionId: ById<readonly HostPendingSend[]>;
  /** A composer clears what it has sent when its number rises. */
  composerClearNonceBySessionId: ById<number>;
  replyTargetBySessionId: ById<ReplyTarget>;
  lastContextSyncFingerprintBySessionId: ById<string>;
  checkpointPendingContextBySessionId: ById<CheckpointPendingContext>;

  setSendInFlight(sessionId: string, isInFlight: boolean): void;
  requestComposerClearAfterSend(sessionId: string): void;
  enqueueHostPendingSend(send: HostPendingSend): void;
  promoteHostPendingSendToFront(sessionId: string, runId: string): void;
  removeHostPendingSend(sessionId: string, runId: string): void;
  setReplyTarget(sessionId: string, target: ReplyTarget): void;
  clearReplyTarget(sessionId: string): void;
  /** Without one, the next context is written whatever it says. */
  setContextFingerprint(sessionId: string, fingerprint: string | null): void;
  setCheckpointPendingContext(sessionId: string, context: CheckpointPendingContext | null): void;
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
    composerClearNonceBySessionId: {},
    replyTargetBySessionId: {},
    lastContextSyncFingerprintBySessionId: {},
    checkpointPendingContextBySessionId: {},

    setSendInFlight: (sessionId, isInFlight) =>
      set(({ sendInFlightBySessionId }) => ({
        sendInFlightBySessionId: withEntry(sendInFlightBySessionId, sessionId, isInFlight || null),
      })),

    requestComposerClearAfterSend: (sessionId) =>
      set(({ composerClearNonceBySessionId }) => ({
        composerClearNonceBySessionId: raised(composerClearNonceBySessionId, sessionId),
      })),

    // the window that sent it and the host both tell of it, in any order
    enqueueHostPendingSend: (send) =>
      changeQueue(send.sessionId, (queue) => {
        const place = queue.findIndex(({ runId }) => runId === send.runId);
        return place < 0 ? [...queue, send] : queue.with(place, { ...queue[place], ...send });
      }),
    promoteHostPendingSendToFront: (sessionId, runId) =>
      changeQueue(sessionId, (queue) => [
        ...queue.filter((send) => send.runId === runId),
        ...queue.filter((send) => send.runId !== runId),
      ]),
    removeHostPendingSend: (sessionId, runId) =>
      changeQueue(sessionId, (queue) => queue.filter((send) => send.runId !== runId)),

    setReplyTarget: (sessionId, target) =>
      set(({ replyTargetBySessionId }) => ({
        replyTargetBySessionId: withEntry(replyTargetBySessionId, sessionId, target),
      })),
    clearReplyTarget: (sessionId) =>
      set(({ replyTargetBySessionId }) => ({
        replyTargetBySessionId: without(replyTargetBySessionId, sessionId),
      })),

    setContextFingerprint: (sessionId, fingerprint) =>
      set(({ lastContextSyncFingerprintBySessionId: known }) => ({
        lastContextSyncFingerprintBySessionId: withEntry(known, sessionId, fingerprint),
      })),
    setCheckpointPendingContext: (sessionId, context) =>
      set(({ checkpointPendingContextBySessionId: known }) => ({
        checkpointPendingContextBySessionId: withEntry(known, sessionId, context),
      })),
  };
}

/** Null takes the entry out. */
const withEntry = <Value>(map: ById<Value>, id: string, value: Value | null): ById<Value> =>
  value === null ? without(map, id) : { ...map, [id]: value };
