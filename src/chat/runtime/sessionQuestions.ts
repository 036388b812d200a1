import type {
  ApprovalAction,
  ApprovalRequest,
  ChoiceRequest,
  ConfirmationRequest,
  FormRequest,
  ModeSwitchRequest,
} from "#protocol/agent/interactions.ts";
import type { StoredInteraction } from "#protocol/agent/messages.ts";
import { without } from "#src/services/byId.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { returnHalfAnswer } from "./halfAnswers.ts";
import type { ApprovalActionRequest, PendingApproval, PendingAskUser } from "./types.ts";
import { useChatStore } from "./useChatStore.ts";

/**
 * What agents wait for: one approval and one question a session. Requests arrive from the engine, which tells them
 * again to a window that comes late, and from stored messages; whatever has been answered is not asked again.
 */

type QuestionKind = PendingAskUser["kind"];
type QuestionRequest = ChoiceRequest | FormRequest | ConfirmationRequest | ModeSwitchRequest;

const log = createLogger("SessionQuestions");

/** The questions of each session that have been answered, or went away without an answer. */
const settled = new Map<string, Set<string>>();
/** Timers that close questions which nobody answers in time, by the question's id. */
const expiries = new Map<string, ReturnType<typeof setTimeout>>();
registerResetAction("session-questions", "reset", () => {
  settled.clear();
  for (const timer of expiries.values()) clearTimeout(timer);
  expiries.clear();
});

export function handleApprovalRequested(sessionId: string, request: ApprovalRequest): void {
  const { batch_id: batchId, expires_at: expiresAt } = request;
  const { pendingApprovalBySessionId: open, changeQuestions } = useChatStore.getState();
  if (isSettled(sessionId, batchId) || open[sessionId]?.batchId === batchId) return;
  if (expiresAt !== undefined && expiresAt <= Date.now()) return handleApprovalResolved(sessionId, batchId);

  const approval: PendingApproval = {
    sessionId,
    batchId,
    actionRequests: request.action_requests.map(actionOf),
    ...(request.message && { message: request.message }),
    ...(expiresAt !== undefined && { expiresAt }),
  };
  changeQuestions(({ pendingApprovalBySessionId, approvalSubmittingBySessionId }) => ({
    pendingApprovalBySessionId: { ...pendingApprovalBySessionId, [sessionId]: approval },
    approvalSubmittingBySessionId: without(approvalSubmittingBySessionId, sessionId),
  }));
}

export function handleAskInteractionRequired(
  sessionId: string,
  kind: QuestionKind,
  request: QuestionRequest,
): void {
  showQuestion(buildPendingAskUser(sessionId, kind, request));
}

/** Shows a question; false for one that stands there already, or has had its time. */
export function showQuestion(question: PendingAskUser): boolean {
  const { sessionId, interruptId, expiresAt } = question;
  const { pendingAskUserBySessionId: open, changeQuestions } = useChatStore.getState();
  if (isSettled(sessionId, interruptId) || open[sessionId]?.interruptId === interruptId) return false;
  if (expiresAt !== undefined) {
    const left = expiresAt - Date.now();
    if (left <= 0) return false;
    clearTimeout(expiries.get(interruptId));
    expiries.set(
      interruptId,
      setTimeout(() => handleSingleHitlResolved(sessionId, interruptId), left),
    );
  }
  changeQuestions(({ pendingAskUserBySessionId, askUserSubmittingBySessionId }) => ({
    pendingAskUserBySessionId: { ...pendingAskUserBySessionId, [sessionId]: question },
    askUserSubmittingBySessionId: without(askUserSubmittingBySessionId, sessionId),
  }));
  return true;
}

/** Closes a question that was answered, by whoever and wherever. */
export function handleApprovalResolved(sessionId: string, batchId: string): void {
  settle(sessionId, batchId);
  // whoever sends an answer right now hears whether it was the one that counts
  if (!useChatStore.getState().approvalSubmittingBySessionId[sessionId]) returnHalfAnswer(sessionId, batchId);
  if (useChatStore.getState().pendingApprovalBySessionId[sessionId]?.batchId !== batchId) return;
  useChatStore.getState().changeQuestions((maps) => ({
    pendingApprovalBySessionId: without(maps.pendingApprovalBySessionId, sessionId),
    approvalSubmittingBySessionId: without(maps.approvalSubmittingBySessionId, sessionId),
  }));
}

export function handleSingleHitlResolved(sessionId: string, interruptId: string): void {
  settle(sessionId, interruptId);
  // whoever sends an answer right now hears whether it was the one that counts
  if (!useChatStore.getState().askUserSubmittingBySessionId[sessionId])
    returnHalfAnswer(sessionId, interruptId);
  clearTimeout(expiries.get(interruptId));
  expiries.delete(interruptId);
  if (useChatStore.getState().pendingAskUserBySessionId[sessionId]?.interruptId !== interruptId) return;
  useChatStore.getState().changeQuestions((maps) => ({
    pendingAskUserBySessionId: without(maps.pendingAskUserBySessionId, sessionId),
    askUserSubmittingBySessionId: without(maps.askUserSubmittingBySessionId, sessionId),
  }));
}

/** Closes the questions of a session whose run is over: nobody waits for an answer any more. */
export function closeSessionQuestions(sessionId: string): void {
  const { pendingApprovalBySessionId, pendingAskUserBySessionId } = useChatStore.getState();
  const approval = pendingApprovalBySessionId[sessionId];
  const question = pendingAskUserBySessionId[sessionId];
  // a subagent may go on after its parent's answer, and the host says when nobody waits any more
  const isOfSubagent = approval?.actionRequests.some(({ subagent_context: asker }) => asker);
  if (approval && !isOfSubagent) handleApprovalResolved(sessionId, approval.batchId);
  if (question) handleSingleHitlResolved(sessionId, question.interruptId);
}

/**
 * Forgets a session's questions in a window that may have missed their end: those that are still open are asked again.
 */
export function forgetSessionQuestions(sessionId: string): void {
  useChatStore.getState().changeQuestions((maps) => ({
    pendingApprovalBySessionId: without(maps.pendingApprovalBySessionId, sessionId),
    pendingAskUserBySessionId: without(maps.pendingAskUserBySessionId, sessionId),
  }));
}

const QUESTION_KINDS: Partial<Record<string, QuestionKind>> = {
  ask_user: "choice",
  ask_form: "form",
  request_approval: "approval",
  mode_switch: "mode_switch",
};

/** What a stored message says of a request: it opens the panel again, or closes the one that stands open. */
export function applyStoredInteraction(sessionId: string, stored: StoredInteraction): void {
  const { kind, request_key: key, status, payload, expires_at: expiresAt } = stored;
  const questionKind = QUESTION_KINDS[kind];
  const isPending = status === "pending" && (expiresAt ?? Infinity) > Date.now();
  if (kind === "tool_approval") {
    if (isPending) handleApprovalRequested(sessionId, payload as unknown as ApprovalRequest);
    else handleApprovalResolved(sessionId, key);
  } else if (questionKind) {
    if (isPending)
      handleAskInteractionRequired(sessionId, questionKind, payload as unknown as QuestionRequest);
    else handleSingleHitlResolved(sessionId, key);
  } else log.debug("a request of an unknown kind", kind);
}

function actionOf({ tool_input, subagent_context, ...action }: ApprovalAction): ApprovalActionRequest {
  return {
    ...action,
    arguments: tool_input,
    ...(subagent_context && {
      subagent_context: {
        label: subagent_context.label,
        parentToolCallId: subagent_context.parent_tool_call_id,
      },
    }),
  };
}

function buildPendingAskUser(
  sessionId: string,
  kind: QuestionKind,
  request: QuestionRequest,
): PendingAskUser {
  const { title, message, submit_label, decline_label } = request as QuestionRequest &
    Pick<ConfirmationRequest, "submit_label" | "decline_label">;
  const base = {
    sessionId,
    interruptId: request.interrupt_id,
    toolCallId: request.tool_call_id,
    blockingPolicy: request.blocking_policy,
    ...(title && { title }),
    ...(message && { message }),
    ...(submit_label && { submitLabel: submit_label }),
    ...(decline_label && { declineLabel: decline_label }),
  };
  if (kind === "choice") return { ...base, kind, questions: (request as ChoiceRequest).questions };
  if (kind === "form") {
    const { fields, addons, form_mode } = request as FormRequest;
    return { ...base, kind, fields, ...(addons && { addons }), formMode: form_mode ?? "fields" };
  }
  if (kind === "mode_switch") {
    const { target_mode_id, from_mode_id, reason } = request as ModeSwitchRequest;
    return { ...base, kind, targetMode: target_mode_id, fromMode: from_mode_id, reason };
  }
  const { rationale, risk_level, details } = request as ConfirmationRequest;
  return { ...base, kind, rationale, riskLevel: risk_level, ...(details && { details }) };
}

/** Whether a question has been answered, or went away without an answer. */
export const isSettled = (sessionId: string, key: string) => settled.get(sessionId)?.has(key) === true;

function settle(sessionId: string, key: string): void {
  settled.set(sessionId, (settled.get(sessionId) ?? new Set()).add(key));
}
