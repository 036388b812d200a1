/*
 * Shows one subagent in a tab of its own, with a header above its conversation. The message hook
 * gives the session to draw and whether it is loading or has failed; the live subagent gives the
 * status, the model and the steps. That one may be unknown: the header then falls back on the
 * tab's title and has no button to stop.
 */
import { Bot, RefreshCw } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { hasSubagentEnded } from "#protocol/agent/subagents.ts";
import { cancelSubagentRun, useSubagent } from "#src/chat/runtime/subagents.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { MessageView } from "../messageView.tsx";
import { SubagentDetailErrorView, SubagentSkeleton } from "./subagentStates.tsx";
import { formatClock, useLiveElapsedMs } from "./useLiveElapsedMs.ts";
import { useSubagentDetailMessages } from "./useSubagentDetailMessages.ts";

export interface SubagentPaneProps {
  subagentRunId: string;
  parentSessionId: string;
  /**
   * Shown only while the run has no label of its own.
   */
  title: string | undefined;
  tabScopeKey: string;
}

/** A subagent's whole conversation, in a tab beside that of its parent. */
export default function SubagentPane({
  subagentRunId,
  parentSessionId,
  title,
  tabScopeKey,
}: SubagentPaneProps) {
  const { t } = useTranslation("chat");
  // In the body below an error goes before loading: with both set, the error shows.
  const { sessionId, isLoading, error, reload } = useSubagentDetailMessages(subagentRunId, parentSessionId);
  const run = useSubagent(subagentRunId);
  // Whatever has not ended counts here, while the clock below goes only by "running".
  const isAtWork = run !== undefined && !hasSubagentEnded(run.status);
  const elapsed = useLiveElapsedMs(run?.started_at ?? 0, run?.ended_at, run?.status === "running");
  const [isStopping, setStopping] = useState(false);
  // `isStopping` covers the request alone. The button goes away when the run's status says that it
  // has ended, not when the request returns.
  const stop = async () => {
    setStopping(true);
    await cancelSubagentRun(subagentRunId);
    setStopping(false);
  };
  // Missing figures are filtered out before they are joined, and so are 0 steps, which would
  // otherwise read as a bare "0". A model "m" with 3 steps and no time gives "m · 3 步".
  const figures = [
    run?.model,
    run?.steps && t("subagent.steps", "{{count}} 步", { count: run.steps }),
    elapsed !== null && formatClock(elapsed),
  ];
  return (
    <div className="flex h-full min-h-0 flex-col">
      <header className="flex h-12 shrink-0 items-center gap-2 border-b border-line px-4">
        <span className="flex size-6 shrink-0 items-center justify-center rounded-full bg-primary/18 text-primary">
          <Bot size={14} aria-hidden />
        </span>
        <h2 className="truncate font-semibold">
          {run?.label || title || t("subagent.tab.fallbackTitle", "子 Agent")}
        </h2>
        {run?.role && <Badge tone="accent">{run.role}</Badge>}
        <span className="min-w-0 flex-1 truncate text-muted tabular-nums">
          {figures.filter(Boolean).join(" · ")}
        </span>
        <IconButton size="small" label={t("subagent.reload", "重新加载")} onClick={reload}>
          <RefreshCw size={14} />
        </IconButton>
        {isAtWork && (
          <Button size="small" loading={isStopping} onClick={stop}>
            {t("subagent.stop", "停止")}
          </Button>
        )}
      </header>
      {isLoading || error ? (
        <div className="p-4">
          {error ? <SubagentDetailErrorView code={error} onRetry={reload} /> : <SubagentSkeleton />}
        </div>
      ) : (
        <MessageView sessionId={sessionId} tabScopeKey={tabScopeKey} />
      )}
    </div>
  );
}
