import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { text } from "#src/bridge/values.ts";
import { CodeBlock } from "#src/ui/code.tsx";
import { useKeptOpen } from "../kept.ts";
import type { ToolViewProps } from "#src/chat/runtime/toolCards.tsx";
import { answerOf } from "./answers.ts";
import { CallDetails } from "./callDetails.tsx";
import { decodeDiffResult, type Hunk, isCutShort, layOut, writeUnifiedDiff } from "./changes.ts";
import { FileTitle, isProse, languageOf, OpenFileButton } from "./fileTitle.tsx";
import { FIRST_LINES, MoreLines } from "./moreLines.tsx";
import { proposedChanges } from "./proposedChanges.ts";

/** What a file's change is: as it was made, or before that as the agent writes it. */
export function ChangeView(props: ToolViewProps) {
  const { t } = useTranslation("chat");
  const { call, tabScopeKey } = props;
  const { id, name, phase, input, data } = call;
  const made = useMemo(() => decodeDiffResult(answerOf(data)), [data]);
  const hunks = useMemo(
    () => (phase === "done" ? (made ?? []) : proposedChanges(name, input)),
    [phase, made, name, input],
  );
  const path = text(data["path"]) ?? text(input["path"]) ?? "";
  if (phase === "done" && !made) return <CallDetails {...props} />;
  if (hunks.length === 0)
    return phase === "done" ? <p className="ml-6 text-muted">{t("card.diff_empty", "没有改动")}</p> : null;
  return (
    <Change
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

interface ChangeProps {
  id: string;
  path: string;
  hunks: readonly Hunk[];
  isGrowing: boolean;
  hasNumbers: boolean;
  /** The change goes on where its lines end. */
  isCut: boolean;
  tabScopeKey: string | null;
}

export function Change({ id, path, hunks, isGrowing, hasNumbers, isCut, tabScopeKey }: ChangeProps) {
  const [isWhole, setWhole] = useKeptOpen(`change:${id}`);
  const { lines, numbers, marks } = useMemo(() => layOut(hunks), [hunks]);
  const total = lines.length;
  const isLong = total > FIRST_LINES;
  const shown: [number, number] =
    isWhole || !isLong ? [0, total] : isGrowing ? [total - FIRST_LINES, total] : [0, FIRST_LINES];
  const changed = numbers.filter(
    (number, place) => number !== undefined && marks[place] === "added",
  ) as number[];
  const first = changed[0] ?? hunks[0]?.newStart;
  const file = {
    path,
    tabScopeKey,
    ...(hasNumbers && first && { lines: [first, isCut ? first : (changed.at(-1) ?? first)] as const }),
  };
  return (
    <CodeBlock
      title={<FileTitle {...file} />}
      actions={hasNumbers && <OpenFileButton {...file} />}
      text={lines.slice(...shown).join("\n")}
      wholeText={writeUnifiedDiff(hunks)}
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
