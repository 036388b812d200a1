/*
 * Routes the events of one session's stream to the code that keeps the matching state. The handler
 * found in HANDLERS gets the session id and the payload; it is either a function of another
 * module, a small adapter for one, or a direct write to the chat or runtime store. Streamed parts
 * build up a message over several events, while an unrevert, a lifecycle end and an unknown
 * committed message go through reconcile, which brings the stored messages in. Nobody waits for
 * that promise, so later events are handled while it is still under way.
 */
import type { AgentStreamEvent, EngineEvents } from "#protocol/agent/events.ts";
import { createLogger } from "#src/services/log.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { followMovedFiles } from "#src/spaces/moveFileTabs.ts";
import { handleAccessBarrierRequired } from "./accessBarriers.ts";
import { pushCapabilityBanner } from "../capabilityBanners.ts";
import { removeMessages } from "../messageWriteGate.ts";
import { beginPhases } from "../run/runPhase.ts";
import { applyRunSyncPayload, isSessionBusy } from "../runState.ts";
import { reconcileSessionMessages } from "../sessionMessages.ts";
import {
  handleApprovalResolved,
  handleSingleHitlResolved,
  handleApprovalRequested,
  handleAskInteractionRequired,
} from "../sessionQuestions.ts";
import {
  noteSubagentEnded,
  noteSubagentProgress,
  noteSubagentQueued,
  noteSubagentStarted,
} from "../subagents.ts";
import { keepMode } from "../useApprovalModeStore.ts";
import { removeStatusLine } from "../statusLine.ts";
import { changeRuntime } from "../useChatRuntimeStore.ts";
import { useChatStore } from "../useChatStore.ts";
import { handleCompactionEvent } from "./compactionEvents.ts";
import { finalizeTurnOnDone } from "./finishTurn.ts";
import {
  breakMessage,
  messageDelta,
  contentBlockDelta,
  contentBlockStart,
  messageStart,
  contentBlockStop,
  messageStop,
} from "./openMessages.ts";
import { handleToolLifecycleNotice, handleToolProgress } from "./toolEvents.ts";

const log = createLogger("AgentEvents");

/** What each event of a session's stream changes here. */
const HANDLERS: {
  /**
   * Each key fixes its own payload type, so a handler that expects another event's payload fails
   * the type check. The keys are optional: an event may go without a handler.
   */
  [Type in keyof EngineEvents]?: (sessionId: string, payload: EngineEvents[Type]) => void;
} = {
  "agent.stream.run_sync": followRun,
  "agent.stream.user": observeUserMessage,
  "agent.stream.lifecycle": followLifecycle,
  "agent.stream.message_start": messageStart,
  "agent.stream.content_block_start": contentBlockStart,
  "agent.stream.content_block_delta": contentBlockDelta,
  "agent.stream.content_block_stop": contentBlockStop,
  "agent.stream.message_delta": messageDelta,
  "agent.stream.message_stop": messageStop,
  "agent.stream.message_committed": handleMessageCommitted,
  "agent.stream.rollback": (sessionId, { message_ids }) =>
    removeMessages(sessionId, message_ids, "taken-back"),
  "agent.stream.unrevert": (sessionId) => void reconcile(sessionId, "unrevert"),
  "agent.stream.checkpoint_success"(sessionId, { message_id, diff_summary }) {
    useChatStore.getState().patchMessageById(sessionId, message_id, { diff_summary });
    // Runs on after the summary is written and isn't awaited. A rejection is only logged, so the
    // message keeps its diff_summary even when the tabs stay behind.
    followMovedFiles(diff_summary.files).catch((error) => log.warn("tabs don't follow their files:", error));
  },
  "agent.stream.system_notice": (sessionId, notice) =>
    notice.notice_type === "tool_progress"
      ? handleToolProgress(sessionId, notice)
      : handleToolLifecycleNotice(sessionId, notice),
  "agent.stream.approval_requested": (sessionId, request) => handleApprovalRequested(sessionId, request),
  "agent.stream.approval_resolved": (sessionId, { batch_id }) => handleApprovalResolved(sessionId, batch_id),
  "agent.stream.approval_mode": (sessionId, { mode }) => keepMode(sessionId, mode),
  "agent.stream.ask_user_required": (sessionId, request) =>
    handleAskInteractionRequired(sessionId, "choice", request),
  "agent.stream.ask_form_required": (sessionId, request) =>
    handleAskInteractionRequired(sessionId, "form", request),
  "agent.stream.request_approval_required": (sessionId, request) =>
    handleAskInteractionRequired(sessionId, "approval", request),
  "agent.stream.mode_switch_proposal": (sessionId, request) =>
    handleAskInteractionRequired(sessionId, "mode_switch", request),
  "agent.stream.access_barrier_required": handleAccessBarrierRequired,
  "agent.stream.single_hitl_resolved": (sessionId, { request_id }) =>
    handleSingleHitlResolved(sessionId, request_id),
  "agent.stream.compaction": handleCompactionEvent,
  "agent.stream.capability": pushCapabilityBanner,
  "agent.stream.model_retry": (sessionId, retry) => {
    // Sets the blocks so far aside as broken and leaves the message with none, so that the new
    // attempt doesn't grow onto the old answer. Without a message_id nothing is set aside, but the
    // retry is still noted below.
    if (retry.message_id) breakMessage(sessionId, retry.message_id);
    changeRuntime(({ modelRetryBySessionId: all }) => ({
      modelRetryBySessionId: { ...all, [sessionId]: retry },
    }));
  },
  "agent.stream.message_queued": queueMessage,
  "agent.stream.message_dequeued": (sessionId, { run_id }) =>
    useChatStore.getState().removeHostPendingSend(sessionId, run_id),
  "agent.stream.background_commands": (sessionId, background) =>
    changeRuntime(({ backgroundCommandsBySessionId: all }) => ({
      backgroundCommandsBySessionId: { ...all, [sessionId]: background },
    })),
  "agent.stream.subagent_queued": noteSubagentQueued,
  "agent.stream.subagent_started": noteSubagentStarted,
  "agent.stream.subagent_progress": noteSubagentProgress,
  "agent.stream.subagent_completed": noteSubagentEnded,
  "agent.stream.subagent_failed": noteSubagentEnded,
  "agent.stream.done": finalizeTurnOnDone,
};

export function handleAgentEvent(sessionId: string, { type, payload }: AgentStreamEvent): void {
  // The lookup loses the tie between a type and its payload, which only the table's own type
  // checks; hence the cast to unknown. It also admits undefined, for types that have no entry.
  const handle = HANDLERS[type as keyof EngineEvents] as
    | ((sessionId: string, payload: unknown) => void)
    | undefined;
  handle?.(sessionId, payload);
}

function followRun(sessionId: string, sync: EngineEvents["agent.stream.run_sync"]): void {
  // applyRunSyncPayload stands first because it has to run for every sync, whatever the status.
  // The rest is only for a sync that it accepts, that is "running" and that names its run.
  if (!applyRunSyncPayload(sessionId, sync) || sync.status !== "running" || !sync.run_id) return;
  // A message whose run is going no longer waits. This clears it by run id even if
  // message_dequeued hasn't come.
  useChatStore.getState().removeHostPendingSend(sessionId, sync.run_id);
}

/** Adds a message to those that wait, also one that another window has sent. */
function queueMessage(
  sessionId: string,
  { run_id: runId, message }: EngineEvents["agent.stream.message_queued"],
): void {
  // The runId is the key by which message_dequeued and followRun take the entry out again.
  useChatStore.getState().enqueueHostPendingSend({ runId, sessionId, userMessage: message });
}

/** The agent has the person's message, whichever window sent it. */
function observeUserMessage(sessionId: string, { message }: EngineEvents["agent.stream.user"]): void {
  const { messagesBySessionId, upsertObservedUserMessage } = useChatStore.getState();
  // Without a loaded list nothing is added. An empty list counts as loaded, since [] is truthy.
  // sendStatus comes after the spread, so it wins over one that the message brings along.
  if (messagesBySessionId[sessionId])
    upsertObservedUserMessage(sessionId, { ...message, sendStatus: "sent" });
}

/** The next turn in line begins at once, and has an end of its own. */
const RECONCILE_AFTER_END_MS = 600;

/** The messages of a turn are stored when it ends: what this window missed of them comes from there. */
function followLifecycle(
  sessionId: string,
  { phase, started_at }: EngineEvents["agent.stream.lifecycle"],
): void {
  // Goes at every phase, before the start is told from the rest.
  removeStatusLine(sessionId);
  // Any phase other than "start" falls through and is treated as an end. A missing started_at
  // becomes the present time.
  if (phase === "start") return beginPhases(sessionId, started_at ?? Date.now());
  // Taken before the wait, so that the callback can tell whether the account has changed since the
  // turn ended.
  const isSameAccount = watchAccount();
  setTimeout(() => {
    // Both are asked when the timer fires, not when it is set. If a turn ends at 0 ms and the next
    // has made the session busy by 50 ms, the check at 600 ms skips the read, and the end of that
    // next turn sets a timer of its own.
    if (isSameAccount() && !isSessionBusy(sessionId)) void reconcile(sessionId, "lifecycle-end");
  }, RECONCILE_AFTER_END_MS);
}

/** A message that this window hasn't seen coming. */
function handleMessageCommitted(
  sessionId: string,
  { message_id }: EngineEvents["agent.stream.message_committed"],
): void {
  const messages = useChatStore.getState().messagesBySessionId[sessionId];
  // messageStart lists a streamed message under the same id, so its commit causes no read here. A
  // session whose list isn't loaded is left alone too.
  if (messages && !messages.some(({ id }) => id === message_id))
    void reconcile(sessionId, "message-committed");
}

/**
 * The callers share these options and differ only in the reason they give.
 */
const reconcile = (sessionId: string, reason: string) =>
  reconcileSessionMessages(sessionId, { force: true, retry: false, silentOnError: true, reason });
