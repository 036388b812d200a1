/*
 * Builds new slide elements as plain objects, ready to be put onto a page. The makers begin with
 * the same common fields, and those that are given a deck take colours, font or canvas width from
 * it. A caller who first passes the deck through `deckOnPage` therefore gets ink that shows on
 * that page. Apart from tables, elements are made at 0, 0; `placeFor` needs their size, so it
 * comes after the making.
 */
import { createElementId } from "#protocol/slides/ids.ts";
import { groundOfPage, inkOn, isReadable } from "#protocol/slides/inks.ts";
import {
  NEW_CHART_FONT_SIZE,
  type Presentation,
  type SlideChartElement,
  type SlideChartType,
  type SlideElement,
  type SlideLatexElement,
  type SlideLineElement,
  type SlidePage,
  type SlideShapeElement,
  type SlideTableElement,
  type SlideTextElement,
  type SlideTheme,
} from "#protocol/slides/model.ts";
import type { ShapeMenuPreset } from "#protocol/slides/shapes/shapes.ts";
import { DEFAULT_ROW_HEIGHT, DEFAULT_TABLE_COLOR } from "#protocol/slides/tables.ts";
import type { LinePreset } from "./lines.ts";

/** What people put onto a page, as it begins: large enough to be seen, in the colours of the deck. */

type Deck = Pick<Presentation, "theme" | "canvasWidth" | "canvasHeight">;

/** The deck as a page has it, on which its own colour for words may be lost. */
export function deckOnPage(deck: Presentation, page: SlidePage): Presentation {
  // The copy differs in `theme.fontColor` alone, which text, lines and charts take their ink from;
  // the deck that was passed in stays as it is.
  const { color } = inkOn(groundOfPage(page, deck.theme), deck.theme);
  return { ...deck, theme: { ...deck.theme, fontColor: color } };
}

/** Charts and tables have a dark grey of their own, which is lost on dark pages. */
export const lightInkOf = ({ fontColor }: SlideTheme) =>
  isReadable(fontColor, "#ffffff") ? undefined : fontColor;

type Size = Pick<SlideElement, "width" | "height">;

const STEP = 20;

/**
 * A place for a new element: in the middle of the page, but never right over another, where nobody would see that there
 * are two.
 */
export function placeFor({ width, height }: Size, deck: Deck, others: readonly SlideElement[]) {
  let [middleX, middleY] = [deck.canvasWidth / 2, deck.canvasHeight / 2];
  // Middles are compared, not edges: two elements of different sizes with the same middle collide,
  // while those that merely overlap do not. Both distances must be under 10.
  const isTaken = (other: SlideElement) =>
    Math.abs(other.x + other.width / 2 - middleX) < STEP / 2 &&
    Math.abs(other.y + other.height / 2 - middleY) < STEP / 2;
  // An element blocks less than 10 on either side of its middle and each step is 20, so it can
  // block one step at most. The loop thus ends after no more steps than there are elements.
  while (others.some(isTaken)) [middleX, middleY] = [middleX + STEP, middleY + STEP];
  return { x: Math.round(middleX - width / 2), y: Math.round(middleY - height / 2) };
}

const common = () => ({ id: createElementId(), x: 0, y: 0, rotate: 0, opacity: 1, locked: false });

export const createTextElement = (words: string, { theme, canvasWidth }: Deck): SlideTextElement => ({
  ...common(),
  type: "text",
  width: Math.min(480, canvasWidth - 80),
  height: 48,
  content: `<p>${words}</p>`,
  defaultFontName: theme.fontName,
  defaultFontSize: 24,
  defaultColor: theme.fontColor,
  verticalAlign: "top",
  autoFit: "resize",
});

/** How much larger than their pictures in the menu new shapes are. */
const SHAPE_SCALE = 1.5;

export function createShapeElement(
  { viewBox, path, pathFormula, keypoints }: ShapeMenuPreset,
  { theme }: Deck,
): SlideShapeElement {
  // The path stays in the units of `viewBox` while the box is 1.5 times as large: a picture of 200
  // by 200 becomes a shape of 300 by 300. The key points are copied so that an element doesn't
  // share its array with the menu's preset.
  const [width, height] = viewBox;
  return {
    ...common(),
    type: "shape",
    width: width * SHAPE_SCALE,
    height: height * SHAPE_SCALE,
    viewBox,
    path,
    pathFormula,
    ...(keypoints && { keypoints: [...keypoints] }),
    fixedRatio: false,
    fill: theme.themeColors[0] ?? "#4472C4",
    fillThemeKey: "accent1",
    text: {
      content: "",
      defaultColor: "#ffffff",
      defaultFontSize: 24,
      align: "center",
      verticalAlign: "middle",
    },
  };
}

/**
 * The preset's geometry sets the points, four times as large as in the menu: the straight line
 * runs from (0, 60) to (320, 60).
 */
export const createLineElement = (
  { geometry, style, ends }: LinePreset,
  { theme }: Deck,
): SlideLineElement => ({
  ...common(),
  type: "line",
  width: 1,
  height: 1,
  ...geometry(LINE_SCALE),
  style,
  color: theme.fontColor,
  lineWidth: 2,
  points: ends,
});
const LINE_SCALE = 4;

const COLUMN_WIDTH = 120;

/**
 * Column widths are shares of the table's width that add up to 1, while row heights are lengths:
 * three columns give a width of 360 and shares of a third. The overrides are spread last and win,
 * but nothing else is worked out again from them.
 */
export function createTableElement(
  rows = 3,
  cols = 3,
  overrides: Partial<SlideTableElement> = {},
  headingOf = (column: number) => `标题 ${column}`,
  color?: string,
): SlideTableElement {
  // Only the first row has words, with columns counted from 1. Without a colour the cell has no
  // `style` key at all.
  const cell = (row: number, column: number) => ({
    id: createElementId(),
    text: row === 0 ? headingOf(column + 1) : "",
    colspan: 1,
    rowspan: 1,
    ...(color && { style: { color } }),
  });
  return {
    ...common(),
    type: "table",
    x: 200,
    y: 200,
    width: COLUMN_WIDTH * cols,
    height: DEFAULT_ROW_HEIGHT * rows,
    data: Array.from({ length: rows }, (_, row) =>
      Array.from({ length: cols }, (__, column) => cell(row, column)),
    ),
    colWidths: Array<number>(cols).fill(1 / cols),
    rowHeights: Array<number>(rows).fill(DEFAULT_ROW_HEIGHT),
    cellMinHeight: DEFAULT_ROW_HEIGHT,
    outline: { style: "solid", width: 1, color: "#e5e7eb" },
    theme: { color: DEFAULT_TABLE_COLOR, headerRow: true, stripedRows: true },
    ...overrides,
  };
}

/**
 * `textColor` is set only where the deck's ink can't be read on white; otherwise the key is left
 * out and the chart keeps its own grey. The theme's colours are copied, not shared.
 */
export const createChartElement = (
  chartType: SlideChartType,
  start: Pick<SlideChartElement, "chartTitle" | "data" | "options">,
  { theme }: Deck,
): SlideChartElement => ({
  ...common(),
  type: "chart",
  width: 560,
  height: 340,
  chartType,
  fontSize: NEW_CHART_FONT_SIZE,
  themeColors: [...theme.themeColors],
  ...(lightInkOf(theme) && { textColor: lightInkOf(theme) }),
  ...start,
});

const FORMULA_HEIGHT = 72;

export function createLatexElement(
  latex: string,
  color: string,
  { svg, viewBox }: { svg: string; viewBox: [width: number, height: number] },
  { canvasWidth }: Deck,
): SlideLatexElement {
  // A width of 0, or 0 by 0, would make the height below NaN; such a formula counts as square.
  const ratio = viewBox[0] / viewBox[1] || 1;
  // The height is worked out from the capped width, so the proportions hold. On a canvas of 1280,
  // a ratio of 3 gives 216 by 72, while a ratio of 20 is cut from 1440 to 1200 and becomes 60
  // high.
  const width = Math.min(canvasWidth - 80, FORMULA_HEIGHT * ratio);
  return {
    ...common(),
    type: "latex",
    width: Math.round(width),
    height: Math.round(width / ratio),
    latex,
    svg,
    viewBox,
    color,
    strokeWidth: 0,
    fixedRatio: true,
  };
}
