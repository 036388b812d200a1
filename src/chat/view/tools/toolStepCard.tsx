/*
 * Draws a tool call as one line in the chat, with details below it. Importing the module registers
 * one view for three kinds of entry; it brings them to one form of block and gives the work of
 * agents to a step of its own. For the rest, `useToolCall` joins block, result and run into one
 * call. Its phase and the card defined for the tool's name then decide on the wording, the state
 * at the side, and whether there are details and if they start open.
 */
import { Moon } from "lucide-react";
import { type ReactNode, useMemo } from "react";
import { useTranslation } from "react-i18next";
import type { ToolUseBlock } from "#protocol/agent/messages.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { Badge } from "#src/ui/badge.tsx";
import { StepLine, StepSubject } from "../bubbles/stepLine.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { type EntryViewProps, registerEntryView } from "#src/chat/runtime/entryViews.ts";
import { useKeptOpen } from "../kept.ts";
import { projectionOf } from "#src/chat/runtime/runState.ts";
import { guestShareOf } from "#src/chat/runtime/sharedSessionAccess.ts";
import {
  getToolDisplayName,
  type ToolCall,
  getToolCardDefinition,
  ToolIcon,
  type ToolPhase,
} from "#src/chat/runtime/toolCards.tsx";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { withoutDisguise } from "../approvals/plainText.ts";
import { SubagentStep } from "../subagents/subagentStep.tsx";
import { answerOf } from "./answers.ts";
import { GenericToolCard } from "./genericToolCard.tsx";
import { computeDiffStats } from "./changes.ts";
import { commandOf, failureOf } from "./failures.ts";
import "./furtherCards.tsx";
import { MediaImageInlineCard } from "./mediaImageInlineCard.tsx";
import "./ownCards.tsx";
import { toolUseIn } from "./serviceCalls.ts";
import { wasStopped } from "./commandResult.ts";
import { isSuspicious } from "./suspicious.ts";
import { useToolCall } from "./useToolCall.ts";

registerEntryView("tool_use", ToolEntry);
registerEntryView("server_tool_use", ToolEntry);
registerEntryView("mcp_tool_use", ToolEntry);

function ToolEntry(props: EntryViewProps) {
  const { block: given } = props.entry;
  // Kept between renders, because `useToolCall` reads the input anew whenever it gets another
  // block object.
  const block = useMemo(() => toolUseIn(given), [given]);
  if (!block) return null;
  // what hands out work stands in a group of its own
  return block.name === "agent" ? <SubagentStep {...props} /> : <ToolStepCard {...props} block={block} />;
}

/** One call of a tool: a line that says what it does and how it stands, and what came of it on a press. */
function ToolStepCard({
  block,
  isInFocus,
  tabScopeKey,
  ...sources
}: EntryViewProps & { block: ToolUseBlock }) {
  const { t } = useTranslation("chat");
  const call = useToolCall({ block, ...sources });
  const card = getToolCardDefinition(call.name);
  // colleagues see which step it was, and nothing of what it was about
  const isBare = Object.keys(call.input).length === 0 && guestShareOf(sources.sessionId) !== undefined;
  // The selector takes nothing from its argument and asks `projectionOf` instead; the subscription
  // only makes it run again when the runtime store changes.
  const waitsForOwner = useChatRuntimeStore(
    () => isBare && projectionOf(sources.sessionId)?.authoritativeRunState?.status === "waiting_user",
  );
  // While the arguments still arrive, only a card that opens first has details. A card that says
  // everything in its line gets them on failure alone: done, it can't be toggled, but failed, it
  // can, so that the error can be read.
  const hasDetails =
    !isBare &&
    (call.phase !== "calling" || card?.isOpenFirst === true) &&
    (call.phase === "failed" || !card?.isWholeInLine);
  // while it waits, the approval shows the same
  const opensItself =
    card?.isOpenFirst === true && !["queued", "waiting", "failed", "dropped"].includes(call.phase);
  // Being in focus opens only cards that open by themselves, while `staysOpen` and a suspicious
  // result need no focus. The key holds the call's id, so two calls of the same tool are told
  // apart.
  const [isOpen, setOpen] = useKeptOpen(
    `tool:${call.id}`,
    card?.staysOpen || isSuspicious(call) || (isInFocus && opensItself),
  );
  // Has to stay below the hooks, since a return above them would change their number from one
  // render to the next. A failed or dropped call goes on to the ordinary line, even if its card
  // stands alone.
  if (card?.standsAlone && card.View && !["failed", "dropped"].includes(call.phase))
    return <card.View call={call} sessionId={sources.sessionId} tabScopeKey={tabScopeKey} />;
  // A failed call has an error and no data from `readAnswer`, so the tool's own view would have
  // nothing to draw.
  const View = call.phase === "failed" ? GenericToolCard : (card?.View ?? GenericToolCard);
  return (
    <>
      <StepLine
        icon={<ToolIcon toolName={call.name} />}
        hasFailed={failureOf(call) !== undefined}
        isOpen={isOpen && hasDetails}
        onToggle={hasDetails ? () => setOpen(!isOpen) : undefined}
        aside={<State call={call} waitsForOwner={waitsForOwner} />}
      >
        <Label call={call} />
      </StepLine>
      {call.data["passed_over"] === true && (
        <p className="ml-6 text-sm text-muted">
          {t("askUser.autoSkipped", "Agent 的问题已自动跳过，将根据你的新消息继续执行")}
        </p>
      )}
      <MediaImageInlineCard call={call} result={sources.result} sessionId={sources.sessionId} />
      {isOpen && hasDetails && (
        <div className="mt-1 mb-2">
          <LateParts>
            <View call={call} sessionId={sources.sessionId} tabScopeKey={tabScopeKey} />
          </LateParts>
        </div>
      )}
    </>
  );
}

/**
 * Tries the wordings from the most telling to the plainest. Without a subject only the tool's name
 * is left. The sentence in `done` is for finished calls; any other phase, and a finished call
 * whose card lacks `done`, takes the one in `doing`. Only cards with neither sentence to use get
 * as far as the exact words, the bare subject, or name and subject together.
 */
function Label({ call: { name, input, data, phase } }: { call: ToolCall }) {
  const { t } = useTranslation("chat");
  const card = getToolCardDefinition(name);
  const subject = card?.compactSummary?.(input, data);
  if (!subject) return getToolDisplayName(name);
  if (card?.done && phase === "done") return withSubject(t(card.done, { subject: PLACE }), subject);
  if (card?.doing) return withSubject(t(card.doing, { subject: PLACE }), subject);
  const exactly = card?.exactly?.(input, data);
  // words of any length leave room for what they stand for; with a width in % the line would count them whole
  if (exactly)
    return (
      <>
        <span className="mr-2 inline-block max-w-[min(26rem,50cqw)] truncate align-bottom text-foreground">
          {subject}
        </span>
        <span className="font-mono text-sm">{withoutDisguise(exactly.replace(/[\s\u2800]+/g, " "))}</span>
      </>
    );
  if (card?.speaksForItself) return <StepSubject>{subject}</StepSubject>;
  return (
    <>
      {getToolDisplayName(name)} <StepSubject>{subject}</StepSubject>
    </>
  );
}

/** Stands in a sentence for what is drawn in another colour. */
const PLACE = "\uFFFC";

/**
 * The sentence was translated with `PLACE` as its subject and is cut there, so each language may
 * put the subject where its grammar wants it. If a translation has no such place, `after` is
 * undefined and the subject follows the whole sentence.
 */
function withSubject(sentence: string, subject: string): ReactNode {
  const [before, after] = sentence.split(PLACE);
  return (
    <>
      {before}
      <StepSubject>{subject}</StepSubject>
      {after}
    </>
  );
}

/**
 * Phases that are missing here, such as `queued` and `done`, go on to the later checks in `State`.
 */
const STATES: Partial<Record<ToolPhase, TextKey>> = {
  calling: "chat:blockTimeline.toolUse.calling",
  running: "chat:blockTimeline.toolUse.executing",
};

/**
 * The first check that holds wins, so their order matters. A failure outranks every phase, and the
 * two special cases of `running` must stand above the lookup in `STATES`, which would otherwise
 * answer for them with the ordinary text.
 */
function State({ call, waitsForOwner }: { call: ToolCall; waitsForOwner: boolean }) {
  const { t } = useTranslation(["chat", "kivchat"]);
  const { phase, data } = call;
  const failure = failureOf(call);
  if (failure) return <span className="text-danger">{failure}</span>;
  if (phase === "waiting") return <span className="text-warning">{t("step.waiting", "等待你的决定")}</span>;
  if (phase === "dropped") return t("blockTimeline.partial.aborted", "已中断");
  if (phase === "running" && waitsForOwner)
    return (
      <span className="text-muted">{t("kivchat:agentStep.waitsForOwner", "正在等待其所有者确认…")}</span>
    );
  if (phase === "running" && call.keepsFiles)
    return <span className="text-running">{t("step.keepingFiles", "正在先保留此文件夹的副本…")}</span>;
  const state = STATES[phase];
  if (state) return <span className="text-running">{t(state)}</span>;
  if (commandOf(call)?.backgrounded)
    return (
      <Badge className="inline-flex items-center gap-1">
        <Moon size={11} aria-hidden />
        {t("card.background_task", "后台")}
      </Badge>
    );
  // to stop one is what the other tool is for
  if (call.name !== "stop_terminal" && commandOf(call) && wasStopped(answerOf(data)))
    return t("card.terminated", "已终止");
  // Comes after the checks for background and stopped commands, so those get their own words and
  // not the doubt.
  if (isSuspicious(call))
    return (
      <span title={t("toolError.suspiciousBadgeTooltip", "工具报告成功，但结果看起来像是失败")}>
        <Badge tone="warning">{t("toolError.suspiciousBadge", "结果可疑")}</Badge>
      </span>
    );
  return <Counts data={data} />;
}

/**
 * With 3 lines added and none removed, only "+3" is drawn, while the label still names both
 * numbers. A call that changed no lines shows nothing at all.
 */
function Counts({ data }: Pick<ToolCall, "data">) {
  const { t } = useTranslation("chat");
  const { added, removed } = useMemo(() => computeDiffStats(answerOf(data)), [data]);
  if (!added && !removed) return null;
  return (
    <span
      role="img"
      aria-label={t("card.diffStats", "新增 {{insertions}} 行，删除 {{deletions}} 行", {
        insertions: added,
        deletions: removed,
      })}
    >
      {added > 0 && <span className="text-success">+{added}</span>}{" "}
      {removed > 0 && <span className="text-danger">−{removed}</span>}
    </span>
  );
}
