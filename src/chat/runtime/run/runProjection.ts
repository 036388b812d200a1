/*
 * Merges what server, engine and reconciliation say into a session's projection. Each update goes
 * through applyUpdate, which gives a changed copy or null; busy is then worked out afresh from
 * that copy. The server's state and the engine's local fields are kept side by side, and while a
 * local status is set it decides busy. takesOver settles when a server state clears the local
 * fields, after which the server's state decides.
 */
import {
  ACTIVE_RUN_STATUSES,
  ENDED_RUN_STATUSES,
  isActiveRun,
  isNewerRunState,
  type RunState,
} from "#protocol/api/chat.ts";
import { isRecord } from "#src/bridge/values.ts";
import type { RunProjection } from "../types.ts";

/**
 * Server, engine and reconciliation tell of a session's run in any order. Their words are merged into one record; its
 * `busy` decides whether the session works.
 */
export type RunUpdate = { now: number } & (
  | { kind: "server-event" | "server-snapshot"; runState: RunState | null }
  | {
      kind: "runtime-sync";
      runId: string | null;
      status: "queued" | "running" | "completed";
      seq: number;
      queuedRunIds: readonly string[];
    }
  | { kind: "reconcile"; runId: string | null; busy: boolean; queuedRunIds: readonly string[] }
  /** This computer's engine knows nothing of the session any more: the server's word counts. */
  | { kind: "forgotten" }
);

/** Answers the given projection itself when nothing changes. */
export function reduceRunProjection(
  projection: RunProjection | undefined,
  update: RunUpdate,
): RunProjection | undefined {
  // The result can stay undefined: a first runtime-sync with seq -1 does not exceed the empty
  // projection's -1.
  const changed = applyUpdate(projection ?? emptyProjection(update), update);
  return changed ? { ...changed, lastSyncAt: update.now, busy: isBusy(changed) } : projection;
}

function applyUpdate(base: RunProjection, update: RunUpdate): RunProjection | null {
  switch (update.kind) {
    case "server-event":
    case "server-snapshot":
      return update.runState
        ? withServerState(base, update.runState, update.kind)
        : withoutRun(base, update.kind);
    case "runtime-sync":
      // Repeated and late messages are dropped: after seq 4, a 3 or another 4 changes nothing,
      // while a first seq of 0 passes the initial -1.
      if (update.seq <= base.runtimeSyncSeq) return null;
      return {
        ...base,
        source: "runtime-sync",
        localStatus: update.status,
        localRunId: update.runId,
        queuedRunIds: update.queuedRunIds,
        runtimeBusy: update.status !== "completed",
        runtimeSyncSeq: update.seq,
      };
    // runtimeSyncSeq is carried over, so engine messages older than the last one heard stay
    // refused after this. A busy answer with ["r2"] waiting gives "queued", one with an empty
    // queue "running".
    case "reconcile":
      return {
        ...base,
        source: "reconcile",
        localStatus: !update.busy ? "completed" : update.queuedRunIds.length > 0 ? "queued" : "running",
        localRunId: update.runId,
        queuedRunIds: update.queuedRunIds,
        runtimeBusy: update.busy,
      };
    case "forgotten":
      return {
        ...base,
        source: "reconcile",
        localStatus: null,
        localRunId: null,
        queuedRunIds: [],
        runtimeBusy: null,
      };
  }
}

/**
 * A null run state counts as the first word alone. It never clears a run that the server has told
 * of, nor the engine's status.
 */
function withoutRun(base: RunProjection, source: "server-event" | "server-snapshot"): RunProjection | null {
  if (base.authoritativeRunState || base.hasServerSnapshot) return null;
  return { ...base, hasServerSnapshot: true, source: base.localStatus ? base.source : source };
}

function withServerState(
  base: RunProjection,
  state: RunState,
  source: "server-event" | "server-snapshot",
): RunProjection | null {
  if (base.authoritativeRunState && !isNewerRunState(state, base.authoritativeRunState)) return null;
  // The server's state is stored even when the engine's word holds, so that it can decide once the
  // local fields are cleared.
  const told = { ...base, hasServerSnapshot: true, authoritativeRunState: state };
  if (takesOver(base, state, source))
    return { ...told, source, localStatus: null, localRunId: null, queuedRunIds: [], runtimeBusy: false };
  return { ...told, source: base.localStatus ? base.source : source };
}

/** Whether the server's word replaces what this computer's engine said. */
function takesOver(
  base: RunProjection,
  state: RunState,
  source: "server-event" | "server-snapshot",
): boolean {
  const held = base.authoritativeRunState;
  // Without a held state nothing is advanced, so a first snapshot never clears the local fields.
  const isAdvanced = held !== null && state.sequence > held.sequence;
  if (source === "server-snapshot" && !isAdvanced) return false;
  const isOfLocalRun = base.localRunId === state.run_id;
  // On the same sequence, word of another run leaves this computer's run in place.
  if (held && !isAdvanced && base.localRunId && !isOfLocalRun) return false;
  // it comes from the same engine by a longer way: what the engine itself has said holds
  if (isOfLocalRun && base.localStatus && (base.runtimeBusy || isActiveRun(state))) return false;
  // Reached with a local status but no local run id. After an idle answer with runId null, a held
  // sequence 1 and a newer "running" of sequence 1 leave the session at rest; sequence 2 takes
  // over.
  if (isActiveRun(state) && held && !isAdvanced && base.localStatus === "completed") return false;
  // An interruption on the same sequence leaves the local fields alone once the engine is known to
  // rest.
  return !(state.status === "interrupted" && !isAdvanced && base.runtimeBusy === false);
}

const isBusy = ({ localStatus, authoritativeRunState }: RunProjection) =>
  localStatus
    ? localStatus !== "completed"
    : authoritativeRunState !== null && isActiveRun(authoritativeRunState);

/**
 * With runtimeBusy null the engine has not spoken, which takesOver tells apart from false, an
 * engine at rest.
 */
function emptyProjection({ kind, now }: RunUpdate): RunProjection {
  return {
    source: kind === "forgotten" ? "reconcile" : kind,
    lastSyncAt: now,
    hasServerSnapshot: false,
    authoritativeRunState: null,
    localStatus: null,
    localRunId: null,
    queuedRunIds: [],
    runtimeBusy: null,
    runtimeSyncSeq: -1,
    busy: false,
  };
}

const STATUSES: readonly string[] = [...ACTIVE_RUN_STATUSES, ...ENDED_RUN_STATUSES];
const COUNTS = ["sequence", "revision", "queue_depth"];
const TEXTS = ["started_at", "ended_at", "stop_reason", "error_class", "waiting_interaction_id"];

/**
 * The value comes as unknown, so each field is checked before the type is claimed. The listed
 * texts may be missing or null; the counts must be whole and not negative, so 1.5 and -1 fail.
 */
export function isValidRunState(value: unknown): value is RunState {
  if (!isRecord(value)) return false;
  const { run_id, status, state_changed_at } = value;
  const isText = (text: unknown) => typeof text === "string" && text !== "";
  return (
    isText(run_id) &&
    isText(state_changed_at) &&
    STATUSES.includes(status as string) &&
    COUNTS.every((name) => Number.isSafeInteger(value[name]) && Number(value[name]) >= 0) &&
    TEXTS.every((name) => value[name] == null || typeof value[name] === "string")
  );
}
