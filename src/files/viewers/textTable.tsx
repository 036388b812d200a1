import { useVirtualizer } from "@tanstack/react-virtual";
import { useMemo } from "react";
import { cx } from "#src/ui/className.ts";
import { useKeptScroll } from "#src/ui/useKeptScroll.ts";
import { VirtualList } from "#src/ui/virtualList.tsx";
import type { MergedCells } from "./xlsx/result.ts";

export interface TextTableProps {
  label: string;
  headers: readonly string[];
  /** The rows, each as long as the headers. */
  rows: readonly (readonly string[])[];
  /** The name under which the window remembers where somebody was. */
  place: string;
  /** The width in pixels of a column with little in it. */
  narrowest?: number;
  /** Groups of cells that are one. */
  merged?: readonly MergedCells[];
}

const HEADER_PX = 36;
const NUMBER_PX = 64;
const WIDEST_PX = 280;
/** Digits are wider than most letters, and a number on two lines reads as two. */
const LETTER_PX = 9;
/** Up to how many columns all are drawn. With more, only those in sight are, and each row has one line. */
const MOST_WHOLE_COLUMNS = 60;

/** Texts in rows and columns, to be read. */
export function TextTable({ label, headers, rows, place, narrowest = 128, merged = NONE }: TextTableProps) {
  const scroller = useKeptScroll(place);
  const spans = useMemo(() => spansOf(merged), [merged]);
  const widths = useMemo(
    () =>
      headers.map((name, column) => {
        const texts = rows.map((row, at) => (spans.get(at)?.has(column) ? "" : row[column]!));
        return Math.max(narrowest, widthOf([name, ...texts]));
      }),
    [headers, rows, narrowest, spans],
  );
  const isWide = widths.length > MOST_WHOLE_COLUMNS;
  // oxlint-disable-next-line react/incompatible-library -- the compiler leaves this component as it is
  const columns = useVirtualizer({
    horizontal: true,
    count: isWide ? widths.length : 0,
    getScrollElement: () => scroller.current,
    estimateSize: (column) => widths[column]!,
    overscan: 4,
    scrollMargin: NUMBER_PX,
    useFlushSync: false,
  });
  const inSight = columns.getVirtualItems();
  const drawn = isWide ? inSight.map(({ index }) => index) : widths.map((_, column) => column);
  const left = isWide ? (inSight[0]?.start ?? NUMBER_PX) - NUMBER_PX : 0;
  const style = {
    gridTemplateColumns: [NUMBER_PX, left, ...drawn.map((column) => widths[column]!)]
      .map((width) => `${width}px`)
      .join(" "),
    ...(isWide && { width: widths.reduce((sum, width) => sum + width, NUMBER_PX) }),
  };

  const drawCells = (texts: readonly string[], role: "cell" | "columnheader", at = -1) =>
    drawn.map((column) => {
      // of those in sight alone, nobody knows the first
      const span = isWide ? undefined : spans.get(at)?.get(column);
      if (span === "covered") return null;
      const text = span?.isBelow ? "" : texts[column]!;
      const isOneLine = isWide || role === "columnheader";
      return (
        <span
          key={column}
          role={role}
          aria-colindex={isWide ? column + 1 : undefined}
          title={isOneLine ? text : undefined}
          aria-colspan={span?.columns}
          style={span && { gridColumn: `span ${span.columns}` }}
          className={cx(
            CELL,
            isOneLine ? "truncate" : "[overflow-wrap:anywhere] whitespace-pre-wrap",
            span?.goesOn && "border-b-transparent",
            role === "cell" && isNumber(text) && "text-end tabular-nums",
          )}
        >
          {text}
        </span>
      );
    });

  return (
    <VirtualList
      role="table"
      aria-label={label}
      aria-colcount={headers.length}
      items={rows}
      rowHeight={32}
      coveredAbove={HEADER_PX}
      overscan={4}
      scrollerRef={scroller}
      className="flex-1 overflow-x-auto"
      listClassName="w-max min-w-full"
      before={
        <div
          role="row"
          style={{ ...style, height: HEADER_PX }}
          className="sticky top-0 z-2 grid w-max min-w-full border-t border-line bg-sunken font-semibold"
        >
          <span role="presentation" className={NUMBER} />
          <span role="presentation" />
          {drawCells(headers, "columnheader")}
        </div>
      }
    >
      {(row, at) => (
        <div role="row" style={style} className="grid min-h-8">
          <span role="rowheader" className={NUMBER}>
            {at + 1}
          </span>
          <span role="presentation" />
          {drawCells(row, "cell", at)}
        </div>
      )}
    </VirtualList>
  );
}

/** The style of a cell, without a box within: there are a thousand of them at once. */
const CELL = "min-w-0 content-center border-r border-b border-line px-2 py-1.5";
const NUMBER =
  "sticky left-0 z-1 flex items-center justify-end border-r border-b border-line bg-sunken px-2 text-sm font-normal text-faint tabular-nums";

const NONE: readonly MergedCells[] = [];

interface Span {
  columns: number;
  /** Whether the cell's text stands in a row above. */
  isBelow: boolean;
  goesOn: boolean;
}

/** The merged cells by row and column. */
function spansOf(merged: readonly MergedCells[]): Map<number, Map<number, Span | "covered">> {
  const spans = new Map<number, Map<number, Span | "covered">>();
  for (const { row, column, rows, columns } of merged)
    for (let at = row; at < row + rows; at++) {
      const ofRow = spans.get(at) ?? new Map<number, Span | "covered">();
      spans.set(at, ofRow);
      ofRow.set(column, { columns, isBelow: at > row, goesOn: at < row + rows - 1 });
      for (let next = column + 1; next < column + columns; next++) ofRow.set(next, "covered");
    }
  return spans;
}

/**
 * Whether a text is a number, also with a currency, a percent sign or brackets; neither dates nor numbers of
 * telephones.
 */
const isNumber = (text: string) =>
  /^(?!\d\d?\.\d\d?\.\d\d)[-+(]?(?:[A-Z]{0,3}\p{Sc})?\s?-?(0|[1-9][\d.,'’\s]*|0[.,]\d+)(E[-+]?\d+)?\s?[%‰\p{Sc}]?\)?$/u.test(
    text,
  );

function widthOf(texts: readonly string[]): number {
  const longest = texts.reduce((most, text) => Math.max(most, lettersOf(text)), 0);
  return Math.min(WIDEST_PX, Math.round(longest * LETTER_PX) + 16);
}

/** How wide a text is, in letters. Chinese, Japanese and Korean ones are twice as wide. */
function lettersOf(text: string): number {
  const shown = text.slice(0, WIDEST_PX / LETTER_PX);
  return shown.length + (shown.match(/[\u2e80-\ud7ff\uff00-\uff60]/g)?.length ?? 0) * 0.7;
}
