/*
 * Draws the rows of a line diff at one fixed height, with line numbers, signs, coloured tokens and
 * marked search words. The texts of all rows are tokenised as one, so a row's index in the whole
 * list ties together its tokens, its data-row attribute and the sought row. Long lists are cut
 * into parts that keep their height but draw their rows when they come near the visible area or
 * hold the sought row. Scrolling to that row relies on its part being drawn in the same render.
 */
import { type ReactNode, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { resolveCodeLanguage } from "#src/files/codeLanguage.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { cx } from "#src/ui/className.ts";
import { type Token, useTokens } from "#src/ui/code.tsx";
import type { LineDiffRow } from "./lineDiff.ts";

/** The height of a row in pixels. Rows are never wrapped, so that all are as high. */
export const ROW_PX = 18;
/** How many rows a part has: of longer changes only those in sight are drawn. */
const PART_ROWS = 100;
/**
 * Up to 300 rows are drawn at once. With 301 there are four parts, the last of them with a single
 * row.
 */
const WHOLE_ROWS = 300;

export interface DiffRowsProps {
  rows: readonly LineDiffRow[];
  filePath: string;
  language?: string | undefined;
  /** The row that is looked for; it comes into sight with each new request. */
  highlightRowId?: string | null | undefined;
  highlightRequestId?: number | undefined;
  /** Words that are looked for in the lines. */
  query?: string | undefined;
}

/** The lines of a change, each with its number and sign. */
export function DiffRows(props: DiffRowsProps) {
  const { rows, filePath, highlightRowId = null, highlightRequestId = 0, query = "" } = props;
  const box = useRef<HTMLDivElement>(null);
  const language = props.language ?? resolveCodeLanguage(fileNameOf(filePath));
  // One line per row, gaps included with their empty text, so that the tokens at an index belong
  // to the row at that index. A row text with a line break in it would shift all that follow.
  const text = useMemo(() => rows.map((row) => row.text).join("\n"), [rows]);
  const lines = useTokens(text, language);
  // Digits of the highest line number on either side: 1204 gives 4, no rows give 1. All rows share
  // it, so that their number columns are equally wide.
  const digits = useMemo(
    () => String(rows.reduce((most, row) => Math.max(most, row.newLine ?? 0, row.oldLine ?? 0), 0)).length,
    [rows],
  );
  // Parts that aren't drawn add no width of their own. Without this measure the box would grow
  // sideways while one scrolls down. A tab and two Latin letters count as 3 + 7 = 10.
  const longest = useMemo(() => rows.reduce((most, row) => Math.max(most, widthOf(row.text)), 0), [rows]);
  // Stays -1 for an id that isn't among the rows, too; then nothing is ringed and nothing scrolls.
  const sought = highlightRowId === null ? -1 : rows.findIndex(({ id }) => id === highlightRowId);

  // another request leads to the same row once more
  const target = useMemo(
    () => ({ row: sought, requestId: highlightRequestId }),
    [sought, highlightRequestId],
  );
  // Runs after the rows are in the document, and the part with the sought row is drawn by then
  // because of isWanted. New rows alone don't scroll again as long as the index and the request
  // stay the same.
  useEffect(() => {
    const row = target.row < 0 ? null : box.current?.querySelector(`[data-row="${target.row}"]`);
    if (row) scrollToMiddle(row);
  }, [target]);

  // 450 rows make parts that start at 0, 100, 200, 300 and 400, the last with 50 rows. 120 rows
  // make a single part of 120.
  const size = rows.length > WHOLE_ROWS ? PART_ROWS : rows.length;
  const starts = Array.from({ length: Math.ceil(rows.length / Math.max(size, 1)) }, (_, at) => at * size);
  return (
    <div
      ref={box}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- what is too wide scrolls by keys, too
      tabIndex={0}
      className="overflow-x-auto overflow-y-hidden py-2 font-mono text-sm -outline-offset-2"
    >
      <div className="w-max min-w-full" style={{ minWidth: `max(100%, calc(${longest + digits}ch + 60px))` }}>
        {starts.map((start) => {
          const part = rows.slice(start, start + size);
          // A function, so that a part out of sight doesn't even create the elements of its rows.
          const draw = () =>
            part.map((row, index) => (
              <DiffRow
                key={row.id}
                place={start + index}
                row={row}
                tokens={lines[start + index] ?? []}
                digits={digits}
                isSought={start + index === sought}
                query={row.kind === "add" || row.kind === "remove" ? query : ""}
              />
            ));
          if (size === rows.length) return draw();
          const isSought = sought >= start && sought < start + size;
          return (
            <Part key={start} height={part.length * ROW_PX} isWanted={isSought}>
              {draw}
            </Part>
          );
        })}
      </div>
    </div>
  );
}

/** Letters of Chinese, Japanese and Korean take two places, tabs eight at most. */
const widthOf = (text: string) =>
  text.length + (text.match(/[\u2e80-\uffdc]/g)?.length ?? 0) + 7 * (text.match(/\t/g)?.length ?? 0);

interface PartProps {
  /**
   * Must be the row count times ROW_PX, or the rows below would shift once this part is drawn.
   */
  height: number;
  isWanted: boolean;
  children: () => ReactNode;
}

/**
 * The box has its full height with or without rows, so the scroll position holds when they come
 * and go. Rows are dropped again once the part is far away and not wanted.
 */
function Part({ height, isWanted, children: draw }: PartProps) {
  const box = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  const tell = useEffectEvent(setNear);
  useEffect(() => {
    // a margin that also counts in the boxes around it that scroll
    const margins = { rootMargin: "600px 0px", scrollMargin: "600px 0px" };
    // The observer also reports once right after it starts, which draws the parts that are near
    // from the beginning.
    const observer = new IntersectionObserver(([entry]) => tell(entry!.isIntersecting), margins);
    observer.observe(box.current!);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={box} style={{ height }}>
      {(isNear || isWanted) && draw()}
    </div>
  );
}

interface DiffRowProps {
  /**
   * The index among all rows, not within the part; the search for the sought row goes by it.
   */
  place: number;
  row: LineDiffRow;
  tokens: readonly Token[];
  digits: number;
  isSought: boolean;
  /**
   * Empty for unchanged lines, so that hits are marked in added and removed lines alone.
   */
  query: string;
}

/**
 * The 18px in the class names is ROW_PX written out; both must change together, or the heights of
 * the parts no longer fit.
 */
function DiffRow({ place, row, tokens, digits, isSought, query }: DiffRowProps) {
  const { t } = useTranslation("context");
  const { kind, newLine, oldLine, skippedLines = 0 } = row;
  if (kind === "gap")
    return (
      <div data-row={place} className="h-[18px] bg-sunken leading-[18px] text-muted select-none">
        <span className="sticky left-0 pl-4 font-sans text-xs">
          {t("codeWorkspace.unchangedLinesGap", "⋯ {{count}} 行未更改 ⋯", { count: skippedLines })}
        </span>
      </div>
    );
  return (
    <div
      data-row={place}
      className={cx(
        "flex h-[18px] leading-[18px] whitespace-pre",
        kind === "add" && "bg-added",
        kind === "remove" && "bg-removed",
        isSought && "ring-1 ring-line-strong ring-inset",
      )}
    >
      <span
        className="shrink-0 pl-3 text-right text-faint select-none"
        style={{ width: `calc(${Math.max(2, digits) + 1}ch + 12px)` }}
      >
        {newLine ?? oldLine}
      </span>
      <span
        className={cx(
          "w-6 shrink-0 text-center select-none",
          kind === "add" ? "text-success" : kind === "remove" ? "text-danger" : "text-faint",
        )}
      >
        {SIGNS[kind]}
      </span>
      <span className="pr-4">
        {marked(tokens, query).map(({ text, className, isHit }, index) =>
          isHit ? (
            <mark
              key={index}
              className={isSought ? "bg-foreground text-surface" : "bg-selected text-inherit"}
            >
              {text}
            </mark>
          ) : (
            <span key={index} className={className}>
              {text}
            </span>
          ),
        )}
      </span>
    </div>
  );
}

/**
 * Gaps have no sign: DiffRow returns for them before it looks one up.
 */
const SIGNS = { add: "+", remove: "−", context: " " };

interface MarkedToken extends Token {
  isHit?: boolean;
}

/** The line's pieces, cut where the words that are looked for begin and end. */
function marked(tokens: readonly Token[], query: string): readonly MarkedToken[] {
  const words = query.trim().toLowerCase();
  if (!words) return tokens;
  const line = tokens.map(({ text }) => text).join("");
  // The end is exclusive. The search goes on behind each hit, so hits don't overlap: "aa" is found
  // once in "aaa".
  const hits: [from: number, to: number][] = [];
  for (
    let at = line.toLowerCase().indexOf(words);
    at >= 0;
    at = line.toLowerCase().indexOf(words, at + words.length)
  )
    hits.push([at, at + words.length]);
  if (hits.length === 0) return tokens;
  const pieces: MarkedToken[] = [];
  let start = 0;
  for (const { text, className } of tokens) {
    const end = start + text.length;
    // The set drops places that occur twice, as where two hits touch. An empty token leaves a
    // single place and so no piece.
    const cuts = new Set([start, end, ...hits.flat().filter((place) => place > start && place < end)]);
    // Compares as numbers; the default order goes by text and would put 10 before 9.
    const places = [...cuts].toSorted((one, other) => one - other);
    for (const [index, from] of places.slice(0, -1).entries())
      pieces.push({
        text: line.slice(from, places[index + 1]),
        className,
        isHit: hits.some(([first, last]) => from >= first && from < last),
      });
    start = end;
  }
  return pieces;
}

/** Scrolls an element to the middle of the nearest box that scrolls, and of nothing around it. */
function scrollToMiddle(element: Element): void {
  // The box around the rows hides its vertical overflow, so the search passes it and goes on to
  // what really scrolls.
  let scroller = element.parentElement;
  while (scroller && !/auto|scroll/.test(getComputedStyle(scroller).overflowY))
    scroller = scroller.parentElement;
  if (!scroller) return;
  const [{ top }, box] = [element.getBoundingClientRect(), scroller.getBoundingClientRect()];
  // With the scroller's top at 100, its height 418 and the row's top at 700, it scrolls by 600 -
  // 200 = 400. A negative result scrolls up.
  scroller.scrollBy({ top: top - box.top - (box.height - ROW_PX) / 2 });
}
