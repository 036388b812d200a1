import { useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { isFocusLost, tabStopsIn } from "#src/ui/focus.ts";
import { formatKeys } from "#src/ui/keys.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { Spoken } from "#src/ui/spoken.tsx";
import { ANSWER_KEYS } from "./constants.ts";
import "./tools/ownCards.tsx";

/** The panel for an agent's questions, which comes when one asks, with previews, a calendar and other fields. */
const PendingAskUserPanel = late(() => import("./questions/pendingAskUserPanel.tsx"));
const ApprovalAttentionDock = late(async () => ({
  default: (await import("./approvals/approvalAttentionDock.tsx")).ApprovalAttentionDock,
}));

/**
 * What the agent can't go on without: actions to allow, questions to answer. It stands above the composer and never
 * takes the focus by itself, because somebody may be writing there.
 */
export function WaitingForPerson({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("chat");
  const box = useRef<HTMLDivElement>(null);
  const approval = useChatStore((state) => state.pendingApprovalBySessionId[sessionId]);
  const question = useChatStore((state) => state.pendingAskUserBySessionId[sessionId]);
  const key = approval?.batchId ?? question?.interruptId;
  useFocusBack(sessionId, key);
  useShortcut({
    id: "chat.answerAgent",
    keys: ANSWER_KEYS,
    ...(key && { label: () => t("approval.attentionDock.reviewAndDecide", "审阅并决定") }),
    isEnabled: () => key !== undefined,
    run: () => focusFirst(box.current!),
  });
  const news = approval
    ? t("review.title", "需要确认执行操作")
    : t("messages.askUserWaiting", "等待你的回答…");
  const howToAnswer = t("askUser.keysToAnswer", "按 {{keys}} 回答", { keys: formatKeys(ANSWER_KEYS) });
  return (
    <>
      <Spoken words={key ? `${news} ${howToAnswer}` : ""} of={key} />
      <div ref={box} className="@container/waiting flex min-h-0 flex-col empty:hidden">
        <LateParts>
          {approval ? (
            <ApprovalAttentionDock key={approval.batchId} approval={approval} />
          ) : (
            question && <PendingAskUserPanel key={question.interruptId} question={question} />
          )}
        </LateParts>
      </div>
    </>
  );
}

/** The card says which control a person most likely wants. */
function focusFirst(box: HTMLElement): void {
  const first = box.querySelector<HTMLElement>("[data-first-focus]") ?? tabStopsIn(box)[0];
  first?.focus();
}

/** Who has answered goes on writing: the focus would else be lost with the card. */
function useFocusBack(sessionId: string, key: string | undefined): void {
  const isAnswering = useChatStore(
    ({ approvalSubmittingBySessionId, askUserSubmittingBySessionId }) =>
      approvalSubmittingBySessionId[sessionId] === true || askUserSubmittingBySessionId[sessionId] === true,
  );
  const wasAnswering = useRef(false);
  useEffect(
    () => () => {
      // another window's answer leaves the keyboard alone: half a sentence would go on in the composer
      if (key && wasAnswering.current && isFocusLost()) chatActions().focusComposer(sessionId);
    },
    [key, sessionId],
  );
  useEffect(() => {
    wasAnswering.current = isAnswering;
  }, [isAnswering]);
}
