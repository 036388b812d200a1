import { ShieldAlert, ShieldQuestionMark } from "lucide-react";
import { useTranslation } from "react-i18next";
import { submitAskUserApprovalForSession } from "#src/chat/runtime/answerQuestion.ts";
import type { PendingAskUser } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { AnswerKeys } from "../answerKeys.tsx";
import { MarkdownRenderer } from "../markdownRenderer.tsx";
import { useRipe } from "../ripe.tsx";
import { CARD } from "./questionCard.tsx";

/** A yes or no before something of weight: a plan, a step that can't be taken back. */
export function RequestApprovalPanel({
  question,
}: {
  question: Extract<PendingAskUser, { kind: "approval" }>;
}) {
  const { t } = useTranslation("chat");
  const { sessionId, title, rationale, riskLevel, details, submitError } = question;
  const { checkRipe, notice } = useRipe();
  const isSubmitting = useChatStore((state) => state.askUserSubmittingBySessionId[sessionId] === true);
  const answer = (isApproved: boolean) =>
    checkRipe() && void submitAskUserApprovalForSession(sessionId, isApproved);
  const isHigh = riskLevel === "high";
  const Icon = isHigh ? ShieldAlert : ShieldQuestionMark;
  return (
    <section aria-label={title} className={cx(CARD, isHigh ? "border-danger/45" : "border-warning-mark/55")}>
      <h2 className="flex min-h-10 shrink-0 items-start gap-2 px-3 py-2.5 font-semibold">
        <Icon
          size={16}
          aria-hidden
          className={cx("mt-0.5 shrink-0", isHigh ? "text-danger" : "text-muted")}
        />
        <span className="min-w-0 flex-1 [overflow-wrap:anywhere]">
          {title || t("askUser.approvalTitle", "请确认 Agent 操作")}
        </span>
        <AnswerKeys />
      </h2>
      <div className="relative min-h-0 scroll-edges overflow-y-auto px-3">
        {rationale && <MarkdownRenderer text={rationale} tabScopeKey={null} isStreaming={false} />}
        {details !== undefined && (
          <pre className="mt-2 max-h-48 overflow-auto rounded-card border border-line bg-sunken px-3 py-2 font-mono text-sm whitespace-pre-wrap">
            {typeof details === "string" ? details : JSON.stringify(details, null, 2)}
          </pre>
        )}
        {isHigh && (
          <p className="mt-2 text-sm text-danger">
            {t("askUser.intent.approval.riskNotice.high", "这项操作风险较高，可能无法撤销。")}
          </p>
        )}
      </div>
      {notice}
      {submitError && (
        <StatusNotice tone="danger" size="sm" className="mx-3 mt-2" description={submitError} />
      )}
      <footer className="flex shrink-0 flex-wrap items-center justify-end gap-2 p-3">
        <Button disabled={isSubmitting} onClick={() => answer(false)}>
          {question.declineLabel || t("askUser.intent.approval.decline", "拒绝")}
        </Button>
        <Button data-first-focus variant="primary" loading={isSubmitting} onClick={() => answer(true)}>
          {question.submitLabel || t("askUser.intent.approval.submit", "批准")}
        </Button>
      </footer>
    </section>
  );
}
