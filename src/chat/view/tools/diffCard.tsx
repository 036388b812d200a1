/*
 * Shows the change that a tool makes to a file, first from the call's input and, once the call is
 * done, from its answer. DiffCardRenderer chooses between the two and hands over to the general
 * card if the answer can't be read as a change. DiffCard lays the hunks out as lines with parallel
 * numbers and marks, shortens long ones, and works out which lines the file should be opened at.
 */
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { text } from "#src/bridge/values.ts";
import { CodeBlock } from "#src/ui/code.tsx";
import { useKeptOpen } from "../kept.ts";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { answerOf } from "./answers.ts";
import { GenericToolCard } from "./genericToolCard.tsx";
import { decodeDiffResult, type DiffHunk, isCutShort, layOut, buildUnifiedDiffText } from "./changes.ts";
import { FileCardHeader, isProse, languageOf, OpenFileButton } from "./fileCardHeader.tsx";
import { FIRST_LINES, MoreLines } from "./moreLines.tsx";
import { proposedChanges } from "./proposedChanges.ts";

/** What a file's change is: as it was made, or before that as the agent writes it. */
export function DiffCardRenderer(props: ToolCardProps) {
  const { t } = useTranslation("chat");
  const { call, tabScopeKey } = props;
  const { id, name, phase, input, data } = call;
  const made = useMemo(() => decodeDiffResult(answerOf(data)), [data]);
  // A call that failed isn't "done" either, so it goes on showing what was proposed.
  const hunks = useMemo(
    () => (phase === "done" ? (made ?? []) : proposedChanges(name, input)),
    [phase, made, name, input],
  );
  const path = text(data["path"]) ?? text(input["path"]) ?? "";
  // Null means that the answer wasn't understood, whereas an empty list is a change without lines
  // and goes on to the message below. Both returns have to follow the hooks, which must run in the
  // same order on each render.
  if (phase === "done" && !made) return <GenericToolCard {...props} />;
  if (hunks.length === 0)
    return phase === "done" ? <p className="ml-6 text-muted">{t("card.diff_empty", "没有改动")}</p> : null;
  return (
    <DiffCard
      id={id}
      path={path}
      hunks={hunks}
      // the newest line is at the end while it is being written
      isGrowing={phase === "calling"}
      hasNumbers={phase === "done"}
      isCut={phase === "done" && isCutShort(answerOf(data))}
      tabScopeKey={tabScopeKey}
    />
  );
}

interface DiffCardProps {
  id: string;
  path: string;
  hunks: readonly DiffHunk[];
  isGrowing: boolean;
  hasNumbers: boolean;
  /** Whether the change goes on where its lines end. */
  isCut: boolean;
  tabScopeKey: string | null;
}

export function DiffCard({ id, path, hunks, isGrowing, hasNumbers, isCut, tabScopeKey }: DiffCardProps) {
  const [isWhole, setWhole] = useKeptOpen(`change:${id}`);
  const { lines, numbers, marks } = useMemo(() => layOut(hunks), [hunks]);
  const total = lines.length;
  const isLong = total > FIRST_LINES;
  // If FIRST_LINES were 20, a change of 50 lines would show 30 to 50 while it grows and 0 to 20
  // afterwards.
  const shown: [number, number] =
    isWhole || !isLong ? [0, total] : isGrowing ? [total - FIRST_LINES, total] : [0, FIRST_LINES];
  // Removed lines are numbered by the old file, so they can't say where to open the new one.
  const changed = numbers.filter(
    (number, place) => number !== undefined && marks[place] === "added",
  ) as number[];
  // A change that only removes has no added line and uses the place of its first hunk.
  const first = changed[0] ?? hunks[0]?.newStart;
  const file = {
    path,
    tabScopeKey,
    ...(hasNumbers && first && { lines: [first, isCut ? first : (changed.at(-1) ?? first)] as const }),
  };
  // Text, numbers and marks belong together by their place, so they are cut with the same range.
  // wholeText comes from the hunks and isn't shortened.
  return (
    <CodeBlock
      title={<FileCardHeader {...file} />}
      actions={hasNumbers && <OpenFileButton {...file} />}
      text={lines.slice(...shown).join("\n")}
      wholeText={buildUnifiedDiffText(hunks)}
      language={languageOf(path)}
      numbers={hasNumbers && numbers.slice(...shown)}
      marks={marks.slice(...shown)}
      wrap={isProse(path)}
      footer={
        isLong &&
        !isGrowing && <MoreLines {...{ total, isWhole, isCut }} onToggle={() => setWhole(!isWhole)} />
      }
    />
  );
}
