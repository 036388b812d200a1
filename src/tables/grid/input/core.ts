import { createGeometry } from "../engine/geometry.ts";
import { buildLinearRows, type LinearRows } from "../engine/linearRows.ts";
import type {
  ActiveCellBound,
  CellAddress,
  CellEditor,
  CellPointerHandling,
  GridCell,
  GridGeometry,
  GridInputState,
  GridProps,
  MouseState,
  ScrollState,
} from "../engine/types.ts";
import { ColumnFreezeTracker, ColumnResizeTracker, NO_RESIZE } from "./columnHandles.ts";
import { DragTracker, NO_DRAG } from "./drag.ts";
import { GridSelection, NOTHING_SELECTED, SelectionTracker } from "./selection.ts";
import { scrollDeltaToReveal } from "./steps.ts";

export const IDLE_MOUSE: MouseState = {
  type: "Blank",
  rowIndex: -Infinity,
  columnIndex: -Infinity,
  x: 0,
  y: 0,
  isOutOfBounds: true,
};

/** How cells measure themselves and answer presses. */
interface CellKinds {
  pointerHandling(kind: GridCell["type"]): CellPointerHandling | undefined;
  /** How large the active cell grows to show its content. */
  measure(
    cell: GridCell,
    room: { width: number; height: number },
  ): { width: number; height: number; totalHeight: number };
}

interface GridOutside {
  kinds: CellKinds;
  /** Asks for the grid to be painted with the next frame. */
  paint(): void;
  /** Where the grid stands in the window. */
  place(): { left: number; top: number };
  scrollTo(place: { scrollLeft?: number; scrollTop?: number }): void;
  /** Called when the person has gone to another cell. */
  onActiveCellChanged(): void;
  onSelected(): void;
}

/** What the grid shows and what the person is doing with it: pointer, keys, editors and painting share it. */
export class GridCore implements GridInputState {
  props: GridProps;
  width = 0;
  /** The height of the grid with the summary below the rows. */
  height = 0;
  rows!: LinearRows;
  coordInstance!: GridGeometry;

  scrollState: ScrollState = { scrollLeft: 0, scrollTop: 0, isScrolling: false };
  mouseState = IDLE_MOUSE;
  hoverCellPosition: { x: number; y: number } | null = null;
  activeCell: CellAddress | null = null;
  activeCellBound: ActiveCellBound | null = null;
  isEditing = false;
  isFilling = false;

  readonly selecting = new SelectionTracker(this);
  readonly dragging = new DragTracker(this);
  readonly resizing = new ColumnResizeTracker(this);
  readonly freezing = new ColumnFreezeTracker(this);

  private readonly outside: GridOutside;
  /** Rows move while others work; what the person has chosen are records. */
  private activeRecord: string | undefined;
  /** The record of the active cell is out of sight, and another one stands in its row: no word is meant for that. */
  private missing: ReturnType<typeof setTimeout> | undefined;
  /** The cell where the keyboard was when its record went: arrows go on from there. */
  leftAt: CellAddress | null = null;
  private selectedRecords: readonly (string | undefined)[] | null = null;
  /** More than are followed one by one: "all" are also those that come. */
  private isAllChosen = false;
  /**
   * How many rows there were when cells were chosen: what is chosen by places alone ends when others move into these.
   */
  private chosenAmong = 0;
  /** The records in both corners of the chosen cells. */
  private cornerRecords: readonly (string | undefined)[] | null = null;

  constructor(props: GridProps, outside: GridOutside) {
    this.props = props;
    this.outside = outside;
    this.layOut();
  }

  get selection(): GridSelection {
    return this.selecting.selection;
  }
  get isSelecting() {
    return this.selecting.isSelecting;
  }
  get dragState() {
    return this.dragging.dragState;
  }
  get columnResizeState() {
    return this.resizing.columnResizeState;
  }
  get hoveredColumnResizeIndex() {
    return this.resizing.hoveredColumnResizeIndex;
  }
  get columnFreezeState() {
    return this.freezing.columnFreezeState;
  }
  get isInteracting() {
    return (
      this.isFilling ||
      this.dragState.isDragging ||
      this.columnResizeState.columnIndex >= 0 ||
      this.columnFreezeState.isFreezing
    );
  }
  /** Whether there are no rows, and this person may add some. */
  get offersFirstRow() {
    return this.rows.pureRowCount === 0 && this.getLinearRow(0)?.kind === "Append";
  }
  get isFillEnabled() {
    return this.props.onFill !== undefined;
  }
  get selectable() {
    return this.props.selectable;
  }
  get getRowTreeData() {
    return this.props.getRowTreeData;
  }
  get draggable() {
    return this.props.draggable;
  }
  get isMultiSelectionEnable() {
    return this.props.isMultiSelectionEnable;
  }

  getLinearRow = (index: number) => this.rows.getLinearRow(index);
  real2RowIndex = (realIndex: number) => this.rows.real2RowIndex(realIndex);

  set(props: GridProps) {
    const { columns } = this.props;
    this.props = props;
    this.layOut();
    this.followColumns(columns);
    this.followRecords();
    this.measureActiveCell();
  }

  resize(width: number, height: number) {
    this.width = width;
    this.height = height;
    this.layOut();
  }

  private layOut() {
    const { props, width, height } = this;
    const points = props.groupPoints ?? [{ type: "Row" as const, count: props.rows.count }];
    this.rows = buildLinearRows(points, props.isRowAppendEnable);
    this.coordInstance = createGeometry({
      rows: this.rows,
      columns: props.columns,
      rowHeight: props.rowHeight,
      freezeColumnCount: props.freezeColumnCount,
      width,
      height,
      hasSummary: props.columnStatistics !== null,
    });
  }

  setActiveCell(cell: CellAddress | null) {
    const isSame = cell?.[0] === this.activeCell?.[0] && cell?.[1] === this.activeCell?.[1];
    if (isSame && !this.isAdrift) return;
    this.endMissing();
    this.leftAt = null;
    this.activeCell = cell;
    this.activeRecord = cell ? this.props.rows.idAt(cell[1]) : undefined;
    this.measureActiveCell();
    this.props.onActiveCellChanged?.(cell);
    this.outside.onActiveCellChanged();
    this.outside.paint();
  }

  get isAdrift() {
    return this.missing !== undefined;
  }

  endMissing() {
    clearTimeout(this.missing);
    this.missing = undefined;
  }

  setSelection(selection: GridSelection) {
    this.selecting.setSelection(selection);
  }

  /** Selects a cell alone, as if it had been pressed. */
  select(cell: CellAddress) {
    this.setActiveCell(cell);
    this.setSelection(new GridSelection("Cells", [cell, cell]));
  }

  clearSelection() {
    this.setActiveCell(null);
    this.setSelection(NOTHING_SELECTED);
  }

  onSelectionChanged(selection: GridSelection) {
    this.rememberRecords();
    this.measureActiveCell();
    this.props.onSelectionChanged?.(selection);
    this.outside.onSelected();
    this.outside.paint();
  }

  /** What keys and menus act on: the selection, else the active cell. */
  chosen(): GridSelection {
    if (!this.selection.isNoneSelection || !this.activeCell) return this.selection;
    return new GridSelection("Cells", [this.activeCell, this.activeCell]);
  }

  editorOf(cell: CellAddress): CellEditor | null {
    const content = this.props.getCellContent(cell);
    if (content.readonly || content.locked || this.props.columns[cell[0]]?.readonly) return null;
    return this.props.getCellEditor ? this.props.getCellEditor(cell) : plainEditor(content);
  }

  pointerHandling(kind: GridCell["type"]) {
    return this.outside.kinds.pointerHandling(kind);
  }

  place() {
    return this.outside.place();
  }

  change(cell: CellAddress, value: unknown, base: unknown) {
    this.props.onCellDataChange?.(cell, value, base);
    this.measureActiveCell();
    this.outside.paint();
  }

  measureActiveCell() {
    const cell = this.activeCell;
    const row = cell ? this.real2RowIndex(cell[1]) : undefined;
    if (!cell || row === undefined || cell[0] >= this.props.columns.length) {
      this.activeCellBound = null;
      return;
    }
    const room = {
      width: this.coordInstance.getColumnWidth(cell[0]),
      height: this.coordInstance.getRowHeight(row),
    };
    const { selection } = this;
    // it would hide others that are chosen, too
    const mayGrow = selection.isNoneSelection || selection.equals([cell, cell]);
    const size = mayGrow
      ? this.outside.kinds.measure(this.props.getCellContent(cell), room)
      : { ...room, totalHeight: room.height };
    const isSameCell =
      this.activeCellBound?.columnIndex === cell[0] && this.activeCellBound.rowIndex === cell[1];
    const scrollTop = isSameCell ? this.activeCellBound!.scrollTop : 0;
    this.activeCellBound = {
      columnIndex: cell[0],
      rowIndex: cell[1],
      ...size,
      scrollTop: Math.min(scrollTop, Math.max(0, size.totalHeight - size.height)),
      scrollEnable: size.totalHeight > size.height,
    };
  }

  /** Brings a cell into sight, and scrolls as little as it takes. */
  revealCell([columnIndex, realRow]: CellAddress) {
    const row = this.real2RowIndex(realRow);
    if (row === undefined) return;
    const { coordInstance, scrollState } = this;
    const place = scrollDeltaToReveal({
      ...coordInstance,
      ...scrollState,
      columnIndex,
      columnOffset: coordInstance.getColumnOffset(columnIndex),
      columnWidth: coordInstance.getColumnWidth(columnIndex),
      rowOffset: coordInstance.getRowOffset(row),
      rowHeight: coordInstance.getRowHeight(row),
    });
    if (Object.keys(place).length > 0) this.outside.scrollTo(place);
  }

  /** What the person is about to write or to empty stays meant for the same field. */
  private followColumns(before: GridProps["columns"]) {
    const { columns } = this.props;
    const placeOf = (column: number) => columns.findIndex(({ id }) => id === before[column]?.id);
    if (columns === before || before.every((_, column) => placeOf(column) === column)) return;
    const { selection, activeCell, dragState, columnResizeState } = this;
    const placesOf = (chosen: GridSelection): GridSelection => {
      const [first, ...others] = chosen.flatten().flatMap((column): [number, number][] => {
        const now = placeOf(column);
        return now < 0 ? [] : [[now, now]];
      });
      const found = first ? new GridSelection("Columns", [first]) : NOTHING_SELECTED;
      return others.reduce((all, place) => all.expand(place), found);
    };
    if (dragState.type === "Columns") {
      const { ranges } = placesOf(new GridSelection("Columns", dragState.ranges));
      this.dragging.setDragState(ranges.length > 0 ? { ...dragState, ranges } : NO_DRAG);
    }
    if (columnResizeState.columnIndex >= 0) {
      const columnIndex = placeOf(columnResizeState.columnIndex);
      this.resizing.setColumnResizeState(columnIndex < 0 ? NO_RESIZE : { ...columnResizeState, columnIndex });
    }
    if (selection.isColumnSelection) this.setSelection(placesOf(selection));
    else if (selection.isCellSelection) {
      const corners = selection.ranges.map(([column, row]): [number, number] => [placeOf(column), row]);
      this.setSelection(
        corners.every(([column]) => column >= 0) ? selection.setRanges(corners) : NOTHING_SELECTED,
      );
    }
    if (!activeCell) return;
    const column = placeOf(activeCell[0]);
    if (column < 0) return this.setActiveCell(null);
    // without an end to what is being written there
    this.activeCell = [column, activeCell[1]];
    this.props.onActiveCellChanged?.(this.activeCell);
  }

  private followRecords() {
    const { rows, columns } = this.props;
    if (this.activeCell) {
      const [column, row] = this.activeCell;
      const found = this.activeRecord === undefined ? row : rows.indexOf(this.activeRecord);
      const now = found ?? row;
      this.activeRecord ??= rows.idAt(row);
      if (found !== undefined) this.endMissing();
      else this.miss(rows.idAt(row));
      if (now >= this.coordInstance.pureRowCount || column >= columns.length) this.clearSelection();
      else if (now !== row) {
        this.activeCell = [column, now];
        this.props.onActiveCellChanged?.(this.activeCell);
      }
    }
    this.followSelectedCells();
    this.followSelectedRows();
  }

  /**
   * Notes that the active record is missing. Its page may only be on its way; else others have taken it out of the
   * view.
   */
  private miss(other: string | undefined) {
    if (other === undefined) return;
    if (this.props.hasRemoved?.(this.activeRecord!)) this.activeRecord = other;
    else
      this.missing ??= setTimeout(() => {
        const { activeCell } = this;
        this.clearSelection();
        this.leftAt = activeCell;
      }, MISSED_MS);
  }

  private rememberRecords() {
    const { selection } = this;
    const [first, last] = [selection.ranges[0], selection.ranges.at(-1)];
    const isFew = first && last && last[1] - first[0] < MOST_FOLLOWED_ROWS;
    this.selectedRecords =
      selection.isRowSelection && isFew ? selection.flatten().map((row) => this.props.rows.idAt(row)) : null;
    const { pureRowCount } = this.coordInstance;
    this.chosenAmong = pureRowCount;
    this.isAllChosen = !isFew && selection.isRowSelection && selection.equals([[0, pureRowCount - 1]]);
    this.cornerRecords = selection.isCellSelection
      ? selection.ranges.map(([, row]) => this.props.rows.idAt(row))
      : null;
  }

  private followSelectedCells() {
    const { selection, activeCell } = this;
    const { rows } = this.props;
    if (!selection.isCellSelection || this.isAdrift) return;
    // pages that nobody looks at aren't here
    const records = selection.ranges.map(([, row], at) => this.cornerRecords?.[at] ?? rows.idAt(row));
    this.cornerRecords = records;
    const corners = selection.ranges.map(([column, row], at): CellAddress => {
      const now = records[at] === undefined ? row : rows.indexOf(records[at]);
      const isUnread = row < rows.count && rows.idAt(row) === undefined;
      return [column, now ?? (isUnread ? row : -1)];
    });
    if (selection.equals(corners)) return;
    const heightOf = ([one, other]: readonly CellAddress[]) => other![1] - one![1];
    // others have put rows in between, or taken some away: nobody has chosen those that are there now
    const isWhole = corners.every(([, row]) => row >= 0) && heightOf(corners) === heightOf(selection.ranges);
    if (isWhole) this.setSelection(selection.setRanges(corners));
    else this.setSelection(activeCell ? selection.setRanges([activeCell, activeCell]) : NOTHING_SELECTED);
  }

  private followSelectedRows() {
    const records = this.selectedRecords;
    const { pureRowCount } = this.coordInstance;
    if (this.isAllChosen && !this.selection.equals([[0, pureRowCount - 1]]))
      this.setSelection(
        pureRowCount > 0 ? new GridSelection("Rows", [[0, pureRowCount - 1]]) : NOTHING_SELECTED,
      );
    if (!this.selection.isRowSelection) return;
    if (!records && !this.isAllChosen && this.chosenAmong !== pureRowCount)
      this.setSelection(NOTHING_SELECTED);
    if (!records) return;
    const { rows } = this.props;
    const places = this.selection.flatten();
    const hasMoved = records.some((id, index) => {
      const now = rows.idAt(places[index]!);
      // behind the last row there is nothing on its way
      return id !== undefined && now !== id && (now !== undefined || places[index]! >= rows.count);
    });
    if (!hasMoved) return;
    const found = records.flatMap((id) => (id === undefined ? [] : (rows.indexOf(id) ?? [])));
    const next = found.reduce(
      (selection, row) =>
        selection.isNoneSelection ? new GridSelection("Rows", [[row, row]]) : selection.expand([row, row]),
      NOTHING_SELECTED,
    );
    this.setSelection(next);
  }
}

const MISSED_MS = 1_000;
/** More are chosen by their places: "all", for example. Of fewer than all the host holds the rows. */
export const MOST_FOLLOWED_ROWS = 2_000;

/** The editor of a cell in grids whose host says nothing of that. */
function plainEditor(cell: GridCell): CellEditor | null {
  switch (cell.type) {
    case "Text":
      return { kind: "text", text: cell.data, base: cell.data, isMultiline: cell.isWrap === true };
    case "Number":
      return {
        kind: "text",
        text: cell.data === null ? "" : String(cell.data),
        base: cell.data,
        align: "right",
      };
    case "Boolean":
      return typeof cell.data === "boolean" ? { kind: "boolean", value: cell.data, base: cell.data } : null;
    case "Rating":
      return { kind: "rating", value: cell.data, max: cell.max, base: cell.data };
    case "Select": {
      const value = cell.data.map((choice) => (typeof choice === "string" ? choice : choice.id));
      const choices = Object.values(cell.choiceMap ?? {}).map(({ id, name, backgroundColor }) => ({
        value: id,
        label: name,
        ...(backgroundColor && { color: backgroundColor }),
      }));
      return { kind: "select", value, choices, isMultiple: cell.isMultiple === true, base: cell.data };
    }
    default:
      return null;
  }
}
