import { CircleQuestionMark } from "lucide-react";
import type { FormEvent, KeyboardEvent, ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { skipAskUserForSession } from "#src/chat/runtime/answerQuestion.ts";
import type { PendingAskUser } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { Button } from "#src/ui/button.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { AnswerKeys } from "../answerKeys.tsx";
import { useRipe } from "../ripe.tsx";

export interface QuestionCardProps {
  question: PendingAskUser;
  title: ReactNode;
  icon?: ReactNode;
  /** Whether the answers can be sent; false while something is missing. */
  canSend: boolean;
  /** Something else than the answer is under way: a file that arrives. */
  busyText?: string | undefined;
  onSend: () => void;
  children: ReactNode;
}

/** The frame of a question: it scrolls inside, and its buttons stay in sight. */
export function QuestionCard({
  question,
  title,
  icon,
  canSend,
  busyText,
  onSend,
  children,
}: QuestionCardProps) {
  const { t } = useTranslation("chat");
  const { sessionId, submitError, submitLabel } = question;
  const { checkRipe, notice } = useRipe();
  const isSubmitting = useChatStore((state) => state.askUserSubmittingBySessionId[sessionId] === true);
  const send = (event: FormEvent) => {
    event.preventDefault();
    if (canSend && checkRipe() && !isSubmitting && !busyText) onSend();
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Enter, as in every form
    <form onSubmit={send} onKeyDown={sendFromChoice} noValidate className={CARD}>
      <h2 className="flex min-h-10 shrink-0 items-start gap-2 px-3 py-2.5 font-semibold [&>svg]:mt-0.5 [&>svg]:shrink-0">
        {icon ?? <CircleQuestionMark size={16} aria-hidden className="text-muted" />}
        <span className="min-w-0 flex-1 [overflow-wrap:anywhere]">{title}</span>
        <AnswerKeys />
      </h2>
      <div className="relative min-h-0 scroll-edges overflow-y-auto px-3 pb-0.5">
        <fieldset disabled={isSubmitting} className="min-w-0">
          {children}
        </fieldset>
      </div>
      {notice}
      {submitError && (
        <StatusNotice tone="danger" size="sm" className="mx-3 mt-2" description={submitError} />
      )}
      <footer className="flex shrink-0 flex-wrap items-center justify-end gap-2 p-3">
        <Button
          variant="ghost"
          className="-ml-3"
          disabled={isSubmitting}
          onClick={() => checkRipe() && void skipAskUserForSession(sessionId)}
        >
          {t("askUser.skip", "跳过")}
        </Button>
        <span className="flex-1" />
        <Button
          type="submit"
          variant="primary"
          loading={isSubmitting || Boolean(busyText)}
          disabled={!canSend}
        >
          {busyText ?? (submitLabel || t("askUser.submit", "提交回答"))}
        </Button>
      </footer>
    </form>
  );
}

/** Sends with Enter from a choice as from a line of text. */
function sendFromChoice(event: KeyboardEvent<HTMLFormElement>): void {
  const isChoice = event.target instanceof Element && event.target.matches("[role=radio], [role=checkbox]");
  if (isChoice && typedKey(event) === "Enter" && !event.repeat) event.currentTarget.requestSubmit();
}

export const CARD =
  "flex max-h-[min(64vh,36rem)] min-h-32 flex-col overflow-hidden rounded-sheet border border-line bg-raised";
