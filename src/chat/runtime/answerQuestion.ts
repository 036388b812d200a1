import type { InteractionAnswer } from "#protocol/agent/operations.ts";
import { messageOf } from "#src/bridge/values.ts";
import { without } from "#src/services/byId.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { barrierAnswer } from "./events/accessBarriers.ts";
import { noteAgentMode } from "./agentMode.ts";
import { noteSending, returnAnswer, takeHalfAnswer } from "./halfAnswers.ts";
import { getSessionController } from "./sessionController.ts";
import { handleSingleHitlResolved, isSettled } from "./sessionQuestions.ts";
import type { AccessBarrier, ChatAttachment, PendingAskUser } from "./types.ts";
import { useChatStore } from "./useChatStore.ts";
import { messageAttachment } from "./userMessages.ts";

/** The person's answers to what an agent asks. What went wrong stands in the question's `submitError`. */

export interface ChoiceAnswer {
  question_id: string;
  /** Ids of options; an answer of one's own stands in `free_text`. */
  selected_options: string[];
  free_text?: string;
}

export const submitAskUserAnswerForSession = (sessionId: string, answers: ChoiceAnswer[]) =>
  answer(sessionId, { answers }, (barrier) => barrierAnswer(barrier, answers[0]?.selected_options[0]));
/** Files stand in the values by their address. The host makes of that what the agent can open. */
export const submitAskUserFieldValuesForSession = (
  sessionId: string,
  values: Record<string, unknown>,
  files: readonly ChatAttachment[] = [],
) =>
  answer(sessionId, {
    field_values: values,
    ...(files.length > 0 && { attachments: files.map(messageAttachment) }),
  });
export const submitAskUserTextForSession = (sessionId: string, text: string) => answer(sessionId, { text });
export const submitAskUserApprovalForSession = (sessionId: string, approved: boolean) =>
  answer(sessionId, { approved });
/** The agent goes on without an answer. */
export const skipAskUserForSession = (sessionId: string) =>
  answer(sessionId, { skipped: true }, () => ({ action: "skipped" }));

/** Answers the proposal of a mode: with a yes the conversation goes on in the one that the agent has proposed. */
export const settleModeProposal = (sessionId: string, isApproved: boolean) =>
  settle(sessionId, async ({ interruptId: proposalId, ...question }) => {
    const outcome = isApproved ? "approved" : "cancelled";
    const answer = await getSessionController(sessionId).executeModeSwitch(proposalId, outcome);
    if (isApproved && answer.success && question.kind === "mode_switch")
      await noteAgentMode(sessionId, question.targetMode);
    return answer;
  });

/** Notes that the person has opened the page that keeps their agent out: it may read on there once they say so. */
export const noteBarrierTab = (sessionId: string, tabId: string): void =>
  useChatStore.getState().changeQuestions(({ pendingAskUserBySessionId: open }) => {
    const question = open[sessionId];
    const barrier = question?.accessBarrierMeta;
    if (!barrier) return {};
    return {
      pendingAskUserBySessionId: {
        ...open,
        [sessionId]: { ...question, accessBarrierMeta: { ...barrier, tabId } },
      },
    };
  });

const log = createLogger("Questions");

type Payload = Record<string, unknown>;

/** The answer as the agent reads it; at a barrier on the web in other words. */
const answer = (
  sessionId: string,
  payload: Payload,
  atBarrier: (barrier: AccessBarrier) => Payload = () => payload,
) =>
  settle(sessionId, ({ interruptId, accessBarrierMeta: barrier }) =>
    getSessionController(sessionId).answerAskUser(interruptId, barrier ? atBarrier(barrier) : payload),
  );

/** Sends an answer to a question, one at a time. */
async function settle(
  sessionId: string,
  send: (question: PendingAskUser) => Promise<InteractionAnswer>,
): Promise<void> {
  const { pendingAskUserBySessionId, askUserSubmittingBySessionId } = useChatStore.getState();
  const question = pendingAskUserBySessionId[sessionId];
  if (!question || askUserSubmittingBySessionId[sessionId]) return;

  const { interruptId } = question;
  const fail = (why: string) => {
    note(sessionId, interruptId, false, why);
    if (!isSettled(sessionId, interruptId)) return;
    // the question has closed meanwhile
    toast.error(why);
    returnAnswer(sessionId, takeHalfAnswer(interruptId, true));
  };
  note(sessionId, interruptId, true);
  try {
    const { status } = await send(question);
    if (status === "not_found")
      return fail(i18n.t("chat:approval.answerElsewhere", "请在 Agent 正在运行的设备上处理"));
    const left = takeHalfAnswer(interruptId, true);
    if (status === "already_handled") {
      toast.info(i18n.t("chat:askUser.alreadyHandled", "这条请求已由其它设备处理"));
      returnAnswer(sessionId, left);
    }
    handleSingleHitlResolved(sessionId, interruptId);
  } catch (error) {
    log.error("an answer was not sent", sessionId.slice(0, 8), error);
    fail(i18n.t("chat:messages.submitFailed", "提交失败：{{message}}", { message: messageOf(error) }));
  }
}

/** The next question, which may have come meanwhile, is another matter. */
function note(sessionId: string, interruptId: string, isSubmitting: boolean, submitError?: string): void {
  noteSending(interruptId, isSubmitting);
  useChatStore.getState().changeQuestions((maps) => {
    const question = maps.pendingAskUserBySessionId[sessionId];
    if (question?.interruptId !== interruptId)
      return question
        ? maps
        : {
            askUserSubmittingBySessionId: without(maps.askUserSubmittingBySessionId, sessionId),
          };
    const { submitError: _before, ...open } = question;
    return {
      pendingAskUserBySessionId: {
        ...maps.pendingAskUserBySessionId,
        [sessionId]: { ...open, ...(submitError && { submitError }) } as PendingAskUser,
      },
      askUserSubmittingBySessionId: { ...maps.askUserSubmittingBySessionId, [sessionId]: isSubmitting },
    };
  });
}
