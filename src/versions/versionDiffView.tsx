import { diffLines, diffWordsWithSpace } from "diff";
import { type ReactNode, useMemo } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";

/** So many unchanged lines show whole; of more the first and last ones. */
const SHOWN_WHOLE = 6;
const SHOWN_AT_ENDS = 2;
/** How long two texts are compared at most: those with little in common take very long. */
const LONGEST_MS = 500;

/** What changed from one text to the next, line by line. */
export function VersionDiffView({ current, previous }: { current: string; previous: string }) {
  const { t } = useTranslation("collab");
  const lines = useMemo(() => linesBetween(previous, current), [previous, current]);
  return (
    <div className="mt-2 rounded-card border border-line py-2 font-mono text-sm [overflow-wrap:anywhere] whitespace-pre-wrap">
      {lines.map(({ kind, text, skipped, words }, index) => (
        <div key={index} className={cx("flex", BANDS[kind])}>
          <span aria-hidden className="w-6 shrink-0 text-center select-none">
            {SIGNS[kind]}
          </span>
          {kind === "remove" ? (
            <del className="min-w-0 flex-1 pr-3 opacity-70">{marked(words, text, "bg-danger/25")}</del>
          ) : kind === "add" ? (
            <ins className="min-w-0 flex-1 pr-3 no-underline">{marked(words, text, "bg-success/25")}</ins>
          ) : (
            <span className={cx("min-w-0 flex-1 pr-3", kind === "gap" && "text-center")}>
              {kind === "gap"
                ? t("version.unchangedLines", "⋯ {{count}} 行未变更 ⋯", { count: skipped ?? 0 })
                : text}
            </span>
          )}
        </div>
      ))}
    </div>
  );
}

/** A line whose changed words stand out. */
const marked = (words: DiffLine["words"], text: string, look: string): ReactNode =>
  words?.map((part, index) =>
    part.isChanged ? (
      <mark key={index} className={cx("rounded-sm font-semibold text-inherit", look)}>
        {part.text}
      </mark>
    ) : (
      part.text
    ),
  ) ?? text;

const SIGNS = { add: "+", remove: "−", same: "", gap: "" };
const BANDS = { add: "bg-added", remove: "bg-removed", same: "", gap: "bg-sunken text-faint" };

interface DiffLine {
  kind: keyof typeof SIGNS;
  text: string;
  skipped?: number;
  /** What of the line differs, where it is another form of a line opposite. */
  words?: { text: string; isChanged: boolean }[];
}

/** The lines from one text to the other. Empty ones only part paragraphs here. */
export function linesBetween(previous: string, current: string): DiffLine[] {
  // a last line is the same line with others behind it
  const parts = diffLines(`${previous}\n`, `${current}\n`, { timeout: LONGEST_MS }) ?? [
    { removed: true, added: false, value: previous },
    { removed: false, added: true, value: current },
  ];
  const runs = parts.map(({ added, removed, value }) => {
    const kind = added ? "add" : removed ? "remove" : "same";
    const texts = value.split("\n").filter((text) => text.trim() !== "");
    return { kind, lines: texts.map((text): DiffLine => ({ kind, text })) };
  });
  const end = performance.now() + LONGEST_MS;
  runs.forEach(({ kind, lines }, place) => {
    const next = runs[place + 1];
    if (kind !== "remove" || next?.kind !== "add") return;
    lines.forEach((line, at) => next.lines[at] && markWords(line, next.lines[at], end - performance.now()));
  });
  return runs.flatMap(({ kind, lines }) => {
    if (kind !== "same" || lines.length <= SHOWN_WHOLE) return lines;
    const skipped = lines.length - 2 * SHOWN_AT_ENDS;
    return [
      ...lines.slice(0, SHOWN_AT_ENDS),
      { kind: "gap", text: "", skipped },
      ...lines.slice(-SHOWN_AT_ENDS),
    ];
  });
}

/** In a clause of ten lines nobody finds the one word that is new. */
function markWords(before: DiffLine, after: DiffLine, timeout: number): void {
  const parts = timeout > 0 ? diffWordsWithSpace(before.text, after.text, { timeout }) : undefined;
  const kept = parts?.filter(({ added, removed }) => !added && !removed).map(({ value }) => value);
  // another line altogether
  if (!parts || kept!.join("").length < Math.max(before.text.length, after.text.length) / 2) return;
  const of = (other: "added" | "removed") =>
    parts
      .filter((part) => !part[other])
      .map(({ value, added, removed }) => ({ text: value, isChanged: added || removed }));
  before.words = of("added");
  after.words = of("removed");
}
