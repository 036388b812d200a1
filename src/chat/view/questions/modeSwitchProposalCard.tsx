/*
 * Shows the agent's proposal to change the session's mode and lets the person accept or decline
 * it. The question supplies both modes, the reason and the last submit error, while the chat store
 * tells whether an answer is on its way and whether a plan is still running. Both buttons go
 * through `answer`, which hands the decision to `settleModeProposal`.
 */
import type { TFunction } from "i18next";
import { ArrowRight, ListChecks, Play } from "lucide-react";
import { useTranslation } from "react-i18next";
import { deriveTodoState } from "#protocol/agent/todo.ts";
import { useIsFreedThere } from "#src/chat/runtime/agentMode.ts";
import { settleModeProposal } from "#src/chat/runtime/answerQuestion.ts";
import type { ChatMessage, PendingAskUser } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { AnswerKeys } from "../answerKeys.tsx";
import { bringsPlan } from "../plans/planMessages.ts";
import { useRipe } from "../ripe.tsx";
import { CARD } from "./questionCard.tsx";

type ModeSwitchProposal = Extract<PendingAskUser, { kind: "mode_switch" }>;

/** The agent wants to plan first, or to begin the work. */
export function ModeSwitchProposalCard({ question }: { question: ModeSwitchProposal }) {
  const { t } = useTranslation("chat");
  const { sessionId, targetMode, fromMode, submitError } = question;
  // Asked about the target mode below. Where it says yes, a note to answer on another device
  // replaces the accept button, while declining stays possible here.
  const isFreedThere = useIsFreedThere(sessionId);
  const { checkRipe, notice } = useRipe();
  // A session without an entry counts as not submitting.
  const isSubmitting = useChatStore((state) => state.askUserSubmittingBySessionId[sessionId] === true);
  // The selector returns a boolean, not the list, so the new [] made for a session without
  // messages stays inside it. The result matters only when the target is "agent", where it adds a
  // hint.
  const hasPlan = useChatStore((state) => isPlanAtWork(state.messagesBySessionId[sessionId] ?? []));
  const description = describeModeSwitchProposal(t, question);
  // `checkRipe` comes first: when it returns false, nothing is settled and the card stays open.
  // Its `notice` is rendered above the buttons.
  const answer = (isApproved: boolean) => checkRipe() && void settleModeProposal(sessionId, isApproved);
  const Icon = targetMode === "plan" ? ListChecks : Play;
  const targetName = t(`agentMode.${targetMode}.name`);
  return (
    <section aria-label={description} className={CARD}>
      <h2 className="flex min-h-10 shrink-0 items-start gap-2 px-3 py-2.5 font-semibold">
        <Icon size={16} aria-hidden className="mt-0.5 shrink-0 text-muted" />
        <span className="min-w-0 flex-1 [overflow-wrap:anywhere]">{description}</span>
        <AnswerKeys />
      </h2>
      <p className="flex items-center gap-1.5 px-3 pl-9 text-sm text-muted">
        {t(`agentMode.${fromMode}.name`)}
        <ArrowRight size={12} aria-label="→" />
        {targetName}
      </p>
      {targetMode === "agent" && hasPlan && (
        <p className="px-3 pl-9 text-sm text-muted">
          {t("modeSwitchProposal.activePlanHint", "此对话中还有计划正在执行")}
        </p>
      )}
      {notice}
      {submitError && (
        <StatusNotice tone="danger" size="sm" className="mx-3 mt-2" description={submitError} />
      )}
      <footer className="flex shrink-0 flex-wrap items-center justify-end gap-2 p-3">
        <Button disabled={isSubmitting} onClick={() => answer(false)}>
          {t("modeSwitchProposal.cancelButton", "保持当前模式")}
        </Button>
        {isFreedThere(targetMode) ? (
          <span className="text-muted">
            {t("approval.answerElsewhere", "请在 Agent 正在运行的设备上处理")}
          </span>
        ) : (
          <Button data-first-focus variant="primary" loading={isSubmitting} onClick={() => answer(true)}>
            {t("modeSwitchProposal.switchButton", "切换到{{targetMode}}模式", { targetMode: targetName })}
          </Button>
        )}
      </footer>
    </section>
  );
}

function describeModeSwitchProposal(
  t: TFunction<"chat">,
  { targetMode, reason }: ModeSwitchProposal,
): string {
  // The reason is trimmed before it is tested, so one of spaces only becomes "" and leads to a
  // sentence without a reason. `targetMode` is the translated name here, not the mode's key.
  const given = { reason: reason.trim(), targetMode: t(`agentMode.${targetMode}.name`) };
  if (targetMode === "plan")
    return given.reason
      ? t("modeSwitchProposal.descriptionToPlan", given)
      : t("modeSwitchProposal.descriptionToPlanNoReason");
  if (targetMode === "agent")
    return given.reason
      ? t("modeSwitchProposal.descriptionToAgent", given)
      : t("modeSwitchProposal.descriptionToAgentNoReason");
  // Other modes share one sentence, which has to name the mode. That is why the variant without a
  // reason gets `given` too, unlike those for "plan" and "agent".
  return given.reason
    ? t("modeSwitchProposal.descriptionGeneric", given)
    : t("modeSwitchProposal.descriptionGenericNoReason", given);
}

/** Whether a plan is being carried out, and has tasks left. */
const isPlanAtWork = (messages: readonly ChatMessage[]): boolean =>
  messages.some((message) => bringsPlan(message)) && deriveTodoState(messages).activeTodos.length > 0;
