/*
 * Draws the subagents that a turn's calls have started as one group that folds. `runsOfCall` makes
 * one or more lines of each call, from its result and from the live subagents, and the header
 * counts them. A line opens in place, where its messages load late, or in a tab. What is open is
 * kept under keys made from the group's id. Since an opened line may hold further groups,
 * `HeadersAbove` hands down how far below the upper edge the next header has to stick.
 */
import { Bot, PanelRight } from "lucide-react";
import { createContext, useContext } from "react";
import { useTranslation } from "react-i18next";
import { isBlock, type ToolResultBlock } from "#protocol/agent/messages.ts";
import { hasSubagentEnded } from "#protocol/agent/subagents.ts";
import { useSubagents } from "#src/chat/runtime/subagents.ts";
import { labelled } from "#src/services/phrases.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import type { TurnEntry } from "../bubbles/groupToolEntries.ts";
import { StepLine } from "../bubbles/stepLine.tsx";
import { useKept, useKeptOpen } from "../kept.ts";
import { openSubagentTab, SUBAGENT_TAB } from "./openSubagentTab.ts";
import { subagentRowProgressText } from "./subagentRowProgressText.ts";
import { runsOfCall, type ShownSubagent } from "./runsOfCall.ts";
import { SubagentSign } from "./subagentSign.tsx";
import { SubagentSkeleton } from "./subagentStates.tsx";
import { formatClock, useLiveElapsedMs } from "./useLiveElapsedMs.ts";

/** What a subagent does, loaded late: these are messages within messages. */
const SubagentDetailPane = late(() => import("./subagentDetailPane.tsx"));

export interface SubagentDispatchGroupProps {
  /**
   * Part of the keys under which the open state is kept: if it changed for the same group, that
   * state would no longer be found.
   */
  id: string;
  calls: readonly TurnEntry[];
  /**
   * By the id of the tool use. A call that has no entry here is taken as not answered yet.
   */
  results: ReadonlyMap<string, ToolResultBlock>;
  sessionId: string;
  /**
   * With null, the lines have no button that opens a tab.
   */
  tabScopeKey: string | null;
  /**
   * Decides how a call shows that has neither a result nor a live subagent: as "starting" while
   * the turn goes on, else as "cancelled".
   */
  isLive: boolean;
}

/** How many subagents show at first, where there are more. */
const MOST_SHOWN = 6;
/**
 * One less than `MOST_SHOWN`, so that the fold never hides a single line: 6 subagents all show,
 * while of 7 the first 5 show and the button offers the other 2.
 */
const FIRST_SHOWN = 5;

/** Work that an agent has handed out: a line for each subagent, and on a press what that one does. */
export function SubagentDispatchGroup({
  id,
  calls,
  results,
  sessionId,
  tabScopeKey,
  isLive,
}: SubagentDispatchGroupProps) {
  const { t } = useTranslation("chat");
  const known = useSubagents(sessionId);
  const [isOpen, setOpen] = useKeptOpen(`subagents:${id}`, true);
  // Kept apart from `isOpen`, so folding the group leaves the choice between some lines and all of
  // them as it was.
  const [isWhole, setWhole] = useKeptOpen(`subagents-whole:${id}`);
  // One id for the whole group: opening a line closes the one that was open before.
  const [shownId, setShownId] = useKept<string | null>(`subagents-shown:${id}`, null);
  // A call can give several runs, and an entry that is no tool use gives none. The call's id goes
  // along as the key for a line whose run has no id yet.
  const runs = calls.flatMap(({ entry: { block } }) =>
    isBlock(block, "tool_use")
      ? runsOfCall({ block, result: results.get(block.id), isLive }, known).map((run) => ({
          run,
          callId: block.id,
        }))
      : [],
  );
  // "starting" is asked about first, as it is no status of the protocol and `hasSubagentEnded`
  // needn't know it. Queued subagents don't count as running, though the header's total includes
  // them.
  const running = runs.filter(
    ({ run: { status } }) => status === "starting" || (status !== "queued" && !hasSubagentEnded(status)),
  ).length;
  // With 9 runs and the list folded, 9 - 5 = 4 are hidden and the slice below takes the first 5.
  // Unfolded it is 0 and the slice takes all; the button stays, because it depends on the number
  // of runs and not on this.
  const hidden = isWhole || runs.length <= MOST_SHOWN ? 0 : runs.length - FIRST_SHOWN;
  return (
    <>
      <StepLine
        icon={<Bot size={16} aria-hidden />}
        isOpen={isOpen}
        onToggle={() => setOpen(!isOpen)}
        aside={
          running > 0 && (
            <span className="text-running">
              {t("subagent.dispatch.running", "{{count}} 个进行中", { count: running })}
            </span>
          )
        }
      >
        <span className="text-foreground">
          {t("subagent.dispatch.header", "派发了 {{count}} 个子任务", { count: runs.length })}
        </span>
      </StepLine>
      {isOpen && (
        <ul className="mt-1 mb-2 overflow-clip rounded-card border border-line bg-sunken">
          {runs.slice(0, runs.length - hidden).map(({ run, callId }) => (
            <SubagentRow
              key={run.subagentRunId ?? callId}
              run={run}
              sessionId={sessionId}
              tabScopeKey={tabScopeKey}
              isOpen={run.subagentRunId !== undefined && run.subagentRunId === shownId}
              onToggle={() => setShownId(run.subagentRunId === shownId ? null : (run.subagentRunId ?? null))}
            />
          ))}
          {runs.length > MOST_SHOWN && (
            <li className="border-t border-line p-1">
              <Button size="small" variant="quiet" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
                {isWhole
                  ? t("subagent.aggregate.rowsCollapse", "收起")
                  : t("subagent.aggregate.rowsExpand", "展开剩余 {{count}} 个", { count: hidden })}
              </Button>
            </li>
          )}
        </ul>
      )}
    </>
  );
}

interface SubagentRowProps {
  /**
   * May lack a run id while its call has only just been made; the line then offers nothing to
   * open.
   */
  run: ShownSubagent;
  sessionId: string;
  tabScopeKey: string | null;
  isOpen: boolean;
  onToggle: () => void;
}

/**
 * The button that opens the line is laid over the whole of it, so a press anywhere counts. The
 * button for the tab comes after it in the markup and so lies on top; moved before it, it would no
 * longer get the presses.
 */
function SubagentRow({ run, sessionId, tabScopeKey, isOpen, onToggle }: SubagentRowProps) {
  const { t } = useTranslation("chat");
  const { subagentRunId: id, label, role, model, status, started_at, ended_at, isAsking } = run;
  const isRunning = status === "running";
  const elapsed = useLiveElapsedMs(started_at, ended_at, isRunning);
  // A hook can't be skipped, so a missing scope is passed as an empty key.
  const { activeKey } = useTabScope(tabScopeKey ?? "");
  // Compares the type and id of the active tab, such as `subagent_session:r1` for the run `r1`.
  // The check for undefined keeps a run without an id from being compared as
  // `subagent_session:undefined`.
  const isInTab = id !== undefined && activeKey === `${SUBAGENT_TAB}:${id}`;
  // `||` and not `??`, since the label is an empty string where the call had neither a description
  // nor a prompt.
  const name = label || t("subagent.tab.fallbackTitle", "子 Agent");
  // 0 outside any opened line, and `ROW_PX` more for each opened line around this one.
  const top = useContext(HeadersAbove);
  return (
    <li className="border-line not-first:border-t">
      <div
        className={cx(
          "group relative flex min-h-12 items-center gap-2 px-3 py-1.5 hover:bg-hover",
          isInTab && "bg-selected",
          // stays in sight over what it does
          isOpen && "sticky z-1 border-b border-line bg-sunken",
        )}
        style={{ top }}
      >
        <span className="flex w-4 shrink-0 self-start pt-0.75">
          <SubagentSign status={isAsking ? "asking" : status} />
        </span>
        <span className="min-w-0 flex-1">
          <span className="flex items-baseline gap-2">
            <b className="truncate font-semibold" title={name}>
              {name}
            </b>
            {role && <Badge tone="accent">{role}</Badge>}
            <span className="min-w-0 shrink-[2] truncate text-sm text-faint">{model}</span>
          </span>
          <span className={cx("block truncate text-sm", isAsking ? "text-warning" : "text-muted")}>
            {isAsking ? t("step.waiting", "等待你的决定") : subagentRowProgressText(run, t)}
          </span>
        </span>
        {id && (
          <button
            type="button"
            aria-expanded={isOpen}
            aria-label={labelled(
              name,
              isOpen ? t("subagent.inline.collapse", "收起") : t("subagent.inline.expand", "展开执行流"),
            )}
            onClick={onToggle}
            className="absolute inset-0 -outline-offset-2"
          />
        )}
        {elapsed !== null && (
          <span className="shrink-0 self-start text-sm text-faint tabular-nums group-focus-within:invisible group-hover:invisible">
            {formatClock(elapsed)}
          </span>
        )}
        {id && tabScopeKey && (
          <IconButton
            size="small"
            label={t("subagent.openInTab", "在标签页中打开")}
            className="absolute top-1.5 right-2 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
            onClick={() => openSubagentTab(tabScopeKey, { id, name, sessionId })}
          >
            <PanelRight size={14} />
          </IconButton>
        )}
      </div>
      {id && isOpen && (
        <div className="px-3 py-2">
          <HeadersAbove value={top + ROW_PX}>
            <LateParts fallback={<SubagentSkeleton />}>
              <SubagentDetailPane subagentRunId={id} parentSessionId={sessionId} tabScopeKey={tabScopeKey} />
            </LateParts>
          </HeadersAbove>
        </div>
      )}
    </li>
  );
}

/** How much of the conversation's upper edge the open lines around a line take. */
const HeadersAbove = createContext(0);
/**
 * The least height of a line in pixels, which must agree with `min-h-12` (12 × 4 = 48 at the usual
 * root size). Lines within an opened line get a top of 48, those one level deeper 96.
 */
const ROW_PX = 48;
