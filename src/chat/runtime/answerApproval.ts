/*
 * Carries the person's decisions on waiting actions to the agent, or moves the work to this device
 * instead. The pending approval is marked as submitting in the chat store, and the status that
 * comes back decides whether it closes or stays open with an error. Writes to the store compare
 * batch ids, so a late result can't touch a newer approval of the same session. Words written
 * along with the decision are tracked beside it, and return to the person if the approval closes
 * without taking them.
 */
import type { ApprovalDecision } from "#protocol/agent/interactions.ts";
import type { InteractionAnswer } from "#protocol/agent/operations.ts";
import { CONTINUATION } from "#protocol/agent/messages.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { messageOf } from "#src/bridge/values.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { chatActions } from "./chatActions.ts";
import { noteSending, returnAnswer, takeHalfAnswer } from "./halfAnswers.ts";
import { whenIdle } from "./runState.ts";
import { getSessionController, type SessionController } from "./sessionController.ts";
import { handleApprovalResolved, isSettled } from "./sessionQuestions.ts";
import type { PendingApproval } from "./types.ts";
import { useChatStore } from "./useChatStore.ts";

const log = createLogger("Approvals");

/** The agent goes on only with this answer. Who waits in the background holds up nobody who speaks with it. */
export const holdsUpAgent = (approval: PendingApproval | undefined, isBusy: boolean): boolean =>
  approval !== undefined && (isBusy || approval.actionRequests.some((action) => !action.subagent_context));

/** The person's word on the actions that wait. What went wrong stands in the approval's `submitError`. */
export function submitApprovalDecisionsForSession(
  sessionId: string,
  decisions: ApprovalDecision[],
): Promise<void> {
  return answer(sessionId, (controller, { batchId }) => controller.submitApprovals(batchId, decisions));
}

/** Ends the agent that waits on another device, and has it go on here, where it asks again. */
export async function continueHere(sessionId: string): Promise<void> {
  const approval = useChatStore.getState().pendingApprovalBySessionId[sessionId];
  if (!approval) return;
  const { batchId } = approval;
  writeAnswering(sessionId, batchId, { isSubmitting: true });
  try {
    await apiService.call(CHAT.TAKE_OVER(sessionId), { method: "POST" });
    // The old run has to be over before the approval closes here and the next message starts
    // another one.
    await whenIdle(sessionId);
    handleApprovalResolved(sessionId, batchId);
    const message = i18n.t("chat:runError.goOn", "请继续。");
    await chatActions().sendMessage(sessionId, { message, triggeredBy: CONTINUATION });
  } catch (error) {
    const submitError = failureText(error, i18n.t("chat:input.stopFailed", "停止失败，请重试"));
    writeAnswering(sessionId, batchId, { isSubmitting: false, submitError });
  }
}

async function answer(
  sessionId: string,
  send: (controller: SessionController, approval: PendingApproval) => Promise<InteractionAnswer>,
): Promise<void> {
  const { pendingApprovalBySessionId, approvalSubmittingBySessionId } = useChatStore.getState();
  const approval = pendingApprovalBySessionId[sessionId];
  // No await stands between this check and the mark below, so a second click finds the flag set
  // and ends here.
  if (!approval || approvalSubmittingBySessionId[sessionId]) return;

  const { batchId } = approval;
  const fail = (submitError: string) => {
    writeAnswering(sessionId, batchId, { isSubmitting: false, submitError });
    // While the approval is open, the words stay with it for another try. If it has closed during
    // the send, they go back to the person.
    if (isSettled(sessionId, batchId)) returnAnswer(sessionId, takeHalfAnswer(batchId, true));
  };
  writeAnswering(sessionId, batchId, { isSubmitting: true });
  try {
    const { status } = await send(getSessionController(sessionId), approval);
    if (status === "not_found")
      return fail(i18n.t("chat:approval.answerElsewhere", "请在 Agent 正在运行的设备上处理"));
    // Takes the words out of keeping before the approval closes, so that closing finds none to
    // hand back. After `already_handled` they return to the person, since another answer came
    // first; otherwise they are dropped.
    const left = takeHalfAnswer(batchId, true);
    if (status === "already_handled") {
      toast.info(i18n.t("chat:askUser.alreadyHandled", "这条请求已由其它设备处理"));
      returnAnswer(sessionId, left);
    }
    handleApprovalResolved(sessionId, batchId);
  } catch (error) {
    log.error("an approval was not sent", sessionId.slice(0, 8), error);
    fail(i18n.t("chat:messages.submitFailed", "提交失败：{{message}}", { message: messageOf(error) }));
  }
}

/** The next approval, which may have come meanwhile, is another matter. */
function writeAnswering(
  sessionId: string,
  batchId: string,
  { isSubmitting, submitError }: { isSubmitting: boolean; submitError?: string },
): void {
  // Comes before the batch check: it goes by batch id, and a failed send must be noted as over
  // even when the approval has already closed.
  noteSending(batchId, isSubmitting);
  useChatStore.getState().changeQuestions((maps) => {
    const approval = maps.pendingApprovalBySessionId[sessionId];
    if (approval?.batchId !== batchId) return maps;
    // Each write replaces `submitError` as well. The start of a new try passes none, which clears
    // the last failure.
    return {
      pendingApprovalBySessionId: {
        ...maps.pendingApprovalBySessionId,
        [sessionId]: { ...approval, submitError },
      },
      approvalSubmittingBySessionId: { ...maps.approvalSubmittingBySessionId, [sessionId]: isSubmitting },
    };
  });
}
