/*
 * Sends a message to a session's agent, from the checks beforehand to the sidebar afterwards. An
 * idle session shows the message at once, and it is taken off again if the run is queued or
 * refused. The engine's answer then decides: started, queued, running elsewhere, or failed. State
 * is read from the stores afresh after waiting, since events of the engine may have changed it
 * meanwhile. The messageId ties the optimistic copy, the request and the engine's copy together.
 */
import { shorten } from "#protocol/shorten.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { noteAgentMode } from "#src/chat/runtime/agentMode.ts";
import { holdsUpAgent } from "#src/chat/runtime/answerApproval.ts";
import { noteListed } from "#src/chat/runtime/composerState.ts";
import { removeMessages } from "#src/chat/runtime/messageWriteGate.ts";
import { isSessionBusy } from "#src/chat/runtime/runState.ts";
import { getSessionController } from "#src/chat/runtime/sessionController.ts";
import { triggerTitleGeneration } from "#src/chat/runtime/titles.ts";
import type { SendResult, Turn } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { messageOf } from "#src/bridge/values.ts";
import { createLogger } from "#src/services/log.ts";
import { isTaskRunOver } from "#src/chat/sessions/taskRunOver.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { refusalOf, notifySendBlocked, tellSendFailed } from "./refusal.ts";
import { offerToTakeOver } from "./takeOver.ts";
import {
  buildRuntimeDispatchRequest,
  type Outgoing,
  buildOptimisticUserMessage,
  wordsOfMessage,
} from "./request.ts";

const log = createLogger("SendMessage");

/**
 * Brings a person's message to the session's agent. Every message goes this way. Whatever stops it is told in words,
 * and the answer says so: then the message is still its sender's.
 */
export async function sendMessage(sessionId: string, turn: Turn): Promise<SendResult> {
  if (isTaskRunOver(sessionId)) return refused("task_run_over");
  const state = useChatStore.getState();
  const session = state.getSessionById(sessionId);
  const controller = getSessionController(sessionId);
  // A missing session makes the route doubtful, but refusalOf looks at isKnown first, so
  // "no_session" wins.
  const refusal = refusalOf({
    isKnown: session !== undefined,
    isHeldUp: holdsUpAgent(state.pendingApprovalBySessionId[sessionId], isSessionBusy(sessionId)),
    question: state.pendingAskUserBySessionId[sessionId],
    route: controller.resolveSendRoute({
      targetDeviceId: session?.target_device_id,
      spaceId: session?.workspace_id ?? session?.space_id,
    }),
  });
  // The test for the session is there for the type: without one, refusal is already "no_session".
  if (refusal || !session) {
    notifySendBlocked(refusal ?? "no_session");
    return refused(refusal ?? "no_session");
  }

  // An id given by the caller is kept, so a repeated attempt is the same message and not a second
  // one.
  const messageId = turn.existingClientMessageId ?? crypto.randomUUID();
  const outgoing: Outgoing = { attachments: [], contextBlocks: [], ...turn, messageId };
  // behind a running turn it waits, and stands elsewhere
  const isListedAtOnce = !isSessionBusy(sessionId);
  // Listed before the request goes out, so the person sees it without waiting for the engine.
  if (isListedAtOnce) listMessage(sessionId, outgoing);
  state.setSendInFlight(sessionId, true);
  try {
    const answer = await controller.startRun(
      buildRuntimeDispatchRequest(outgoing, {
        session,
        workspace: workspaceOf(session.workspace_id ?? session.space_id),
        organizationName: organizationName(session.organization_id),
      }),
    );
    if (!answer.success && answer.code === "RUNS_ELSEWHERE") {
      // The copy goes before the question is asked, as the message isn't on its way while the
      // person decides.
      if (isListedAtOnce) removeMessages(sessionId, [messageId], "not-sent");
      const isFree = await offerToTakeOver(sessionId);
      // The second attempt runs all checks again under the same id. It is awaited inside the try,
      // so this call's finally comes after it.
      return isFree
        ? await sendMessage(sessionId, { ...turn, existingClientMessageId: messageId })
        : refused(answer.code);
    }
    // Thrown so that a refused run and a broken call end in the same catch.
    if (!answer.success) throw new Error(answer.error);
    // A session that was busy before the call may have become idle, and the message is listed only
    // now. If the run was queued instead, the copy shown early is taken away.
    if (answer.runDisposition === "started") listMessage(sessionId, outgoing);
    else if (isListedAtOnce) removeMessages(sessionId, [messageId], "queued");
    // Not awaited: the message has gone, and a mode that can't be noted is only logged.
    if (turn.agentMode)
      noteAgentMode(sessionId, turn.agentMode).catch((error) => log.warn("a mode isn't noted:", error));
    // Only a title still marked as default is replaced.
    if (session.title_is_default)
      triggerTitleGeneration({ sessionId, userMessage: wordsOfMessage(outgoing) });
    bumpSessionSidebarOnSend(sessionId, wordsOfMessage(outgoing));
    return { accepted: true };
  } catch (error) {
    log.error("a message did not go", sessionId.slice(0, 8), error);
    // the answer alone was lost
    if (hasArrived(sessionId, messageId) === true) return { accepted: true };
    // Reached only if no copy beyond "sending" is listed; then the optimistic one goes and the
    // message stays with its sender.
    if (isListedAtOnce) removeMessages(sessionId, [messageId], "not-sent");
    tellSendFailed(messageOf(error));
    return refused(messageOf(error));
  } finally {
    // Runs on every way out of the try, also after a queued or refused run.
    useChatStore.getState().setSendInFlight(sessionId, false);
  }
}

/** Whether an agent can begin a task in the workspace from here. Why it can't is told in words. */
export function canBeginIn(spaceId: string): boolean {
  // There is no session yet, so the id is empty and the space alone decides the route. With the
  // other circumstances fixed, "no_runtime" is the only refusal possible.
  const route = getSessionController("").resolveSendRoute({ spaceId });
  const refusal = refusalOf({ isKnown: true, isHeldUp: false, question: undefined, route });
  if (refusal) notifySendBlocked(refusal);
  return !refusal;
}

const refused = (reason: string): SendResult => ({ accepted: false, reason });

/** Lists a sent message in its conversation, unless the engine has told of it first. */
function listMessage(sessionId: string, outgoing: Outgoing): void {
  const { messagesBySessionId, upsertObservedUserMessage } = useChatStore.getState();
  // Undefined for a session without a list yet, which counts as not listed.
  const isListed = messagesBySessionId[sessionId]?.some(({ id }) => id === outgoing.messageId);
  if (!isListed) upsertObservedUserMessage(sessionId, buildOptimisticUserMessage(outgoing));
  // Noted in either case, also when the engine's copy was there first.
  noteListed(outgoing.messageId);
}

/**
 * The optimistic copy has the status "sending" and proves nothing; a copy with the same id and
 * another status, or none, does. Without a list the result is undefined, hence the comparison with
 * true above.
 */
const hasArrived = (sessionId: string, messageId: string) =>
  useChatStore
    .getState()
    .messagesBySessionId[sessionId]?.some(
      ({ id, sendStatus }) => id === messageId && sendStatus !== "sending",
    );

const PREVIEW_LENGTH = 200;

function bumpSessionSidebarOnSend(sessionId: string, text: string): void {
  // The count is read at this moment and raised by one, with 0 for a session that has none. An
  // empty text leaves the earlier preview in place.
  const { getSessionById, updateSessionInCaches } = useChatStore.getState();
  updateSessionInCaches(sessionId, {
    last_message_at: new Date().toISOString(),
    // what was taken back before it stays so
    rollback_state: null,
    message_count: (getSessionById(sessionId)?.message_count ?? 0) + 1,
    ...(text && { last_message_preview: shorten(text, PREVIEW_LENGTH) }),
  });
}

const workspaceOf = (spaceId: string) => useSpaceStore.getState().spaces.find(({ id }) => id === spaceId);

const organizationName = (organizationId: string) =>
  useOrganizationStore.getState().organizations.find(({ id }) => id === organizationId)?.name;
