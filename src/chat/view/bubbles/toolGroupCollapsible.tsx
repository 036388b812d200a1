import { Files } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { TextKey } from "#src/locales/textKey.ts";
import { useKeptOpen } from "../kept.ts";
import { useIsAsked } from "../tools/useToolCall.ts";
import { type FoldedKind, foldedKindOf, type TurnEntry } from "./groupToolEntries.ts";
import { StepLine } from "./stepLine.tsx";

const COUNTS: Record<FoldedKind, TextKey> = {
  readFiles: "chat:toolGroup.readFiles",
  searched: "chat:toolGroup.searched",
  diagnosed: "chat:toolGroup.diagnosed",
  webSearched: "chat:toolGroup.webSearched",
  webFetched: "chat:toolGroup.webFetched",
};

/** "stopped": by the person, or with the turn. */
export type StepOutcome = "underWay" | "done" | "failed" | "stopped";

export interface ToolGroupCollapsibleProps {
  id: string;
  sessionId: string;
  steps: readonly TurnEntry[];
  outcomeOf: (step: TurnEntry) => StepOutcome;
  /** Whether the last step is under way. */
  isRunning: boolean;
  /** The steps, drawn one by one. */
  children: () => ReactNode;
}

/** “Read 4 files, searched 2 times”, and on a press each of them. */
export function ToolGroupCollapsible({
  id,
  sessionId,
  steps,
  outcomeOf,
  isRunning,
  children,
}: ToolGroupCollapsibleProps) {
  const { t, i18n } = useTranslation("chat");
  const [isOpen, setOpen] = useKeptOpen(`fold:${id}`);
  const isAsked = useIsAsked(sessionId, (callId) =>
    steps.some(({ entry: { block } }) => "id" in block && block.id === callId),
  );
  const kinds = kindsOf(steps);
  // neither a file that isn't there was read, nor one for which the person is asked; of others the line says that it goes on
  const done = kindsOf(steps.filter((step) => ["done", !isAsked && "underWay"].includes(outcomeOf(step))));
  const summary = [...new Set(done)].map((kind) =>
    t(COUNTS[kind], { count: done.filter((other) => other === kind).length }),
  );
  const running =
    kinds.at(-1) === "readFiles"
      ? t("toolGroup.reading", "正在读取文件...")
      : t("toolGroup.searching", "正在搜索...");
  return (
    <>
      <StepLine
        icon={<Files size={16} aria-hidden />}
        isOpen={isOpen}
        onToggle={() => setOpen(!isOpen)}
        aside={
          isAsked ? (
            <span className="text-warning">{t("step.waiting", "等待你的决定")}</span>
          ) : (
            (isRunning && <span className="text-running">{running}</span>) ||
            (done.length === 0 &&
              (steps.some((step) => outcomeOf(step) === "failed") ? (
                <span className="text-danger">{t("toolSummary.failed")}</span>
              ) : (
                t("blockTimeline.partial.aborted", "已中断")
              )))
          )
        }
      >
        {done.length > 0 ? joined(summary, i18n.language) : t("toolGroup.steps", { count: kinds.length })}
      </StepLine>
      {isOpen && <div className="pl-6">{children()}</div>}
    </>
  );
}

const kindsOf = (steps: readonly TurnEntry[]): FoldedKind[] =>
  steps.flatMap(({ entry }) => foldedKindOf(entry) ?? []);

/** Joins names into one sentence, in the middle of which only German nouns keep their capital. */
function joined([first = "", ...others]: readonly string[], language: string): string {
  const lower = (text: string) =>
    language.startsWith("de") ? text : text[0]!.toLocaleLowerCase(language) + text.slice(1);
  const comma = language.startsWith("zh") ? "，" : language.startsWith("ja") ? "、" : ", ";
  return [first, ...others.map(lower)].join(comma);
}
