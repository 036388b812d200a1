import { escapeHtml } from "#protocol/docs/escape.ts";
import type { SlideTableCell } from "#protocol/slides/model.ts";

export type CellPosition = [row: number, column: number];
type Rows = readonly (readonly SlideTableCell[])[];

/** Whether a cell shows. Cells beneath a merged one aren't there for people. */
export const isOpenCell = (cell: SlideTableCell | undefined): cell is SlideTableCell =>
  cell !== undefined && (cell.colspan ?? 1) > 0 && (cell.rowspan ?? 1) > 0;

/** A table's cells as HTML for the clipboard. */
export function htmlOfCells(rows: Rows, hasHeader = false): string {
  const html = rows.map((cells, row) => {
    const tag = hasHeader && row === 0 ? "th" : "td";
    return `<tr>${cells
      .filter(isOpenCell)
      .map((cell) => htmlOfCell(cell, tag))
      .join("")}</tr>`;
  });
  return `<table>${html.join("")}</table>`;
}

const htmlOfCell = ({ text, colspan = 1, rowspan = 1 }: SlideTableCell, tag: string) =>
  `<${tag}${colspan > 1 ? ` colspan="${colspan}"` : ""}${rowspan > 1 ? ` rowspan="${rowspan}"` : ""}>${escapeHtml(text)}</${tag}>`;

/** The next cell to write in, from this place on, which counts itself; nothing when there is none left. */
export function findNextTableCell(
  rows: Rows,
  row: number,
  column: number,
  direction: "right" | "left" | "down",
): CellPosition | null {
  const find = (places: Iterable<CellPosition>) => {
    for (const place of places) if (isOpenCell(rows[place[0]]?.[place[1]])) return place;
    return null;
  };
  if (direction === "down") return find(steps(row, rows.length - 1).map((at) => [at, column]));
  if (direction === "left")
    return find(
      steps(0, column)
        .reverse()
        .map((at) => [row, at]),
    );
  const last = Math.max(0, ...rows.map(({ length }) => length)) - 1;
  return find(
    steps(row, rows.length - 1).flatMap((at) =>
      steps(at === row ? column : 0, last).map((place): CellPosition => [at, place]),
    ),
  );
}

const steps = (from: number, to: number) =>
  Array.from({ length: Math.max(0, to - from + 1) }, (_, at) => from + at);

/** The cell of a drawn `TableGrid` to which something on the page belongs. */
export function cellAt(target: EventTarget): CellPosition | undefined {
  const cell = target instanceof Element ? target.closest<HTMLElement>("td[data-row]") : null;
  return cell ? [Number(cell.dataset["row"]), Number(cell.dataset["column"])] : undefined;
}
