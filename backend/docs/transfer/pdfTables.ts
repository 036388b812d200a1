import { type Drawing, type Matrix, type Operations, stepsOf } from "./pdfDrawing.ts";

/** A straight line on a page: across it when both of its ends have the same height, else upright. */
export interface Rule {
  isUpright: boolean;
  /** How far it is from the left, or from the bottom if it goes across. */
  place: number;
  from: number;
  to: number;
}

export interface Grid {
  left: number;
  right: number;
  top: number;
  bottom: number;
  /** The table's cells, row by row. */
  rows: GridCell[][];
}

export interface GridCell {
  left: number;
  right: number;
  top: number;
  bottom: number;
  colspan: number;
  rowspan: number;
}

/** Lines that are this far from each other meet, in points. */
const NEAR = 3;
/** How many lines a page is searched for tables with: more are a drawing, or a map. */
const MOST_RULES = 3_000;

// ---- Rules

/** The straight lines that a page draws, also those that many programs draw as very thin areas. */
export function rulesOf(drawing: Drawing, operations: Operations): Rule[] {
  const rules: Rule[] = [];
  const named = (...names: string[]) => new Set(names.map((name) => operations[name]));
  const lines = named("stroke", "closeStroke", "fillStroke", "eoFillStroke", "closeFillStroke");
  const areas = named("fill", "eoFill");
  for (const { operation, values, matrix } of stepsOf(drawing, operations)) {
    if (operation !== operations["constructPath"]) continue;
    const [paint, [path] = []] = values as [number, (ArrayLike<number> | null)[]];
    if (!path || !(lines.has(paint) || areas.has(paint))) continue;
    for (const points of outlinesOf(path, matrix))
      rules.push(...(lines.has(paint) ? sidesOf(points) : thinArea(points)));
    if (rules.length > MOST_RULES) return [];
  }
  return rules;
}

type Point = readonly [x: number, y: number];

/** How many numbers follow each step of a path: to a place, a line, two kinds of curves, back to its start. */
const NUMBERS = [2, 2, 6, 4, 0];
const [MOVE, LINE, , , CLOSE] = [0, 1, 2, 3, 4];

/** The outlines in a path that have no curves. */
function outlinesOf(path: ArrayLike<number>, [a, b, c, d, e, f]: Matrix): Point[][] {
  const outlines: Point[][] = [];
  let points: Point[] = [];
  let isStraight = true;
  const end = () => {
    if (isStraight && points.length > 1) outlines.push(points);
    [points, isStraight] = [[], true];
  };
  for (let at = 0; at < path.length;) {
    const step = path[at]!;
    const [x, y] = [path[at + 1]!, path[at + 2]!];
    if (step === MOVE) end();
    if (step === MOVE || step === LINE) points.push([a! * x + c! * y + e!, b! * x + d! * y + f!]);
    else if (step !== CLOSE) isStraight = false;
    else if (points[0]) points.push(points[0]);
    at += 1 + (NUMBERS[step] ?? path.length);
  }
  end();
  return outlines;
}

const sidesOf = (points: readonly Point[]): Rule[] =>
  points.slice(1).flatMap((point, index) => thinArea([points[index]!, point]));

/** The line that a thin area draws. One that is higher or wider than a line is none. */
function thinArea(points: readonly Point[]): Rule[] {
  const [xs, ys] = [0, 1].map((side) => points.map((point) => point[side]!)) as [number[], number[]];
  const [left, right, bottom, top] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
  const [width, height] = [right - left, top - bottom];
  if (Math.min(width, height) > NEAR || Math.max(width, height) <= NEAR) return [];
  return width > height
    ? [{ isUpright: false, place: (top + bottom) / 2, from: left, to: right }]
    : [{ isUpright: true, place: (left + right) / 2, from: bottom, to: top }];
}

// ---- Grids

/** The tables on a page: where lines cross so that they make at least two rows of cells, and two columns. */
export function gridsOf(rules: readonly Rule[]): Grid[] {
  const left = joinRules(rules);
  const grids: Grid[] = [];
  while (left.length > 0) {
    const group = [left.pop()!];
    // whoever was added may reach others
    for (const rule of group)
      for (let index = left.length - 1; index >= 0; index--)
        if (isCrossing(rule, left[index]!)) group.push(...left.splice(index, 1));
    const grid = gridOf(group);
    if (grid) grids.push(grid);
  }
  return grids;
}

const isCrossing = (one: Rule, other: Rule) =>
  one.isUpright !== other.isUpright && covers(one, other.place) && covers(other, one.place);

const covers = ({ from, to }: Rule, place: number) => place >= from - NEAR && place <= to + NEAR;

/** Joins lines, which are often drawn cell by cell. */
function joinRules(rules: readonly Rule[]): Rule[] {
  const joined: Rule[] = [];
  const places = new Map<string, Rule[]>();
  for (const rule of rules.toSorted((one, other) => one.from - other.from)) {
    const near = [-1, 0, 1].flatMap(
      (step) => places.get(`${rule.isUpright} ${Math.round(rule.place / NEAR) + step}`) ?? [],
    );
    const known = near.find(
      (one) => Math.abs(one.place - rule.place) <= NEAR / 2 && rule.from <= one.to + NEAR,
    );
    if (known) {
      known.to = Math.max(known.to, rule.to);
      continue;
    }
    const own = { ...rule };
    const key = `${rule.isUpright} ${Math.round(rule.place / NEAR)}`;
    joined.push(own);
    places.set(key, [...(places.get(key) ?? []), own]);
  }
  return joined;
}

function gridOf(rules: readonly Rule[]): Grid | undefined {
  const [upright, across] = [true, false].map((side) => rules.filter((rule) => rule.isUpright === side)) as [
    Rule[],
    Rule[],
  ];
  const columns = placesOf(upright);
  const heights = placesOf(across).reverse();
  if (columns.length < 3 || heights.length < 3) return undefined;
  const isBetween = (lines: readonly Rule[], place: number, from: number, to: number) =>
    lines.some((line) => Math.abs(line.place - place) <= NEAR && covers(line, (from + to) / 2));

  const taken = new Set<string>();
  const rows = heights.slice(1).map((_, row) =>
    columns.slice(1).flatMap((_, column): GridCell[] => {
      if (taken.has(`${row} ${column}`)) return [];
      const [top, left] = [heights[row]!, columns[column]!];
      let [rowspan, colspan] = [1, 1];
      const isOpen = (column: number) =>
        column < columns.length - 1 &&
        !taken.has(`${row} ${column}`) &&
        !isBetween(upright, columns[column]!, top, heights[row + 1]!);
      while (isOpen(column + colspan)) colspan += 1;
      const right = columns[column + colspan]!;
      while (row + rowspan < heights.length - 1 && !isBetween(across, heights[row + rowspan]!, left, right))
        rowspan += 1;
      for (let below = 0; below < rowspan; below++)
        for (let beside = 0; beside < colspan; beside++) taken.add(`${row + below} ${column + beside}`);
      return [{ left, right, top, bottom: heights[row + rowspan]!, colspan, rowspan }];
    }),
  );
  const [top, bottom] = [heights[0]!, heights.at(-1)!];
  return { left: columns[0]!, right: columns.at(-1)!, top, bottom, rows };
}

/** The places of lines from the lowest; those close to each other are the two sides of one. */
function placesOf(rules: readonly Rule[]): number[] {
  const places: number[] = [];
  for (const place of rules.map((rule) => rule.place).toSorted((one, other) => one - other))
    if (places.length === 0 || place - places.at(-1)! > NEAR) places.push(place);
  return places;
}

// ---- Without lines

/** Words on a page, from their lower left corner. */
export interface PlacedWords {
  text: string;
  x: number;
  y: number;
  width: number;
  height: number;
}

interface Row {
  y: number;
  height: number;
  cells: { from: number; to: number; text: string }[];
}

/** What marks a point of a list, and what leads to a page's number. */
const NO_CELL = /^(?:[•◦▪‣–\-\uF000-\uF0FF]|\(?(?:\d{1,2}|[a-z]|[ivx]{1,4})[.)])$|\.{4}/;
const LEAST_ROWS = 3;
/** The least room between two cells, in heights of a letter; words of a sentence stand closer. */
const APART = 0.75;

/**
 * Tables without lines: at least three lines of text below each other whose words stand in the same columns, as in
 * bills and lists of prices.
 */
export function gridsOfWords(words: readonly PlacedWords[]): Grid[] {
  const grids: Grid[] = [];
  let rows: Row[] = [];
  const end = () => {
    if (rows.length >= LEAST_ROWS) grids.push(gridBetween(rows));
    rows = [];
  };
  for (const row of rowsOf(words)) {
    const last = rows.at(-1);
    const isNext = last && last.y > row.y && last.y - row.y < row.height * 4;
    const isRow = row.cells.length > 1 && !row.cells.some(({ text }) => NO_CELL.test(text));
    const together = [...rows, row];
    if (!isRow || (last && !(isNext && spansOf(together).length >= mostCells(together)))) end();
    if (isRow) rows.push(row);
  }
  end();
  return grids;
}

const mostCells = (rows: readonly Row[]) => Math.max(...rows.map(({ cells }) => cells.length));

function rowsOf(words: readonly PlacedWords[]): Row[] {
  const rows: Row[] = [];
  for (const { text, x, y, width, height } of words) {
    const row = rows.at(-1);
    const before = row?.cells.at(-1);
    const cell = { from: x, to: x + width, text: text.trim() };
    if (!row || !before || Math.abs(row.y - y) > 2 || x < before.to - NEAR)
      rows.push({ y, height, cells: [cell] });
    else if (x - before.to > height * APART) row.cells.push(cell);
    else Object.assign(before, { to: cell.to, text: `${before.text} ${cell.text}` });
  }
  return rows;
}

interface Span {
  from: number;
  to: number;
}

/** The columns where the words of these rows stand above each other. */
function spansOf(rows: readonly Row[]): Span[] {
  const spans: Span[] = [];
  const cells = rows.flatMap((row) => row.cells).toSorted((one, other) => one.from - other.from);
  for (const { from, to } of cells) {
    const last = spans.at(-1);
    if (last && from <= last.to) last.to = Math.max(last.to, to);
    else spans.push({ from, to });
  }
  return spans;
}

/** A name at the left of its column and numbers at its right are one: they never stand in the same row. */
function columnsOf(rows: readonly Row[]): Span[] {
  const isFilled = ({ from, to }: Span, { cells }: Row) =>
    cells.some((cell) => cell.from >= from && cell.to <= to);
  const columns: Span[] = [];
  for (const span of spansOf(rows)) {
    const last = columns.at(-1);
    if (last && !rows.some((row) => isFilled(last, row) && isFilled(span, row))) last.to = span.to;
    else columns.push(span);
  }
  return columns;
}

function gridBetween(rows: readonly Row[]): Grid {
  const [first, ...others] = rows as [Row, ...Row[]];
  const body = columnsOf(others);
  // what columns are called may reach over the next one's numbers
  const hasHead = body.length === first.cells.length;
  const columns = hasHead ? body : columnsOf(rows);
  const [left, right] = [
    Math.min(...rows.map(({ cells }) => cells[0]!.from)) - 1,
    Math.max(...rows.map(({ cells }) => cells.at(-1)!.to)) + 1,
  ];
  const last = others.at(-1)!;
  const tops = others.map(({ y, height }) => y + height);
  const heights = [first.y + first.height, ...tops, last.y - last.height / 2];
  const cells = rows.map((row, at) => {
    const spans = row === first && hasHead ? first.cells : columns;
    const middles = spans.slice(1).map(({ from }, index) => (spans[index]!.to + from) / 2);
    const places = [left, ...middles, right];
    const [top, bottom] = heights.slice(at, at + 2) as [number, number];
    return spans.map((_, column): GridCell => ({
      left: places[column]!,
      right: places[column + 1]!,
      top,
      bottom,
      colspan: 1,
      rowspan: 1,
    }));
  });
  return { left, right, top: heights[0]!, bottom: heights.at(-1)!, rows: cells };
}
