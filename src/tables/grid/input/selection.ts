/*
 * Holds what is selected in a grid as immutable values and turns pointer events into new ones. The
 * tracker keeps the current value, derives the next from it through `expand`, `merge` or a fresh
 * selection, and reports it to the grid, whose settings it reads anew at each event. Drawing over
 * cells runs through start, change and end, whereas headers, tick boxes and whole lines are
 * handled on click. Rows are stored by real index, so linear positions are translated first.
 */
import type {
  CellAddress,
  GridGeometry,
  IndexRange,
  LinearRow,
  MouseState,
  SelectableSetting,
  SelectionKind,
  SelectionValue,
} from "../engine/types.ts";
import { reachedRow } from "../engine/linearRows.ts";

/**
 * Either an inclusive span of lines, [start, end], or a cell, [column, row]; the type of the
 * selection decides which.
 */
type Pair = readonly [number, number];
type Ranges = readonly Pair[];

/** What is chosen in the grid. It never changes: every operation answers another one. */
export class GridSelection implements SelectionValue {
  readonly type: SelectionKind;
  /**
   * For rows and columns, inclusive spans. For cells, two corners: first the one that stays, then
   * the one that moves, in no order of size.
   */
  readonly ranges: Ranges;

  constructor(type: SelectionKind = "None", ranges: Ranges = []) {
    this.type = type;
    this.ranges = ranges;
  }

  get isNoneSelection() {
    return this.type === "None";
  }
  get isCellSelection() {
    return this.type === "Cells";
  }
  get isRowSelection() {
    return this.type === "Rows";
  }
  get isColumnSelection() {
    return this.type === "Columns";
  }

  /**
   * Checks its input, unlike the constructor and `setRanges`. For "None" the ranges are dropped
   * and the shared constant is answered.
   */
  set(type: SelectionKind, ranges: Ranges): GridSelection {
    if (!Array.isArray(ranges)) throw new Error("Ranges of the selection should be an array type!");
    if (type === "Cells" && ranges.length < 2)
      throw new Error("Ranges of type cells should have a length equal to 2!");
    if ((type === "Columns" || type === "Rows") && ranges.length < 1)
      throw new Error("Ranges of type columns or rows should have a length of at least 1!");
    if (type !== "None" && ranges.some((range) => range == null))
      throw new Error("Ranges should not contain null or undefined elements!");
    return type === "None" ? NOTHING_SELECTED : new GridSelection(type, ranges);
  }

  setRanges(ranges: Ranges): GridSelection {
    return new GridSelection(this.type, ranges);
  }

  reset(): GridSelection {
    return NOTHING_SELECTED;
  }

  /**
   * Both ends count: [1, 3] overlaps [3, 5] but not [4, 5].
   */
  isOverlap(a: IndexRange, b: IndexRange): boolean {
    return a[1] >= b[0] && a[0] <= b[1];
  }

  /** Lines up to and with the range; of cells, the corner that moves. */
  expand(range: Pair): GridSelection {
    // Without a type it is unknown whether the pair means a cell or lines, so nothing stays
    // nothing.
    if (this.isNoneSelection) return NOTHING_SELECTED;
    if (this.isCellSelection) return this.setRanges([this.ranges[0]!, range]);
    return this.setRanges(joined([...this.ranges, range]));
  }

  /** Adds a line or takes it away; of cells, the corner that moves. */
  merge(value: Pair): GridSelection {
    if (this.isNoneSelection || this.isCellSelection) return this.expand(value);
    if (!this.includes(value)) return this.setRanges(joined([...this.ranges, value]));
    const [from, to] = value;
    // Each range leaves what lies before and after the removed lines; pieces that end before they
    // start are dropped. Taking [3, 3] from [2, 5] leaves [2, 2] and [4, 5], while [7, 8] yields
    // [7, 2], which goes, and [7, 8], which stays.
    const rest = this.ranges
      .flatMap(([start, end]): Pair[] => [
        [start, Math.min(end, from - 1)],
        [Math.max(start, to + 1), end],
      ])
      .filter(([start, end]) => start <= end);
    return rest.length > 0 ? this.setRanges(joined(rest)) : NOTHING_SELECTED;
  }

  /**
   * Lines are counted out one by one, [4, 5] giving 4, 5. Cells give just the four numbers of
   * their two corners, not the cells between.
   */
  flatten(): number[] {
    if (this.isCellSelection) return this.ranges.flat();
    return this.ranges.flatMap(([start, end]) =>
      Array.from({ length: Math.max(0, end - start + 1) }, (_, index) => start + index),
    );
  }

  /** The ranges as they are kept; of cells the upper left and the lower right corner. */
  serialize(): Ranges {
    if (!this.isCellSelection) return joined(this.ranges);
    const [[c1, r1], [c2, r2]] = this.ranges as [Pair, Pair];
    return [
      [Math.min(c1, c2), Math.min(r1, r2)],
      [Math.max(c1, c2), Math.max(r1, r2)],
    ];
  }

  /**
   * Lines must fit into a single range as a whole; a cell must lie in the rectangle, edges
   * included. With nothing selected the answer is false.
   */
  includes(value: Pair | undefined | null): boolean {
    if (!value) return false;
    if (this.isCellSelection) {
      const [[left, top], [right, bottom]] = this.serialize() as [Pair, Pair];
      const [column, row] = value;
      return left <= column && column <= right && top <= row && row <= bottom;
    }
    return this.ranges.some(([start, end]) => start <= value[0] && value[1] <= end);
  }

  /**
   * Compares order as well, so the same cells drawn from the opposite corner are not equal. The
   * type is not compared; callers check it themselves.
   */
  equals(ranges: Ranges): boolean {
    return (
      ranges.length === this.ranges.length &&
      ranges.every(([first, second], index) => {
        const own = this.ranges[index]!;
        return own[0] === first && own[1] === second;
      })
    );
  }
}

/**
 * The one instance that operations answer when nothing is left. `setSelection` compares by
 * identity, so clearing twice notifies the grid once.
 */
export const NOTHING_SELECTED = new GridSelection();

/** Ranges in order, with one where several share a line or touch. */
function joined(ranges: Ranges): Ranges {
  // Fresh pairs are pushed, since the last one is widened in place and the ranges passed in must
  // stay unchanged.
  const result: [number, number][] = [];
  for (const [start, end] of ranges.toSorted((a, b) => a[0] - b[0])) {
    const last = result.at(-1);
    // The + 1 joins neighbours: [1, 3] and [4, 4] become [1, 4]. The maximum keeps a long range
    // from shrinking when a shorter one lies inside it, as [2, 3] in [1, 9].
    if (last && start <= last[1] + 1) last[1] = Math.max(last[1], end);
    else result.push([start, end]);
  }
  return result;
}

/** What a tracker asks of its grid, anew each time. */
export interface SelectableGrid {
  readonly coordInstance: Pick<GridGeometry, "pureRowCount">;
  readonly selectable: SelectableSetting;
  readonly isMultiSelectionEnable: boolean;
  getLinearRow(index: number): LinearRow | undefined;
  setActiveCell(cell: CellAddress | null): void;
  onSelectionChanged(selection: GridSelection): void;
}

/** `metaKey` is the command key; elsewhere than on a Mac the control key. */
export interface Modifiers {
  shiftKey: boolean;
  metaKey: boolean;
}

/** Makes selections of what the pointer does. */
export class SelectionTracker {
  selection = NOTHING_SELECTED;
  /** Whether cells are being drawn over. */
  isSelecting = false;
  /**
   * Real index from which the next Shift click on a row extends. It is kept apart because joined
   * ranges are sorted and no longer tell which row was clicked last.
   */
  private rowAnchor: number | undefined;
  private readonly grid: SelectableGrid;

  constructor(grid: SelectableGrid) {
    this.grid = grid;
  }

  setActiveCell(cell: CellAddress | null) {
    this.grid.setActiveCell(cell);
  }

  /**
   * Only the identical object is skipped; an equal but new selection still notifies the grid.
   */
  setSelection(selection: GridSelection) {
    if (selection === this.selection) return;
    this.selection = selection;
    this.grid.onSelectionChanged(selection);
  }

  onSelectionStart(event: Modifiers, mouse: MouseState) {
    if (!this.selects("Cell")) return;
    if (mouse.type === "Cell" || mouse.type === "ActiveCell") {
      const cell: CellAddress = [mouse.columnIndex, this.realRow(mouse)];
      // Shift keeps the corner of the earlier selection, and then the active cell stays put as
      // well.
      const anchor = isShift(event) ? this.cellAnchor() : undefined;
      this.setSelection(new GridSelection("Cells", [anchor ?? cell, cell]));
      if (!anchor) this.setActiveCell(cell);
      // Without this flag `onSelectionChange` ignores movement, which keeps a single selection at
      // one cell.
      if (this.grid.isMultiSelectionEnable) this.isSelecting = true;
    } else if (!HANDLED_BY_CLICKS.has(mouse.type)) {
      this.setActiveCell(null);
      this.setSelection(NOTHING_SELECTED);
    }
  }

  onSelectionChange(mouse: MouseState) {
    // The corner where drawing began; the row reached is worked out relative to it.
    const anchor = this.selection.ranges[0];
    if (!this.isSelecting || !this.selection.isCellSelection || !anchor) return;
    const row = reachedRow(this.grid.getLinearRow(mouse.rowIndex), anchor[1]);
    if (row === undefined || mouse.columnIndex < 0) return;
    const cell: CellAddress = [mouse.columnIndex, row];
    // The pointer moves many times within one cell; the comparison spares the grid a notification
    // each time.
    if (!this.selection.equals([anchor, cell])) this.setSelection(this.selection.merge(cell));
  }

  onSelectionEnd() {
    this.isSelecting = false;
  }

  onSelectionClick(event: Modifiers, mouse: MouseState) {
    // Clicks on cells choose whole lines only if the setting is exactly "Row" or "Column"; with
    // "All" they belong to `onSelectionStart`.
    const { selectable } = this.grid;
    const isHeader = mouse.type === "ColumnHeader" || mouse.type === "ColumnDescription";
    if (isHeader && this.selects("Column")) this.clickColumn(event, mouse.columnIndex);
    // the tick box is small, and people press the number, too
    else if ((mouse.type === "RowHeaderCheckbox" || mouse.type === "RowHeader") && this.selects("Row"))
      this.clickRow(event, this.realRow(mouse));
    else if (mouse.type === "AllCheckbox" && this.selects("Row")) this.clickAll();
    else if (mouse.type === "Cell" && selectable === "Row") this.clickLine("Rows", this.realRow(mouse));
    else if (mouse.type === "Cell" && selectable === "Column") this.clickLine("Columns", mouse.columnIndex);
  }

  onSelectionContextMenu(
    mouse: MouseState,
    open: (selection: GridSelection, at: { x: number; y: number }) => void,
  ) {
    const { type, rowIndex, columnIndex, x, y } = mouse;
    if (type === "Blank" || type === "ColumnStatistic" || type === "GroupStatistic") return;
    // The selection is in place before the menu opens, so what the menu acts on is also what the
    // grid shows.
    const openWith = (selection: GridSelection, cell: CellAddress | null) => {
      this.setActiveCell(cell);
      this.setSelection(selection);
      open(selection, { x, y });
    };
    if (rowIndex >= 0 && columnIndex >= -1) {
      const linear = this.grid.getLinearRow(rowIndex);
      // Rows of other kinds, such as groups, get no menu.
      if (linear?.kind !== "Row") return;
      const row = linear.realIndex;
      // What was pressed, in the shape the current selection understands: with columns chosen, a
      // press on any cell of such a column counts as inside it.
      const probe: Record<SelectionKind, Pair | undefined> = {
        Cells: [columnIndex, row],
        Rows: [row, row],
        Columns: [columnIndex, columnIndex],
        None: undefined,
      };
      if (this.selection.includes(probe[this.selection.type])) open(this.selection, { x, y });
      else if (columnIndex < 0) {
        if (this.selects("Row")) openWith(new GridSelection("Rows", [[row, row]]), null);
      } else {
        const cell: CellAddress = [columnIndex, row];
        openWith(new GridSelection("Cells", [cell, cell]), cell);
      }
    } else if (rowIndex === -1 && columnIndex >= 0) {
      const column: Pair = [columnIndex, columnIndex];
      const isChosen = this.selection.isColumnSelection && this.selection.includes(column);
      if (isChosen) open(this.selection, { x, y });
      else openWith(new GridSelection("Columns", [column]), null);
    }
  }

  private clickColumn(event: Modifiers, column: number) {
    const { selection } = this;
    const isMultiple = this.grid.isMultiSelectionEnable;
    const isExtension = isMultiple && isShift(event) && selection.isColumnSelection;
    // Extension starts at the lower edge of the first range: with [3, 3] chosen, Shift on column 1
    // gives [1, 3].
    const start = isExtension ? selection.ranges[0]![0] : column;
    const next =
      isMultiple && isCommand(event) && selection.isColumnSelection
        ? selection.merge([column, column])
        : new GridSelection("Columns", [[Math.min(start, column), Math.max(start, column)]]);
    // A plain or command click moves the active cell to row 0 of the first chosen column, or
    // clears it if none is left; extending leaves it alone.
    if (!isExtension) this.setActiveCell(next.isNoneSelection ? null : [next.ranges[0]![0], 0]);
    this.setSelection(next);
  }

  private clickRow(event: Modifiers, row: number) {
    // The anchor is read here because it is overwritten below before the range from the old one is
    // built.
    const { selection, rowAnchor } = this;
    const isExtension =
      this.grid.isMultiSelectionEnable &&
      isShift(event) &&
      selection.isRowSelection &&
      rowAnchor !== undefined;
    if (!isExtension) this.clickLine("Rows", row);
    else if (!selection.includes([row, row])) {
      // The next Shift click goes on from this row. One on a row already chosen changes nothing,
      // not even the anchor.
      this.rowAnchor = row;
      this.setActiveCell(null);
      this.setSelection(selection.expand([Math.min(rowAnchor, row), Math.max(rowAnchor, row)]));
    }
  }

  private clickAll() {
    // Ends are inclusive, so ten rows give [0, 9]. Only exactly this one range counts as all, and
    // a second click then clears it.
    const all: Pair = [0, this.grid.coordInstance.pureRowCount - 1];
    const isAll = this.selection.isRowSelection && this.selection.equals([all]);
    this.setActiveCell(null);
    this.setSelection(isAll ? NOTHING_SELECTED : new GridSelection("Rows", [all]));
  }

  private clickLine(kind: "Rows" | "Columns", index: number) {
    const line: Pair = [index, index];
    // With multiple selection a click adds or removes the line; otherwise only a click on the
    // chosen line itself takes it away, and another line replaces it.
    const isToggled =
      this.selection.type === kind &&
      (this.grid.isMultiSelectionEnable || this.selection.ranges[0]![0] === index);
    const next = isToggled ? this.selection.merge(line) : new GridSelection(kind, [line]);
    // A row just taken away does not become the anchor; the former one remains.
    if (kind === "Rows" && next.includes(line)) this.rowAnchor = index;
    this.setActiveCell(null);
    this.setSelection(next);
  }

  /** Where a selection that is extended to another cell begins. */
  private cellAnchor(): CellAddress | undefined {
    const first = this.selection.ranges[0];
    if (!first || this.selection.isRowSelection) return undefined;
    // Columns have no corner of their own, so the first cell of the first chosen column serves.
    return this.selection.isColumnSelection ? [first[0], 0] : first;
  }

  private selects(what: "Row" | "Column" | "Cell") {
    return this.grid.selectable === "All" || this.grid.selectable === what;
  }

  /**
   * Translates the pointer's linear index into the real one; -1 stands for a position without a
   * real row.
   */
  private realRow({ rowIndex }: MouseState): number {
    return this.grid.getLinearRow(rowIndex)?.realIndex ?? -1;
  }
}

/**
 * Pressing these leaves the selection as it is, because clearing it on the press would lose what a
 * following click toggles or extends.
 */
const HANDLED_BY_CLICKS: ReadonlySet<string> = new Set([
  "RowHeaderDragHandler",
  "RowHeaderCheckbox",
  "ColumnHeader",
  "ColumnDescription",
  "AllCheckbox",
  "RowHeader",
  "AppendRow",
]);

/**
 * Shift and command held together count as neither, so such a click acts like a plain one.
 */
const isShift = ({ shiftKey, metaKey }: Modifiers) => shiftKey && !metaKey;
const isCommand = ({ shiftKey, metaKey }: Modifiers) => metaKey && !shiftKey;
