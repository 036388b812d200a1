/*
 * Asks for a decision on a batch of actions and turns the answers into the list given to
 * `onSubmit`. Choices are collected per `request_id`, and each button that answers ends in
 * `submit`, which holds the checks on timing and reading. One of three footers is drawn: refusal
 * only when the agent works elsewhere, a direct yes or no for a lone action, or a confirm button
 * with shortcuts for several. Approving asks for more than refusing, as it also depends on the
 * content having been in view.
 */
import { ArrowDown, Check, ChevronDown, CirclePause, Timer, X } from "lucide-react";
import { type ReactNode, useId } from "react";
import { useTranslation } from "react-i18next";
import type { ApprovalDecision } from "#protocol/agent/interactions.ts";
import type { ApprovalActionRequest, PendingApproval } from "#src/chat/runtime/types.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { clockText } from "#src/ui/times.ts";
import { AnswerKeys } from "../answerKeys.tsx";
import { useRipe } from "../ripe.tsx";
import { useHalfAnswer } from "../useHalfAnswer.ts";
import { ApprovalActionRow, ReasonField, ScopeMenu } from "./approvalActionRow.tsx";
import {
  allowRest,
  areAllDecided,
  type Choice,
  type Choices,
  decideAll,
  decisionsOf,
  reasonsIn,
} from "./decisions.ts";
import { ApprovalTierUpgradeButton } from "./tierUpgrade.tsx";
import { useApprovalCountdown } from "./useApprovalCountdown.ts";
import { useSeenWhole } from "./useSeenWhole.ts";

export interface ApprovalCardProps {
  approval: PendingApproval;
  isSubmitting: boolean;
  /** Whether the agent works on another device, and only there can this be allowed. */
  isElsewhere: boolean;
  showPath: (path: string) => string;
  onSubmit: (decisions: ApprovalDecision[]) => void;
  /** Has the agent go on here; missing where its workspace is elsewhere, too. */
  onContinueHere?: () => void;
  /** Shows the conversation again; the question stays open. */
  onFold: () => void;
  /** What stands beside the button that folds the card. */
  headerActions?: ReactNode;
}

/** What the agent wants to do, each action with a choice of its own. */
export function ApprovalCard({
  approval,
  isSubmitting,
  isElsewhere,
  showPath,
  onSubmit,
  onContinueHere,
  onFold,
  headerActions,
}: ApprovalCardProps) {
  const { t } = useTranslation("chat");
  const titleId = useId();
  const actionsId = useId();
  const { checkRipe, tellTooSoon, notice } = useRipe();
  const { sessionId, batchId, actionRequests: actions, message, submitError } = approval;
  // The half-finished answer is keyed by session and batch, so choices made for one batch don't
  // turn up in another. The last function hands over the choices together with the reasons written
  // in them.
  const [choices, setChoices] = useHalfAnswer<Choices>(
    { sessionId, interruptId: batchId },
    () => ({}),
    (answer) => ({ answer, words: reasonsIn(answer) }),
  );
  // Set only when there is exactly one action; otherwise it is undefined and the card treats the
  // request as a batch.
  const [single] = actions.length === 1 ? actions : [];
  // True when the footer alone decides. The rows then get no choice, which removes their own
  // controls.
  const hasOneChoice = isElsewhere || single !== undefined;
  const remaining = useApprovalCountdown(approval.expiresAt);

  // Merges into what is already stored: `{ scope: "thread" }` followed by `{ outcome: "approve" }`
  // leaves both. A field sent as undefined overwrites as well, which is how the footer takes an
  // outcome back. The function form builds on the latest state, so quick changes in a row aren't
  // lost.
  const choose = ({ request_id: id }: ApprovalActionRequest, choice: Choice) =>
    setChoices((before) => ({ ...before, [id]: { ...before[id], ...choice } }));
  const { box, isSeen, isRead, goOn } = useSeenWhole();
  const submit = (decided: Choices) => {
    // A press that comes too early, a second one during submission and a batch with open actions
    // all stop here. `decided` is a parameter because callers often submit a choice that isn't in
    // the state yet.
    if (!checkRipe() || isSubmitting || !areAllDecided(actions, decided)) return;
    const decisions = decisionsOf(actions, decided);
    // Refusals alone go out without having been read, but one approval among them makes the whole
    // batch depend on `isRead()`. If that fails nothing is sent: the press either reports that it
    // came too soon or, with content still unseen, moves on to it.
    if (decisions.every(({ outcome }) => outcome === "reject") || isRead()) onSubmit(decisions);
    else if (isSeen) tellTooSoon();
    else goOn();
  };
  /** Decides on all actions at once. What was said about one of them isn't turned round unseen. */
  const submitAll = (outcome: "approve" | "reject") => {
    const decided = decideAll(actions, choices, outcome);
    // An undecided action counts as agreeing. With A rejected and B open, "approve" would turn A,
    // so the new choices are only shown and a further press has to send them. With A approved and
    // B open nothing is turned, and the batch is submitted at once.
    const isChanged = actions.some(({ request_id: id }) => (choices[id]?.outcome ?? outcome) !== outcome);
    if (!isChanged) submit(decided);
    else if (checkRipe()) setChoices(() => decided);
  };
  // Handed to the upgrade button as its check. It asks for the same ripeness and reading as an
  // approval through `submit`, but gives its answer as a boolean.
  const isMeant = () => {
    if (checkRipe() && isRead()) return true;
    tellTooSoon();
    return false;
  };
  // Shared by the two footers that can allow. `MainButton` takes only the fields it names and
  // leaves the rest.
  const footer = { choices, isSubmitting, isSeen, goOn, submit };
  const upgrade = (
    <ApprovalTierUpgradeButton
      sessionId={approval.sessionId}
      isBesideAllowAll={!single}
      disabled={isSubmitting || !isSeen}
      isMeant={isMeant}
      onAllow={() => submit(allowRest(actions, choices))}
    />
  );

  // Only the middle part scrolls; header and footer don't shrink, so the buttons stay in reach
  // under long content. Buttons that allow wait for `isSeen` or change their task until then,
  // while those that refuse work from the start.
  return (
    <section
      aria-labelledby={titleId}
      className="flex max-h-[min(64vh,36rem)] min-h-32 flex-col overflow-hidden rounded-sheet border border-warning-mark/55 bg-raised"
    >
      <header className="flex min-h-10 shrink-0 items-center gap-2 border-b border-line pr-1.5 pl-3">
        <CirclePause size={16} aria-hidden className="shrink-0 fill-warning-mark text-raised" />
        <h2 id={titleId} className="truncate font-semibold">
          {t("review.title", "需要确认执行操作")}
        </h2>
        {!single && (
          <span className="shrink-0 text-muted">
            {t("review.count", "{{count}} 个操作", { count: actions.length })}
          </span>
        )}
        <span className="flex-1" />
        {remaining !== undefined && (
          <span className="flex items-center gap-1 text-muted tabular-nums">
            <Timer size={14} aria-hidden />
            {clockText(remaining)}
          </span>
        )}
        <AnswerKeys />
        {headerActions}
        <IconButton
          size="small"
          label={t("approval.attentionDock.hideDetails", "收起详情")}
          aria-expanded
          onClick={onFold}
        >
          <ChevronDown size={14} />
        </IconButton>
      </header>
      <div ref={box} className="relative min-h-0 scroll-edges overflow-y-auto">
        {message && <p className="px-3 pt-2 text-muted">{message}</p>}
        {/* the space below one alone belongs to its buttons, which stay when it scrolls */}
        <ul id={actionsId} className={cx("divide-y divide-line", hasOneChoice && "[&>li]:pb-0")}>
          {actions.map((action) => (
            <ApprovalActionRow
              key={action.request_id}
              action={action}
              sessionId={approval.sessionId}
              // one alone is decided by the card's own buttons
              choice={hasOneChoice ? undefined : (choices[action.request_id] ?? {})}
              isDisabled={isSubmitting}
              canAllow={!isElsewhere}
              showPath={showPath}
              onChoose={(choice) => {
                // `choose` has no check of its own, so an early press on a row has to be stopped
                // here.
                if (!checkRipe()) return;
                // For a lone action the row's folder button is a full answer. The merged choice
                // goes straight to `submit`, since a state update wouldn't be visible in `choices`
                // until the next render.
                if (single) submit({ [action.request_id]: { ...choices[action.request_id], ...choice } });
                else choose(action, choice);
              }}
            />
          ))}
        </ul>
      </div>
      {notice}
      {submitError && (
        <StatusNotice tone="danger" size="sm" className="mx-3 mb-1" description={submitError} />
      )}
      {isElsewhere ? (
        <footer className="flex shrink-0 items-center gap-3 p-3">
          <p className="min-w-0 flex-1 text-muted">
            {t("approval.allowedThere", "只能在 Agent 工作的设备上允许，在这里可以拒绝。")}
          </p>
          <Button
            data-first-focus
            aria-describedby={actionsId}
            loading={isSubmitting}
            onClick={() => submit(decideAll(actions, choices, "reject"))}
          >
            {single ? t("review.rejected", "拒绝") : t("review.rejectAll", "全部拒绝")}
          </Button>
          {onContinueHere && (
            <Button variant="primary" disabled={isSubmitting} onClick={onContinueHere}>
              {t("takeOver.confirm", "在这里继续")}
            </Button>
          )}
        </footer>
      ) : single ? (
        <SingleFooter
          {...footer}
          action={single}
          actionsId={actionsId}
          upgrade={upgrade}
          onChoose={(choice) => choose(single, choice)}
        />
      ) : (
        <footer className="flex shrink-0 flex-wrap items-center justify-end gap-1 border-t border-line p-3">
          <Button
            data-first-focus={isSeen || undefined}
            aria-describedby={actionsId}
            variant="ghost"
            className="-ml-3"
            disabled={isSubmitting || !isSeen}
            onClick={() => submitAll("approve")}
          >
            {t("review.approveAll", "全部允许")}
          </Button>
          <Button variant="ghost" disabled={isSubmitting} onClick={() => submitAll("reject")}>
            {t("review.rejectAll", "全部拒绝")}
          </Button>
          {upgrade}
          <span className="flex-1" />
          <MainButton
            {...footer}
            allows={isSeen ? undefined : actionsId}
            disabled={!areAllDecided(actions, choices)}
            onClick={() => submit(choices)}
          >
            {t("review.submit", "确认")}
          </MainButton>
        </footer>
      )}
    </section>
  );
}

interface MainButtonProps {
  isSubmitting: boolean;
  /** Whether all that would happen has been in sight. */
  isSeen: boolean;
  /**
   * Called in place of `onClick` as long as `isSeen` is false.
   */
  goOn: () => void;
  icon?: ReactNode;
  disabled?: boolean;
  /** What the keys of the card lead to: whoever hears it there hears also what it would allow. */
  allows?: string;
  onClick: () => void;
  children: string;
}

/** The button that allows a call. Nobody allows what they can't have seen: till then it shows the rest. */
function MainButton({
  isSubmitting,
  isSeen,
  goOn,
  icon,
  disabled,
  allows,
  onClick,
  children,
}: MainButtonProps) {
  const { t } = useTranslation("chat");
  // `disabled` counts only once everything has been seen. Before that the button has to stay
  // usable even with undecided actions, or it couldn't lead to the rest of the content.
  return (
    <Button
      data-first-focus={allows}
      aria-describedby={allows}
      variant="primary"
      icon={isSeen ? icon : <ArrowDown size={14} />}
      loading={isSubmitting}
      disabled={isSeen && disabled}
      onClick={isSeen ? onClick : goOn}
    >
      {isSeen ? children : t("approval.showRest", "查看其余内容")}
    </Button>
  );
}

interface SingleFooterProps extends Pick<MainButtonProps, "isSubmitting" | "isSeen" | "goOn"> {
  action: ApprovalActionRequest;
  actionsId: string;
  choices: Choices;
  upgrade: ReactNode;
  onChoose: (choice: Choice) => void;
  submit: (choices: Choices) => void;
}

/** “Allow” is one press. “Reject” asks why first, which the agent works better with than a bare no. */
function SingleFooter({
  action,
  actionsId,
  choices,
  upgrade,
  isSubmitting,
  isSeen,
  goOn,
  onChoose,
  submit,
}: SingleFooterProps) {
  const { t } = useTranslation("chat");
  const { request_id: id } = action;
  const choice = choices[id] ?? {};
  // Sends the stored scope and reason along with the outcome, without storing the outcome first.
  const decide = (outcome: Choice["outcome"]) => submit({ [id]: { ...choice, outcome } });
  // Clears only the outcome. The reason stays in the choice, so pressing reject again brings the
  // text back.
  const goBack = () => onChoose({ outcome: undefined });
  // Pressing reject has so far only stored the outcome; the refusal goes out with Enter or the
  // button here. The two footers carry different keys, so React mounts a new one and the reason
  // field's ref runs afresh.
  if (choice.outcome === "reject")
    return (
      <footer key="why" className="flex shrink-0 items-end gap-2 p-3">
        <ReasonField
          value={choice.reason}
          isDisabled={isSubmitting}
          onChange={(reason) => onChoose({ reason })}
          onEnter={() => decide("reject")}
          onEscape={goBack}
        />
        <IconButton label={t("common:back", "返回")} onClick={goBack}>
          <X size={16} />
        </IconButton>
        <Button variant="primary" loading={isSubmitting} onClick={() => decide("reject")}>
          {t("review.rejected", "拒绝")}
        </Button>
      </footer>
    );
  // `allows` is passed whether or not the action has been seen, so the first focus stays on this
  // main button. In the footer for several actions it moves to the button that allows all once
  // everything is seen.
  return (
    <footer
      key="choice"
      className="flex shrink-0 flex-wrap items-center justify-end gap-2 p-3 @max-[320px]/column:gap-x-1"
    >
      <span className="mr-auto flex empty:hidden">{upgrade}</span>
      <ScopeMenu action={action} scope={choice.scope} onChange={(scope) => onChoose({ scope })} />
      <Button disabled={isSubmitting} onClick={() => onChoose({ outcome: "reject" })}>
        {t("review.rejected", "拒绝")}
      </Button>
      <MainButton
        isSubmitting={isSubmitting}
        isSeen={isSeen}
        goOn={goOn}
        allows={actionsId}
        icon={<Check size={14} className="@max-[320px]/column:hidden" />}
        onClick={() => decide("approve")}
      >
        {t("review.approved", "允许")}
      </MainButton>
    </footer>
  );
}
