import type { EngineStreamMessage } from "#protocol/agent/events.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { norvane, onHostBack } from "#src/bridge/host.ts";
import { messageOf, strings } from "#src/bridge/values.ts";
import { delay, withTimeout } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import {
  FIRST_WATCH_RETRY_MS,
  LAST_WATCH_RETRY_MS,
  SILENCE_CHECK_MS,
  SILENCE_MS,
  WATCH_PATIENCE_MS,
} from "./constants.ts";
import { belongsElsewhere, hearElsewhere } from "./elsewhere.ts";
import { handleAgentEvent } from "./events/handleEvent.ts";
import { followGuestSession } from "./guestSessions.ts";
import { endSessionRun, forgetOpenParts } from "./run/endRun.ts";
import { hasRunEnded } from "./run/runPhase.ts";
import { createEventQueue } from "./run/eventQueue.ts";
import { requestRunStateReconcile } from "./run/reconcileRun.ts";
import { isSessionBusy, projectionOf } from "./runState.ts";
import { reconcileSessionMessages } from "./sessionMessages.ts";
import { guestShareOf } from "./sharedSessionAccess.ts";
import { conversationsWithSubagents, forgetSubagentsAtWork } from "./subagents.ts";
import { takeHostMode } from "./useApprovalModeStore.ts";
import { inOneWrite } from "./useChatRuntimeStore.ts";
import { useChatStore } from "./useChatStore.ts";

/**
 * The sessions whose agents this window hears: those on screen, and those that work. Everything that the host's
 * engine tells comes in here.
 */
interface SessionStreamHandle {
  sessionId: string;
  /** The share by which the session came to this person, if it did. */
  shareId?: string | undefined;
  /** How many panels show the session. */
  panels: number;
  lastHeard: number;
  /** The host is being asked to tell this window. */
  watching?: Promise<void> | undefined;
}

const log = createLogger("SessionStreams");
const streams = new Map<string, SessionStreamHandle>();
let endListening: Unsubscribe | undefined;

const queue = createEventQueue((events) =>
  inOneWrite(() => {
    for (const { sessionId, event } of events) {
      try {
        handleAgentEvent(sessionId, event);
      } catch (error) {
        log.error(`an event was not understood: ${event.type}`, error);
      }
    }
  }),
);

registerResetAction("session-streams", "reset", () => {
  queue.clear();
  for (const stream of streams.values()) release(stream);
});

/** Hears a session for as long as a panel shows it. */
export function attachMainStream(sessionId: string, { shareId }: { shareId?: string } = {}): Unsubscribe {
  const stream = open(sessionId, shareId);
  stream.panels++;
  let isAttached = true;
  let endElsewhere: Unsubscribe | undefined;
  const endFollowing = stream.shareId && followGuestSession(sessionId, stream.shareId);
  void watch(stream).then(() => {
    queue.flush();
    // by now this computer's engine has said whether it works here
    // a message that waited any longer would begin after the end, and stay open for ever
    if (isAttached)
      endElsewhere = hearElsewhere(sessionId, receiveFromElsewhere, () => {
        queue.flush();
        // what goes on and waits there, nobody tells this window any more
        forgetSubagentsAtWork(sessionId);
        if (!belongsElsewhere(sessionId)) void forgetWaitingElsewhere(sessionId);
      });
    return doubtServer(stream);
  });
  return () => {
    if (!isAttached) return;
    isAttached = false;
    endElsewhere?.();
    if (endFollowing) endFollowing();
    stream.panels--;
    releaseUnused(stream);
  };
}

/** The workspace has come here: what waited there waits here by now, if at all. */
async function forgetWaitingElsewhere(sessionId: string): Promise<void> {
  const { hostPendingSendsBySessionId: waiting, removeHostPendingSend } = useChatStore.getState();
  const here = await norvane()?.agentEngine?.getState?.({ sessionId });
  if (belongsElsewhere(sessionId)) return;
  for (const { runId } of waiting[sessionId] ?? [])
    if (here && !here.queuedRunIds?.includes(runId)) removeHostPendingSend(sessionId, runId);
}

/** Conversations and subagents, also those beside the one that the person works in. */
export const shownSessionIds = (): string[] =>
  [...streams.values()].flatMap(({ sessionId, panels }) => (panels > 0 ? sessionId : []));

/**
 * An agent may have begun before this window was there, or at another window's word: it is heard to its end, so that
 * its row, the bell and the next window title know of it.
 */
export async function hearRun(sessionId: string): Promise<void> {
  if (streams.has(sessionId)) return;
  const stream = open(sessionId);
  await watch(stream);
  // what is open has been told by now
  queue.flush();
  await doubtServer(stream);
}

/** The server may not know yet that a run of this computer has ended. */
async function doubtServer(stream: SessionStreamHandle): Promise<void> {
  const run = projectionOf(stream.sessionId);
  if (run?.busy && !run.runtimeBusy) await requestRunStateReconcile(stream.sessionId, "told-by-server");
  releaseUnused(stream);
}

/** Waits before a turn is sent to an attached session, until the host tells this window of it, or is late. */
export async function waitForWatchConfirm(sessionId: string): Promise<void> {
  const stream = streams.get(sessionId);
  const late = Symbol("late");
  if (stream && (await withTimeout(watch(stream), WATCH_PATIENCE_MS, late)) === late)
    log.warn("watchSession confirm timed out; proceeding with send", sessionId.slice(0, 8));
}

/** Takes in all that the host has told, before an answer of it is shown. */
export const hearWhatCame = (): void => queue.flush();

function open(sessionId: string, shareId = guestShareOf(sessionId)): SessionStreamHandle {
  const known = streams.get(sessionId);
  if (known) return known;
  const stream = { sessionId, shareId, panels: 0, lastHeard: Date.now() };
  streams.set(sessionId, stream);
  endListening ??= listen();
  return stream;
}

/** Ends a stream that nobody needs. A run keeps its stream to its end, whoever looks on. */
function releaseUnused(stream: SessionStreamHandle): void {
  const isAtWork =
    projectionOf(stream.sessionId)?.runtimeBusy === true ||
    conversationsWithSubagents().includes(stream.sessionId);
  if (isCurrent(stream) && stream.panels === 0 && !isAtWork) release(stream);
}

function release(stream: SessionStreamHandle): void {
  streams.delete(stream.sessionId);
  if (!stream.watching) unwatch(stream.sessionId);
  if (streams.size > 0) return;
  endListening?.();
  endListening = undefined;
}

const isCurrent = (stream: SessionStreamHandle) => streams.get(stream.sessionId) === stream;

function watch(stream: SessionStreamHandle): Promise<void> {
  stream.watching ??= requestWatch(stream).finally(() => {
    stream.watching = undefined;
    if (!streams.has(stream.sessionId)) unwatch(stream.sessionId);
  });
  return stream.watching;
}

async function requestWatch(stream: SessionStreamHandle): Promise<void> {
  const { sessionId, shareId } = stream;
  // its agent works on a colleague's computer
  if (shareId) return;
  for (let wait = FIRST_WATCH_RETRY_MS; isCurrent(stream); wait = Math.min(wait * 2, LAST_WATCH_RETRY_MS)) {
    const engine = norvane()?.agentEngine;
    if (!engine?.watchSession) return;
    const answer = await engine
      .watchSession(sessionId)
      .catch((error) => ({ success: false, error: messageOf(error), approvalMode: undefined }));
    if (answer.approvalMode) takeHostMode(sessionId, answer.approvalMode);
    if (answer.success) return;
    log.warn("watchSession was not accepted; scheduling retry", sessionId.slice(0, 8), answer.error);
    await delay(wait);
  }
}

function unwatch(sessionId: string): void {
  norvane()
    ?.agentEngine?.unwatchSession?.(sessionId)
    .catch((error) => log.warn("the host goes on telling of a session", sessionId.slice(0, 8), error));
}

function listen(): Unsubscribe {
  const ends = [
    norvane()?.agentEngine?.onStreamEvent?.(receive),
    onHostBack(hearAgain),
    every(SILENCE_CHECK_MS, askAboutSilent),
  ];
  return () => {
    for (const end of ends) end?.();
  };
}

function receive(message: EngineStreamMessage): void {
  const stream = streams.get(message.sessionId);
  if (!stream) return;
  const { sessionId } = stream;
  stream.lastHeard = Date.now();
  if ("event" in message) queue.add(sessionId, message.event);
  else if ("terminal" in message) {
    queue.flush();
    const { reason, error } = message.terminal;
    endSessionRun(sessionId, { status: STATUSES[reason], errorMessage: error });
    releaseUnused(stream);
  } else if ("control" in message && message.control === "seq-gap") void catchUp(stream);
}

/** Whether an agent works on another device, and how its run ends, the server says. */
function receiveFromElsewhere(message: EngineStreamMessage): void {
  const stream = streams.get(message.sessionId);
  if (!stream) return;
  stream.lastHeard = Date.now();
  if ("control" in message) void catchUp(stream);
  else if ("event" in message && message.event.type === "agent.stream.run_sync") {
    queue.flush();
    const runIds = strings(message.event.payload["queued_run_ids"]);
    useChatStore.getState().keepHostPendingSends(stream.sessionId, runIds);
  } else if ("event" in message && message.event.type !== "agent.stream.background_commands")
    // from here nobody can stop those, and their addresses lead to another computer
    queue.add(stream.sessionId, message.event);
}

/** Reads a session anew after events were lost, perhaps also the last word of the run. */
async function catchUp(stream: SessionStreamHandle): Promise<void> {
  const { sessionId } = stream;
  queue.flush();
  forgetOpenParts(sessionId);
  forgetSubagentsAtWork(sessionId);
  await checkRun(stream, "seq-gap");
  await reconcileSessionMessages(sessionId, { force: true, silentOnError: true, reason: "seq-gap" });
}

const STATUSES = { completed: "done", errored: "error", aborted: "cancelled" } as const;

/** The host was away, and may know nothing of this window any more. */
function hearAgain(): void {
  queue.flush();
  for (const stream of streams.values()) {
    forgetSubagentsAtWork(stream.sessionId);
    handleAgentEvent(stream.sessionId, NOTHING_IN_BACKGROUND);
    void hearAgainOf(stream);
  }
}

async function hearAgainOf(stream: SessionStreamHandle): Promise<void> {
  const { sessionId } = stream;
  const wasAtWork = isSessionBusy(sessionId);
  await watch(stream);
  queue.flush();
  await checkRun(stream, "host-back");
  queue.flush();
  if (isSessionBusy(sessionId)) return;
  // a host that was started anew tells that nothing works on the messages in line, and not how the last run ended
  if (wasAtWork && !hasRunEnded(sessionId)) endSessionRun(sessionId, { status: "cancelled" });
  // how far the run came that ended with its host
  await reconcileSessionMessages(sessionId, { force: true, silentOnError: true, reason: "host-back" });
}

const NOTHING_IN_BACKGROUND = {
  type: "agent.stream.background_commands",
  payload: { commands: [], addresses: [] },
} as const;

/** A session that works is heard regularly. Silence means that the host forgot this window, or that the run is over. */
function askAboutSilent(): void {
  for (const stream of streams.values()) {
    // also after somebody has set the clock back
    const silence = Math.abs(Date.now() - stream.lastHeard);
    if (!isSessionBusy(stream.sessionId) || silence < SILENCE_MS) continue;
    void watch(stream);
    void checkRun(stream, "silence");
  }
}

async function checkRun(stream: SessionStreamHandle, reason: string): Promise<void> {
  await requestRunStateReconcile(stream.sessionId, reason);
  releaseUnused(stream);
}

function every(ms: number, run: () => void): Unsubscribe {
  const timer = setInterval(run, ms);
  return () => clearInterval(timer);
}
