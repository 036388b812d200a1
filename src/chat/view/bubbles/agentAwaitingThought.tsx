import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import type { ModelRetry } from "#protocol/agent/events.ts";
import { cx } from "#src/ui/className.ts";
import { subagentOf } from "#protocol/agent/subagents.ts";
import { SHORT_ROUND_MS, STALLED_MS } from "../constants.ts";
import { useLiveElapsedMs } from "../subagents/useLiveElapsedMs.ts";
import { Spoken } from "#src/ui/spoken.tsx";
import type { TailActivity } from "./groupToolEntries.ts";
import { formatDuration } from "./turnFigures.ts";

export interface AgentAwaitingThoughtProps {
  sessionId: string;
  /** What the agent did last; nothing while the model hasn't begun its next step. */
  activity: TailActivity | undefined;
  /** Something that is another one with every sign of the agent's life. */
  sign: unknown;
}

/**
 * Says that the agent is at work where nothing else does. As high as the line that takes its place when the turn is
 * over, so that nothing moves then.
 */
export function AgentAwaitingThought({ sessionId, activity, sign }: AgentAwaitingThoughtProps) {
  const { t } = useTranslation("chat");
  const retry = useNextTry(sessionId);
  const silence = useSilence(sign);
  const texts: Partial<Record<TailActivity, string>> = {
    none: t("blockTimeline.thinking.streaming", "思考中…"),
    settledTool: t("blockTimeline.thinking.planningNext", "正在计划下一步..."),
  };
  // of an agent on another device, only whole messages arrive
  const isHeard = useChatRuntimeStore((state) => state.runProjectionBySessionId[sessionId]?.runtimeBusy);
  // tools may take their time, and say so themselves
  const isStalled = silence !== "none" && activity !== "unsettledTool" && isHeard;
  const stalledText =
    silence === "long"
      ? t("stream.stalledStrong", "回复生成似乎已停滞")
      : t("stream.stalledSoft", "AI 思考时间较长");
  const status = useChatRuntimeStore((state) => state.statusLineBySessionId[sessionId]);
  const textFor = (seconds = 0) =>
    status?.text ??
    (retry ? t(`stream.retry.${retry.reason}`, { seconds }) : isStalled ? stalledText : undefined);
  const text = textFor(retry?.seconds) ?? texts[activity ?? "settledTool"];
  return (
    <div className="flex h-6 items-center">
      {/* nobody wants to hear how the seconds go by */}
      <Spoken words={textFor(retry?.atFirst) ?? ""} />
      <div data-testid="agent-awaiting-thought">
        {text && (
          <span
            className={cx(
              "mr-3",
              !retry && isStalled && silence === "long" ? "text-warning" : "text-running",
            )}
          >
            {text}
          </span>
        )}
      </div>
      {!subagentOf(sessionId) && <RoundTiming sessionId={sessionId} />}
    </div>
  );
}

/** Says for how long somebody has waited, where that is longer than for a short answer. */
function RoundTiming({ sessionId }: { sessionId: string }) {
  const { t, i18n } = useTranslation("chat");
  const startedAt = useChatRuntimeStore((state) => state.runStateBySessionId[sessionId]?.startedAt);
  const elapsed = useLiveElapsedMs(startedAt ?? 0, undefined, true);
  if (elapsed === null || elapsed < SHORT_ROUND_MS) return null;
  return (
    // read aloud, it would talk all the time
    <span
      aria-hidden
      title={t("roundTiming.tooltipRunning", "本轮进行中")}
      className="text-xs text-faint tabular-nums"
    >
      {formatDuration(elapsed, i18n.language)}
    </span>
  );
}

/** When an agent tries again whose model's service is left alone, as it wished. */
function useNextTry(sessionId: string) {
  const retry = useChatRuntimeStore((state) => state.modelRetryBySessionId[sessionId]);
  const [counted, setCounted] = useState<{ retry: ModelRetry; seconds: number; atFirst: number }>();
  useEffect(() => {
    if (!retry) return;
    const count = () => {
      const seconds = Math.ceil((retry.next_try_at - Date.now()) / 1_000);
      setCounted((before) => ({
        retry,
        seconds,
        atFirst: before?.retry === retry ? before.atFirst : seconds,
      }));
      if (seconds <= 0) clearInterval(timer);
    };
    const timer = setInterval(count, 500);
    const first = setTimeout(count);
    return () => {
      clearInterval(timer);
      clearTimeout(first);
    };
  }, [retry]);
  if (!counted || counted.retry !== retry || counted.seconds <= 0) return null;
  const isBusy = retry.reason === "rate" || retry.reason === "service";
  return { ...counted, reason: isBusy ? "busy" : "lost" } as const;
}

type Silence = "none" | "some" | "long";

function useSilence(sign: unknown): Silence {
  const [silence, setSilence] = useState<Silence>("none");
  const heard = useRef<{ sign: unknown; at: number }>(undefined);
  useEffect(() => {
    if (heard.current?.sign !== sign) heard.current = { sign, at: Date.now() };
  });
  useEffect(() => {
    const timer = setInterval(() => {
      const ms = Date.now() - (heard.current?.at ?? Date.now());
      setSilence(ms < STALLED_MS.some ? "none" : ms < STALLED_MS.long ? "some" : "long");
    }, 1_000);
    return () => clearInterval(timer);
  }, []);
  return silence;
}
