/*
 * Computes a deck from page and element numbers alone, without chance, so that measurements of
 * different runs compare the same content. pageAt collects plain records from the builders below
 * it, and projectToPresentation turns the finished pages into the model that the editor takes.
 */
import type { ProjectPage } from "#protocol/api/slide.ts";
import type { Presentation, SlideElement } from "#protocol/slides/model.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { shapeMenuPresets } from "#protocol/slides/shapes/shapes.ts";

const SHAPES = Object.values(shapeMenuPresets).flat();
const COLORS = ["#4f6d8f", "#c8744f", "#7b9a6d", "#d6a94a", "#8a6fa0", "#5aa0a0"];
const WORDS =
  "Spring brings longer days and the first orders of the year. The table shows what each region has planned.";

/** 300 pages have 5,000 elements of all kinds, the same ones each time. */
export const largeDeck = (pages = 300): Presentation =>
  projectToPresentation({
    id: "large",
    name: "The large deck",
    pages: Array.from({ length: pages }, (_, at) => pageAt(at)),
  });

/**
 * Every page has 16 elements: two texts, twelve shapes, a line, and a chart or a table. Two pages
 * of three get a thirteenth shape, so 300 pages make 4,800 + 200 = 5,000.
 */
function pageAt(page: number): Partial<ProjectPage> {
  const elements: Record<string, unknown>[] = [
    {
      type: "text",
      content: `<p><strong>Page ${page + 1}</strong></p>`,
      x: 60,
      y: 40,
      width: 900,
      height: 70,
      defaultFontSize: 32,
    },
    { type: "text", content: `<p>${WORDS}</p>`, x: 60, y: 130, width: 520, height: 110, defaultFontSize: 14 },
    ...Array.from({ length: 12 }, (_, at) => shapeAt(page, at)),
    { type: "line", start: [0, 0], end: [400, 0], points: ["", "triangle"], x: 60, y: 250 },
    page % 2 === 0 ? chartOf(page) : tableOf(page),
    ...(page % 3 < 2 ? [shapeAt(page, 12)] : []),
  ];
  // The ids e0, e1 and so on are unique within their page only.
  return {
    id: `p${page + 1}`,
    elements: elements.map((element, at) => ({ id: `e${at}`, ...element })) as unknown as SlideElement[],
    notes: `What to say on page ${page + 1}`,
  };
}

function shapeAt(page: number, at: number) {
  // Goes on through the presets where the page before stopped: page 1 begins with preset 12. The
  // remainder starts over at the end of the list.
  const { pathFormula, viewBox } = SHAPES[(page * 12 + at) % SHAPES.length]!;
  const [width, height] = viewBox;
  // Six in a row: number 7 is at x 250, y 440, and the extra number 12 opens a third row at y 590.
  return {
    type: "shape",
    pathFormula,
    x: 60 + (at % 6) * 190,
    y: 290 + Math.floor(at / 6) * 150,
    width,
    height,
    fill: COLORS[(page + at) % COLORS.length],
    text: {
      content: `<p>${at + 1}</p>`,
      defaultColor: "#ffffff",
      align: "center",
      verticalAlign: "middle",
    },
  };
}

/**
 * Has the same place and size as the table, since a page shows one or the other.
 */
const chartOf = (page: number) => ({
  type: "chart",
  chartType: "bar",
  data: { labels: ["Q1", "Q2", "Q3", "Q4"], legends: ["Orders"], series: [[page, 40, 30 + (page % 7), 60]] },
  x: 640,
  y: 120,
  width: 560,
  height: 160,
});

/**
 * Row 0 holds the headings. Below it, page 5 has 5 * 2 + 3 = 13 in row 2, column 3.
 */
const tableOf = (page: number) => ({
  type: "table",
  data: Array.from({ length: 4 }, (_, row) =>
    Array.from({ length: 4 }, (_, column) => (row === 0 ? `Column ${column + 1}` : `${page * row + column}`)),
  ),
  theme: { headerRow: true, stripedRows: true },
  x: 640,
  y: 120,
  width: 560,
  height: 160,
});
