/*
 * Paints one frame of the grid onto the page's canvas, from sample cells and the parameters of the
 * address. `paint` has `frameOf` put together a complete frame and hands it to `drawGrid`; nothing
 * of a frame is kept for the next one except the shared rows, columns, theme and the two caches.
 * It runs once the fonts are there, again on every resize and whenever the image cache calls back.
 * Scripts call the same function through the window and can replace single inputs.
 */
import { IconSpriteCache } from "#src/tables/grid/cells/icons.ts";
import { CellImageCache } from "#src/tables/grid/cells/images.ts";
import { rendererForKind } from "#src/tables/grid/cells/renderers.ts";
import { loadCanvasFonts } from "#src/tables/grid/cells/text.ts";
import { drawGrid } from "#src/tables/grid/engine/drawGrid.ts";
import type { GridFrameInputs } from "#src/tables/grid/engine/frame.ts";
import { createGeometry } from "#src/tables/grid/engine/geometry.ts";
import { buildLinearRows } from "#src/tables/grid/engine/linearRows.ts";
import { readCanvasTheme } from "#src/tables/grid/engine/theme.ts";
import type { CanvasColumn, GridCell, GroupPoint } from "#src/tables/grid/engine/types.ts";
import "#src/ui/styles.css";

/**
 * Every kind of cell in every state, painted without a table behind it: `npx vite`, then
 * /bench/pages/cells.html?theme=dark&active=3,2&row=80&records=100000&columns=40
 */
const query = new URLSearchParams(location.search);
/**
 * Anything but `dark` counts as light, a missing parameter too.
 */
const themeKey = query.get("theme") === "dark" ? "dark" : "light";
document.documentElement.classList.toggle("dark", themeKey === "dark");
document.documentElement.removeAttribute("style");

const PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="240" height="200"><rect width="240" height="200" fill="#9cc4d8"/><path d="M0 140 90 70l60 50 90-60v140H0z" fill="#4b7f68"/></svg>',
)}`;

/**
 * The name serves as the id as well, so a cell can refer to a choice by its name. Lightness and
 * chroma depend on the theme alone; choices differ only in their hue.
 */
const choice = (name: string, hue: number) => ({
  id: name,
  name,
  color: `oklch(${themeKey === "dark" ? "0.84 0.07" : "0.4 0.1"} ${hue})`,
  backgroundColor: `oklch(${themeKey === "dark" ? "0.335 0.045" : "0.925 0.04"} ${hue})`,
});
const choiceMap = {
  Waiting: choice("Waiting", 95),
  "In progress": choice("In progress", 250),
  完成: choice("完成", 150),
};
/**
 * Names are not checked against `choiceMap`: `deleted choice` has no entry there, which gives the
 * state of a cell whose choice is gone.
 */
const select = (...names: string[]): GridCell => ({
  type: "Select",
  data: names,
  displayData: names,
  choiceMap,
  isMultiple: true,
  isEditingOnClick: true,
});
const text = (value: string, more: object = {}): GridCell => ({
  type: "Text",
  data: value,
  displayData: value,
  ...more,
});
const user = (...names: string[]): GridCell => ({
  type: "User",
  data: names.map((name) => ({ id: name, name })),
  displayData: names.join(", "),
});
/**
 * The position is part of the id, so two files of the same name stay apart. A name that starts
 * with `up` counts as a file on its way at 40 percent, so both `up.png` and `upload.mov` do. All
 * share one picture as their address, whatever their type.
 */
const files = (...names: string[]): GridCell => ({
  type: "Attachment",
  data: names.map((name, at) => ({
    id: `${name}${at}`,
    name,
    url: PICTURE,
    mimeType: name.endsWith("png") ? "image/png" : "application/octet-stream",
    ...(name.startsWith("up") && { uploading: true, uploadProgress: 0.4 }),
  })),
});
/**
 * `more` comes last and wins: 62 would be shown as `62`, but a `displayData` of `62%` replaces
 * that. Null is shown as nothing, unlike 0.
 */
const number = (data: number | null, more: object = {}): GridCell => ({
  type: "Number",
  data,
  displayData: data === null ? "" : data.toLocaleString("en"),
  ...more,
});
/**
 * Lets through cells which the types forbid, such as a Select whose data is 5, to see what the
 * renderers make of malformed data.
 */
const odd = (cell: object) => cell as GridCell;

/**
 * The order counts, because `frameOf` names columns by their position: `f1` is Choices, `f3`
 * Number and `f7` Files. A kind inserted in between moves the statistics, search hits and
 * collaborators to other cells. The lists hold limits on purpose: a bar of 140 out of 100, a ring
 * whose maximum is 0, a rating of 12 out of 10, and empty cells.
 */
const KINDS: readonly { name: string; icon: string; width: number; cells: readonly GridCell[] }[] = [
  {
    name: "Text",
    icon: "text",
    width: 220,
    cells: [
      text("Prices and packages"),
      text("哈芬诊所的故事,客户张伟下周二之前需要确认报价"),
      text("قصة عيادة الميناء والأسعار الجديدة لهذا العام كله"),
      text("One question a step: what, when, where\nand a second line ".repeat(20), { isWrap: true }),
      text("hafen.example/prices", { isLink: true }),
      text("👩‍👩‍👧‍👦 family 🇨🇭 ".repeat(9)),
      text("locked, and hidden from some", { hidden: true }),
      odd({ type: "Text", data: { no: "text" }, displayData: { no: "text" } }),
    ],
  },
  {
    name: "Choices",
    icon: "multi_select",
    width: 170,
    cells: [
      select("Waiting"),
      select("In progress", "完成", "Waiting"),
      select("deleted choice"),
      select(),
      select("A choice whose name is much longer than its column"),
      odd({ type: "Select", data: 5, displayData: 5 }),
    ],
  },
  {
    name: "People",
    icon: "user",
    width: 150,
    cells: [
      user("Lin"),
      user("Mira Sand", "Jonas Weber"),
      user("张伟"),
      user("Ανδρέας Παπαδόπουλος-Μακρύς"),
      user(),
    ],
  },
  {
    name: "Number",
    icon: "number",
    width: 100,
    cells: [number(1240), number(68.5), number(null), number(123456789012345), number(-3)],
  },
  {
    name: "Share",
    icon: "percent",
    width: 130,
    cells: [
      number(62, { displayData: "62%", showAs: { type: "Bar", color: "#5a5248", maxValue: 100 } }),
      number(140, { displayData: "140%", showAs: { type: "Bar", color: "#5a5248", maxValue: 100 } }),
      number(3, { showAs: { type: "Ring", color: "#b4522d", maxValue: 10 } }),
      number(3, { showAs: { type: "Ring", color: "#b4522d", maxValue: 0, showValue: false } }),
    ],
  },
  {
    name: "Done",
    icon: "checkbox",
    width: 80,
    cells: [
      { type: "Boolean", data: true },
      { type: "Boolean", data: false },
      { type: "Boolean", data: [true, false, true], isMultiple: true },
    ],
  },
  {
    name: "Rating",
    icon: "rating",
    width: 120,
    cells: [
      { type: "Rating", data: 4, icon: "star", max: 5 },
      { type: "Rating", data: 0, icon: "star", max: 5 },
      { type: "Rating", data: 12, icon: "star", max: 10 },
    ],
  },
  {
    name: "Files",
    icon: "attachment",
    width: 150,
    cells: [
      files("a.png", "b.pdf", "c.xlsx", "d.png", "e.doc", "f.png"),
      files("report.pdf"),
      files("up.png", "upload.mov"),
      files(),
    ],
  },
  {
    name: "Other table",
    icon: "link",
    width: 160,
    cells: [
      { type: "Link", data: [{ id: "1", title: "Cookie notice" }], displayData: "" },
      {
        type: "Link",
        data: [{ id: "1", title: "Booking form in three steps" }, { id: "2" }],
        displayData: "",
      },
    ],
  },
  {
    name: "Trend",
    icon: "number",
    width: 110,
    cells: [
      { type: "Chart", data: [3, 5, 2, 8, 7, 9, 4] },
      { type: "Chart", data: [3, -5, 2, 8, -7, 9], chartType: "Bar" },
      { type: "Chart", data: [4] },
    ],
  },
];

/**
 * The fallback is used only when the parameter is missing, so an explicit 0 stays 0.
 */
const count = (name: string, otherwise: number) => Number(query.get(name) ?? otherwise);
const [records, rowHeight, columnCount] = [
  count("records", 24),
  count("row", 32),
  count("columns", KINDS.length),
];
/**
 * More columns than kinds start over: with ten kinds, column 12 shows People again, under its own
 * id `f12`. Only the first is primary, and only the second has a description.
 */
const columns = Array.from({ length: columnCount }, (_, at): CanvasColumn => {
  const { name, icon, width } = KINDS[at % KINDS.length]!;
  return {
    id: `f${at}`,
    name,
    icon,
    width,
    hasMenu: true,
    isPrimary: at === 0,
    ...(at === 1 && { description: "?" }),
  };
});
const group = (name: string, isCollapsed = false): GroupPoint => ({
  type: "Group",
  id: name,
  depth: 0,
  value: name,
  isCollapsed,
  count: 6,
});
/**
 * The collapsed group has no `Row` point after it, so its heading is followed directly by the next
 * one. `records` sets the length of the last group here, and of the whole list without groups.
 */
const points: GroupPoint[] = query.has("groups")
  ? [
      group("Waiting"),
      { type: "Row", count: 6 },
      group("In progress", true),
      group("完成"),
      { type: "Row", count: records },
    ]
  : [{ type: "Row", count: records }];

const canvas = document.querySelector<HTMLCanvasElement>("#grid")!;
const theme = readCanvasTheme(themeKey);
const rows = buildLinearRows(points, true);
const spriteManager = new IconSpriteCache();
/**
 * The cache outlives the frames, so a repaint can use what an earlier one asked for. Its callback
 * paints without changes; inputs that a script passed to `paint` therefore hold for that one paint
 * only.
 */
const imageManager = new CellImageCache(() => paint({}));
/**
 * Each kind repeats its own list down the rows: Number has five cells, so row 7 shows the third,
 * the empty one. The copy gets an id by place, `r7-f3`, in the same form that search hits and
 * collaborators use.
 */
const cellAt = ([column, row]: readonly [number, number]): GridCell => {
  const { cells } = KINDS[column % KINDS.length]!;
  return { ...cells[row % cells.length]!, id: `r${row}-f${column}` };
};

function frameOf(changes: Partial<GridFrameInputs>): GridFrameInputs {
  const [width, height] = [innerWidth, innerHeight];
  // Built from the window's size at this moment, which is why a resize needs a new frame. It is
  // finished before `changes` are applied, so a changed `height` or `columns` does not alter the
  // geometry; pass a fitting `coordInstance` along with it.
  const coordInstance = createGeometry({
    rows,
    columns,
    rowHeight,
    freezeColumnCount: count("frozen", 1),
    width,
    height,
    hasSummary: true,
  });
  const [column = -1, row = -1] = (query.get("active") ?? "-1").split(",").map(Number);
  const isActive = column >= 0;
  const room = { width: columns[column]?.width ?? 0, height: rowHeight };
  // A kind without `measure` yields nothing, and both heights fall back to the row's. An active
  // cell can scroll only if its content is taller than its box: a total of 300 in a height of 200
  // does, 32 in 32 does not.
  const size = isActive
    ? rendererForKind(cellAt([column, row]).type).measure?.(cellAt([column, row]), { theme, ...room })
    : undefined;
  const { height: grown, totalHeight } = size ?? { height: rowHeight, totalHeight: rowHeight };
  // The lookup under `rows` has to come after the spread, so that it wins over a field of that
  // name. Row 9 has no id, as if its record had not arrived, while `indexOf` turns `r12` back into
  // 12. Places are given as column, then row: the search cursor `[1, 3]` is the hit `r3-f1`. The
  // other states sit on different rows, so that they can be seen side by side in one frame.
  // `changes` close the list and override everything before them.
  return {
    ...rows,
    theme,
    columns,
    coordInstance,
    height,
    rows: { idAt: (at) => (at === 9 ? undefined : `r${at}`), indexOf: (id) => Number(id.slice(1)) },
    getCellContent: cellAt,
    getRowTreeData: query.has("tree")
      ? (at) => ({ treeDepth: at % 3, treeHasChildren: at % 3 < 2, treeExpanded: true, rootDisplayIndex: at })
      : undefined,
    groupCollection: query.has("groups")
      ? { groupColumns: [columns[1]!], getGroupCell: (value) => select(String(value)) }
      : null,
    rowControls: [{ type: "Checkbox" }, { type: "Drag" }],
    rowIndexVisible: true,
    isMultiSelectionEnable: true,
    isColumnAppendEnable: true,
    isColumnHeaderMenuVisible: true,
    isColumnResizable: true,
    columnStatistics: {
      total: { f1: "Unique 4", f3: "Sum 181" },
      groups: { Waiting: { f3: "62" }, 完成: { f3: "35" } },
    },
    rowCountLabel: `${records}`,
    commentCountMap: { r0: 4, r2: 120 },
    collaborators: [
      { clientId: 1, name: "Mira", color: "#9a4a94", cellId: "r4-f2", isEditing: false },
      { clientId: 2, name: "Pellor", color: "#6b6157", cellId: "r6-f7", isEditing: true },
    ],
    searchHits: new Set(["r2-f1", "r3-f1"]),
    searchCursor: [1, 3],
    prefillingRowIndexes: new Set([8]),
    scrollState: { scrollLeft: count("left", 0), scrollTop: count("top", 0), isScrolling: false },
    mouseState: { type: "Cell", rowIndex: 5, columnIndex: 6, x: 0, y: 0, isOutOfBounds: false },
    hoverCellPosition: { x: 90, y: 10 },
    activeCell: isActive ? [column, row] : null,
    activeCellBound: isActive
      ? {
          columnIndex: column,
          rowIndex: row,
          width: room.width,
          height: grown,
          totalHeight,
          scrollTop: 0,
          scrollEnable: totalHeight > grown,
        }
      : null,
    isEditing: false,
    selection: {
      type: "Cells",
      ranges: [
        [2, 10],
        [3, 12],
      ],
    },
    isSelecting: false,
    isFilling: false,
    isFillEnabled: true,
    isInteracting: false,
    dragState: { type: "None", ranges: [], delta: 0, isDragging: false },
    columnResizeState: { x: 0, columnIndex: -1, width: 0 },
    hoveredColumnResizeIndex: -1,
    columnFreezeState: { sourceIndex: -1, targetIndex: -1, isFreezing: false },
    imageManager,
    spriteManager,
    texts: { summary: "Summary", addRow: "Add a row" },
    ...changes,
  };
}

function paint(changes: Partial<GridFrameInputs>): void {
  drawGrid(canvas, frameOf(changes));
}

// Text on a canvas is not redrawn when its font arrives later, so the first paint has to wait.
await loadCanvasFonts(theme);
paint({});
addEventListener("resize", () => paint({}));

declare global {
  interface Window {
    /** The page's function, for scripts that measure it. */
    paintCells: typeof paint;
  }
}
// Assigned last: a script that finds this function knows that the fonts are loaded and a first
// frame has been painted.
window.paintCells = paint;
