/*
 * Lists what still runs for a conversation, with a way to open each task and to stop it.
 * BackgroundTasks gathers live subagents and commands from the runtime stores, decides whether a
 * headline is needed, and hands each task to a component that knows how to open and stop its kind.
 * Both of these draw themselves through TaskRow, so the rows look alike. Addresses come last, as
 * plain links. Without any task nothing is drawn.
 */
import { ChevronDown, Globe, Square } from "lucide-react";
import { type ReactNode, useId, useState } from "react";
import { useTranslation } from "react-i18next";
import type { BackgroundCommand } from "#protocol/agent/events.ts";
import { hasSubagentEnded } from "#protocol/agent/subagents.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { cancelSubagentRun, type LiveSubagent, useSubagents } from "#src/chat/runtime/subagents.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { openCommandTab, useStopCommand } from "./tools/backgroundCommand.ts";
import { WebLink } from "./tools/webLink.tsx";
import { useKeptOpen } from "./kept.ts";
import { openSubagentTab } from "./subagents/openSubagentTab.ts";
import { subagentRowProgressText } from "./subagents/subagentRowProgressText.ts";
import { SubagentSign } from "./subagents/subagentSign.tsx";
import { formatClock, useLiveElapsedMs } from "./subagents/useLiveElapsedMs.ts";

/**
 * The session tells whose tasks these are and which to stop; the scope key is handed on to
 * whatever opens a tab.
 */
interface TaskPlace {
  sessionId: string;
  scopeKey: string;
}

/**
 * Shared by all sessions without an entry, so nothing may be written into its lists.
 */
const NO_COMMANDS = { commands: [], addresses: [] };

/** Subagents, servers and the like that an agent has started: they go on long after their call has left the screen. */
export function BackgroundTasks({ sessionId, scopeKey }: TaskPlace) {
  const { t } = useTranslation("chat");
  const listId = useId();
  const [isOpen, setOpen] = useKeptOpen(`background:${sessionId}`, true);
  const isBusy = useSessionBusy(sessionId);
  // A subagent that isn't in the background is left out, and so is one that has ended; the queued
  // ones stay.
  const subagents = useSubagents(sessionId).filter(
    ({ background, status }) => background && !hasSubagentEnded(status),
  );
  const { commands, addresses } =
    useChatRuntimeStore((state) => state.backgroundCommandsBySessionId[sessionId]) ?? NO_COMMANDS;
  // Addresses aren't counted: one command with two addresses is one task, and addresses alone
  // bring up nothing.
  const count = subagents.length + commands.length;
  // Must stay below the hooks, which have to run in the same order on every render, with tasks or
  // without.
  if (count === 0) return null;
  // Two tasks of a busy agent give the count; a single one gives no headline, since its row says
  // enough. A subagent that outlives its agent's turn gets the special text even when it is alone,
  // but a command doesn't.
  const headline = () => {
    // the conversation looks finished, and isn't
    if (subagents.length > 0 && !isBusy) return t("backgroundTasks.titleAfterMainStop");
    return count > 1 ? t("backgroundTasks.count", "{{count}} 个任务", { count }) : undefined;
  };
  const title = headline();
  // Without a headline there is no button to unfold the list, so it then shows even if it was
  // folded before. The list's label falls back to the kind of its one task.
  return (
    <section className="rounded-sheet border border-line">
      {title && (
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={listId}
          onClick={() => setOpen(!isOpen)}
          className="flex min-h-8 w-full items-center gap-2 rounded-sheet px-3 py-1 text-left text-muted"
        >
          <span className="flex-1">{title}</span>
          <ChevronDown
            size={14}
            aria-hidden
            className={cx("shrink-0 transition-transform duration-(--motion-fast)", isOpen && "rotate-180")}
          />
        </button>
      )}
      {(isOpen || !title) && (
        <ul
          id={listId}
          aria-label={
            title ??
            (subagents.length > 0
              ? t("backgroundTasks.kindSubagent", "子 Agent")
              : t("backgroundTasks.kindShell", "后台命令"))
          }
          className="max-h-24 overflow-y-auto"
        >
          {subagents.map((run) => (
            <SubagentTask key={run.subagentRunId} run={run} sessionId={sessionId} scopeKey={scopeKey} />
          ))}
          {commands.map((command) => (
            <CommandTask key={command.terminal_id} {...command} sessionId={sessionId} scopeKey={scopeKey} />
          ))}
          {addresses.map((address) => (
            <li key={address} className="flex h-8 items-center gap-2 px-3">
              <Globe size={14} aria-hidden className="shrink-0 text-muted" />
              <span className="min-w-0 truncate text-sm">
                <WebLink address={address} tabScopeKey={scopeKey}>
                  {address}
                </WebLink>
              </span>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}

function SubagentTask({ run, sessionId, scopeKey }: TaskPlace & { run: LiveSubagent }) {
  const { t } = useTranslation("chat");
  const { subagentRunId: id, label, status, started_at, isAsking } = run;
  // Counts on only while the run is at work; where there is no time to tell, the place beside the
  // name stays empty.
  const elapsed = useLiveElapsedMs(started_at, undefined, status === "running");
  const [isStopping, setStopping] = useState(false);
  // The button is disabled until the call has returned, so a second press can't send the same
  // request again.
  const stop = async () => {
    setStopping(true);
    await cancelSubagentRun(id);
    setStopping(false);
  };
  // The tab gets the same name as the row, so a run with an empty label is called alike in both.
  const name = label || t("backgroundTasks.subagentFallback", "子 Agent");
  return (
    <TaskRow
      sign={<SubagentSign status={isAsking ? "asking" : status} />}
      onOpen={() => openSubagentTab(scopeKey, { id, name, sessionId })}
      aside={elapsed !== null && formatClock(elapsed)}
      isStopping={isStopping}
      onStop={() => void stop()}
    >
      {name}
      <span className={cx("ml-2", isAsking ? "text-warning" : "text-muted")}>
        {isAsking ? t("step.waiting", "等待你的决定") : subagentRowProgressText(run, t)}
      </span>
    </TaskRow>
  );
}

/**
 * The whole command is also the row's title, as a long one is cut off on screen. Whether it is
 * being stopped comes from the hook, not from state in this row.
 */
function CommandTask({
  terminal_id: terminalId,
  command,
  sessionId,
  scopeKey,
}: TaskPlace & BackgroundCommand) {
  const { t } = useTranslation("chat");
  const { isStopping, stop } = useStopCommand(sessionId, terminalId);
  return (
    <TaskRow
      sign={<Spinner size={14} />}
      title={command}
      onOpen={() => openCommandTab(scopeKey, terminalId, { command })}
      aside={t("backgroundTasks.status.running", "运行中")}
      isStopping={isStopping}
      onStop={stop}
    >
      <span className="font-mono">{command}</span>
    </TaskRow>
  );
}

interface TaskRowProps {
  sign: ReactNode;
  /**
   * Shows on hover, for text that the row may cut off.
   */
  title?: string;
  onOpen: () => void;
  aside: ReactNode;
  /**
   * Holds back only the stop button; the task can still be opened meanwhile.
   */
  isStopping: boolean;
  /** Stops the task; missing where nobody can. */
  onStop: (() => void) | undefined;
  children: ReactNode;
}

/**
 * The button that stops stands beside the one that opens, not within it: HTML allows no button
 * inside another, and a press on the inner one would also reach the outer and open the task.
 */
function TaskRow({ sign, title, onOpen, aside, isStopping, onStop, children }: TaskRowProps) {
  const { t } = useTranslation("chat");
  return (
    <li className="flex h-8 items-center gap-2 pr-1 pl-3">
      {sign}
      <button
        type="button"
        title={title}
        onClick={onOpen}
        className="h-full min-w-0 flex-1 truncate text-left text-sm"
      >
        {children}
      </button>
      <span className="shrink-0 text-sm text-muted tabular-nums">{aside}</span>
      {onStop && (
        <IconButton
          size="small"
          disabled={isStopping}
          label={t("backgroundTasks.stop", "停止后台任务")}
          onClick={onStop}
        >
          <Square size={14} />
        </IconButton>
      )}
    </li>
  );
}
