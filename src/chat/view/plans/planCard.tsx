import { ChevronDown, Circle, ListChecks } from "lucide-react";
import { useId, useState } from "react";
import { useTranslation } from "react-i18next";
import type { PlanProposal } from "#protocol/agent/plans.ts";
import { useIsFreedThere } from "#src/chat/runtime/agentMode.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import type { ResultViewProps } from "#src/chat/runtime/resultViews.ts";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { downloadBlobWithToasts } from "#src/opening/storedFiles.ts";
import { labelled } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Spoken } from "#src/ui/spoken.tsx";
import { MarkdownRenderer } from "../markdownRenderer.tsx";
import { useKeptOpen } from "../kept.ts";
import { useIsOwnSession } from "../useIsOwnSession.ts";
import { linkToPlan } from "./linkToPlan.ts";
import { bringsPlan, executeApprovedPlan, planText } from "./planMessages.ts";
import { parsePlanBlock, planOfCall } from "./readPlan.ts";

/** A plan as its agent proposes it; it grows while it is written. */
export const ProposedPlan = ({ call: { id, input, phase }, ...rest }: ToolCardProps) => (
  <PlanProposalCard plan={planOfCall(id, input)} isWhole={phase === "done"} {...rest} />
);

/** A plan that was handed over as a result. */
export function PlanResult({ payload, ...rest }: ResultViewProps) {
  // A payload that names no call, file or document gives null, and then nothing is rendered.
  const plan = parsePlanBlock(payload);
  return plan && <PlanProposalCard plan={plan} {...rest} />;
}

export interface PlanProposalCardProps {
  plan: PlanProposal;
  /** Whether the plan is all there; more of it is to come otherwise. */
  isWhole?: boolean;
  /**
   * The session that is searched for a message carrying out the plan, and that gets this message
   * when the button is pressed.
   */
  sessionId: string;
  tabScopeKey: string | null;
}

/** What the agent would do: the person has it carried out, keeps it, or says what should be different. */
export function PlanProposalCard({ plan, isWhole = true, sessionId, tabScopeKey }: PlanProposalCardProps) {
  const { t } = useTranslation("plan");
  const titleId = useId();
  const { plan_name: name, plan_ref: ref, overview, todos, body } = plan;
  // Keyed by the plan's reference and not by the card, so two cards of one plan ask for the same
  // key. The readers build each reference with kind first, so equal references also give equal
  // JSON, such as {"kind":"call","id":"c"}.
  const [isOpen, setOpen] = useKeptOpen(`plan:${JSON.stringify(ref)}`, false);
  // Undefined for a plan of a call, for which the footer offers saving as a file instead of
  // opening.
  const link = linkToPlan(plan);
  const title = t("proposal.headerTitle", "Plan 草稿");
  return (
    <section aria-labelledby={titleId} className="my-2 rounded-card border border-line">
      <Spoken words={isWhole ? (name ? labelled(title, name) : title) : ""} />
      <header className="flex items-start gap-2 px-3 pt-2.5">
        <ListChecks size={16} aria-hidden className="mt-0.5 shrink-0 text-muted" />
        <h2 id={titleId} className="min-w-0 flex-1 font-semibold [overflow-wrap:anywhere]">
          {name || title}
        </h2>
        {name && <span className="shrink-0 text-muted">{title}</span>}
      </header>
      <div className="flex flex-col items-start gap-3 py-2 pr-3 pl-9">
        {overview && <p className="[overflow-wrap:anywhere]">{overview}</p>}
        {todos.length > 0 && (
          <div className="min-w-0">
            <h3 className="mb-1 text-sm font-semibold">
              {t("proposal.todosLabel", "Todos（{{count}} 项）", { count: todos.length })}
            </h3>
            <ul>
              {todos.map(({ id, content }) => (
                <li key={id} className="flex gap-2 py-0.5">
                  <Circle size={14} aria-hidden className="mt-0.75 shrink-0 text-muted" />
                  <span className="min-w-0 [overflow-wrap:anywhere]">{content}</span>
                </li>
              ))}
            </ul>
          </div>
        )}
        {isOpen && body && (
          <MarkdownRenderer text={body} tabScopeKey={tabScopeKey} isStreaming={!isWhole} className="w-full" />
        )}
        {body && (
          <Button
            size="small"
            variant="quiet"
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
            className="-ml-2"
          >
            {isOpen ? t("proposal.collapseButton", "收起") : t("proposal.expandButton", "展开完整方案")}
            <ChevronDown size={12} aria-hidden className={cx(isOpen && "rotate-180")} />
          </Button>
        )}
      </div>
      {isWhole && (
        <footer className="flex flex-wrap items-center justify-end gap-2 px-3 pb-3">
          {link ? (
            <Button
              variant="ghost"
              className="-ml-3"
              onClick={() => void openResourceUrlInSpace(link, tabScopeKey)}
            >
              {t("proposal.openDocButton", "打开文档")}
            </Button>
          ) : (
            <Button variant="ghost" className="-ml-3" onClick={() => void save(plan)}>
              {t("proposal.saveButton", "保存为文件")}
            </Button>
          )}
          <span className="flex-1" />
          <ExecuteButton plan={plan} sessionId={sessionId} />
        </footer>
      )}
    </section>
  );
}

/**
 * Takes one of four forms, decided by the order of the returns: nothing, a hint to answer
 * elsewhere, the words that it is done, or the button. The hooks all stand before the first
 * return, since React needs them called in the same order at each render.
 */
function ExecuteButton({ plan, sessionId }: Pick<PlanProposalCardProps, "plan" | "sessionId">) {
  const { t } = useTranslation(["plan", "chat"]);
  const [isSending, setSending] = useState(false);
  // Pending sends count too, so a plan can't be sent a second time while its first message waits.
  // The lists are built anew on each store change, but the selector returns a boolean, so the
  // component renders again only when the answer flips.
  const isExecuted = useChatStore(({ messagesBySessionId, hostPendingSendsBySessionId }) =>
    [
      ...(messagesBySessionId[sessionId] ?? []),
      ...(hostPendingSendsBySessionId[sessionId] ?? []).map(({ userMessage }) => userMessage),
    ].some((message) => bringsPlan(message, plan.plan_ref)),
  );
  const isThere = useIsFreedThere(sessionId)("agent");
  const isOwn = useIsOwnSession(sessionId);
  // Where the session isn't the person's own, a plan already carried out still shows its state
  // further down; only the open one shows nothing.
  if (!isOwn && !isExecuted) return null;
  if (isThere && !isExecuted)
    return (
      <span className="text-muted">
        {t("chat:approval.answerElsewhere", "请在 Agent 正在运行的设备上处理")}
      </span>
    );
  // During sending the message may already be in the store, which makes isExecuted true. The
  // button keeps its loading state until the sending has settled, and only then gives way to these
  // words.
  if (isExecuted && !isSending)
    return <span className="text-muted">{t("proposal.executedButton", "已执行")}</span>;
  const execute = async () => {
    setSending(true);
    // The button is freed whatever comes of the sending. If no message with the plan has reached
    // the store by then, isExecuted is still false and the person can try again. The returned
    // boolean needs no handling here, as executeApprovedPlan leaves nothing untold.
    await executeApprovedPlan(plan, sessionId).finally(() => setSending(false));
  };
  return (
    <Button variant="primary" loading={isSending} onClick={() => void execute()}>
      {isSending ? t("proposal.executingButton", "执行中…") : t("proposal.executeButton", "执行")}
    </Button>
  );
}

/**
 * A plan named "Tidy" is saved as "Tidy.md" and begins with the heading "# Tidy"; one without a
 * name becomes "plan.md" and has no heading.
 */
const save = (plan: PlanProposal) =>
  downloadBlobWithToasts(
    new Blob([planText(plan)], { type: "text/markdown" }),
    `${plan.plan_name || "plan"}.md`,
  );
