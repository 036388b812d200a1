import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { STALLED_MS } from "../constants.ts";
import type { TailActivity } from "./groupBlocks.ts";

export interface WorkingProps {
  /** What the agent did last; nothing while the model hasn't begun its next step. */
  activity: TailActivity | undefined;
  /** Another one with every sign of life. */
  sign: unknown;
}

/**
 * Says that the agent is at work where nothing else does. As high as the line that takes its place when the turn is
 * over, so that nothing moves then.
 */
export function Working({ activity, sign }: WorkingProps) {
  const { t } = useTranslation("chat");
  const silence = useSilence(sign);
  const texts: Partial<Record<TailActivity, string>> = {
    none: t("blockTimeline.thinking.streaming", "思考中…"),
    settledTool: t("blockTimeline.thinking.planningNext", "正在计划下一步..."),
  };
  // tools may take their time, and say so themselves
  const isStalled = silence !== "none" && activity !== "unsettledTool";
  const text = !isStalled
    ? texts[activity ?? "settledTool"]
    : silence === "long"
      ? t("stream.stalledStrong", "回复生成似乎已停滞")
      : t("stream.stalledSoft", "AI 思考时间较长");
  return (
    <div role="status" data-testid="agent-awaiting-thought" className="flex h-6 items-center">
      {text && (
        <span className={cx(isStalled && silence === "long" ? "text-warning" : "text-running")}>{text}</span>
      )}
    </div>
  );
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
