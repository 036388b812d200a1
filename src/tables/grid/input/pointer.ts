/*
 * Turns pointer events, given as points from the grid's upper left corner, into selections, drags,
 * fills, resizes and callbacks to the grid's owner. Nearly every handler starts with `resolve`,
 * which finds what lies below the point and stores it in the shared `GridCore`, where painting and
 * the other handlers read it. A gesture runs from `press` through `move` to `release`, and the
 * browser's click follows. Flags set early in that chain decide what its later steps may still do,
 * so the calls have to arrive in this order.
 */
import { reachedRow } from "../engine/linearRows.ts";
import { treeIndent } from "../engine/paintBody.ts";
import { APPEND_COLUMN_WIDTH, COLUMN_HEADER_HEIGHT } from "../engine/sizes.ts";
import type {
  Box,
  CellAddress,
  CellPointer,
  CellPointerHandling,
  DragKind,
  HitRegion,
  HitRegionKind,
  IndexRange,
  MouseState,
} from "../engine/types.ts";
import { type GridCore, IDLE_MOUSE } from "./core.ts";
import { NO_DRAG, rowDropTargetAt } from "./drag.ts";
import { BEHIND_COLUMNS, EMPTY_REGION, findHitRegion } from "./hitRegions.ts";
import { GridSelection, type Modifiers } from "./selection.ts";
import { AutoScroller } from "./viewport.ts";

type Point = { x: number; y: number };

/** A press: its place from the grid's upper left corner, with the keys that are held. */
export interface GridPress extends Point, Modifiers {
  /**
   * Place in the browser window, by which the context menu is opened; finding cells goes by `x`
   * and `y`.
   */
  clientX: number;
  clientY: number;
  /** Whether it is the second press of a double click, which does nothing by itself. */
  isRepeated: boolean;
}

interface PointerOutside {
  scrollBy(x: number, y: number): void;
  paint(): void;
  setCursor(cursor: string): void;
  startEditing(): void;
  /** Saves what is being written. */
  endEditing(): void;
}

/** The new draft row takes the place of the line that was pressed. */
const APPEND_PRESS_GUARD_MS = 600;

/** What presses, moves and clicks mean. */
export class GridPointer {
  /**
   * What the latest `resolve` has found, with its box. It changes with each call, so a handler has
   * to resolve its own point before reading it.
   */
  private region: HitRegion = EMPTY_REGION;
  /**
   * What `onRegionHover` was last told, kept apart from `region` so that it is called on a change
   * and not on each move.
   */
  private reportedRegion: HitRegion = EMPTY_REGION;
  /**
   * The last point seen, used to look again when the content moves below a pointer that rests.
   */
  private at: Point = { x: 0, y: 0 };
  /**
   * The browser sends a click after the release even when the gesture was a drag, a resize or a
   * freeze. `release` sets this to drop that click, and the next press clears it in case none
   * came.
   */
  private swallowsClick = false;
  private isPressed = false;
  private isResizePressed = false;
  /**
   * The selection as it was when the fill handle was pressed; `fill` extends it at the release.
   */
  private fillSource: GridSelection | null = null;
  /**
   * The active cell before the press could move it. `clickCell` uses it to tell a first click,
   * which chooses the cell, from a click on a cell that was active already.
   */
  private activeAtPress: CellAddress | null = null;
  /** Whether the last press has changed or opened what lay under it: a double click means nothing more there. */
  private hasActed = false;
  /**
   * Name of the place that was pressed; a click that ends at another place is ignored.
   */
  private pressedAt = "";
  /** Whether the row itself is pressed, not where the active cell has grown over others. */
  private isPressedInRow = false;
  /**
   * Band on the screen, and the time until which presses in it count as presses on the draft row.
   */
  private appendGuard: { until: number; top: number; bottom: number } | null = null;
  private readonly scroller: AutoScroller;
  private readonly grid: GridCore;
  private readonly outside: PointerOutside;

  constructor(grid: GridCore, outside: PointerOutside) {
    this.grid = grid;
    this.outside = outside;
    this.scroller = new AutoScroller(
      () => grid.coordInstance,
      (x, y) => {
        // After scrolling, other cells lie below the resting pointer. Repeating the move lets the
        // selection, fill or drag reach them.
        outside.scrollBy(x, y);
        this.move(this.at);
      },
    );
  }

  press(press: GridPress) {
    const { grid } = this;
    const { props, selecting, dragging, resizing, freezing } = grid;
    this.swallowsClick = false;
    this.isResizePressed = false;
    this.isPressed = true;
    props.onPressed?.(true);
    const mouse = this.resolve(press);
    this.pressedAt = placeNameOf(mouse);
    // `rowAt` goes by height alone, while the mouse state names the active cell wherever that has
    // grown over other rows. If the two differ, the press was on the grown part.
    this.isPressedInRow = this.rowAt(press.y) === mouse.rowIndex;

    // Exactly one kind of gesture starts here. The point has been resolved before `isFilling` is
    // set, as from then on points are moved to the nearest cell and the handle would no longer be
    // found in the same way.
    if (mouse.type === "FillHandler" && grid.isFillEnabled) {
      grid.isFilling = true;
      this.fillSource = grid.selection;
      this.outside.endEditing();
    } else if (props.isColumnResizable && mouse.type === "ColumnResizeHandler") {
      this.isResizePressed = true;
      dragging.setDragState(NO_DRAG);
      this.outside.endEditing();
      resizing.onColumnResizeStart(mouse);
    } else {
      this.outside.endEditing();
      dragging.onDragStart(mouse);
      freezing.onColumnFreezeStart(mouse);
      // Has to be read before `onSelectionStart`, which may make the pressed cell the active one.
      // Read afterwards, a first click would look like a click on a cell that was active already.
      this.activeAtPress = grid.activeCell;
      selecting.onSelectionStart(press, mouse);
    }
    this.outside.paint();
  }

  move(point: Point) {
    const { grid } = this;
    const { props, dragState } = grid;
    // Taken before `resolve` replaces the mouse state, to compare the two below.
    const before = grid.mouseState;
    const mouse = this.resolve(point);
    this.setCursor(mouse);

    if (grid.isFilling || grid.isSelecting) this.scroller.onAutoScroll(mouse);
    else if (dragState.isDragging) this.scroller.onAutoScroll(mouse, dragState.type);
    // A fill leaves the selection alone until the release; `fillSource` is what gets extended.
    if (!grid.isFilling) grid.selecting.onSelectionChange(mouse);
    // `false` marks a width that is still changing; `release` reports the last one with `true`.
    grid.resizing.onColumnResizeChange(mouse, (width, column) =>
      props.onColumnWidthChange?.(column, width, false),
    );
    if (!this.isResizing()) grid.dragging.onDragChange(mouse);
    grid.freezing.onColumnFreezeMove(mouse);

    // Hovering isn't reported while a button is held, so a drag across the grid doesn't set off
    // hover effects on its way.
    if (!this.isPressed && !isSameRegion(this.region, this.reportedRegion)) {
      this.reportedRegion = this.region;
      props.onRegionHover?.(this.region, this.addressOf(mouse));
    }
    // Moves within one place need no new picture unless a gesture is running or the cell's look
    // may depend on the exact point.
    const isElsewhere =
      before.type !== mouse.type ||
      before.rowIndex !== mouse.rowIndex ||
      before.columnIndex !== mouse.columnIndex;
    if (isElsewhere || grid.isInteracting || grid.hoverCellPosition) this.outside.paint();
  }

  /** `isCancelled`: the browser took the pointer away, to scroll for example. */
  release(point: Point, isCancelled = false) {
    const { grid } = this;
    const { props } = grid;
    // A release without a press, or a second one after a cancelled press, does nothing.
    if (!this.isPressed) return;
    this.isPressed = false;
    this.scroller.onAutoScrollStop();
    // Resolved while filling or selecting is still on, so a pointer outside the grid ends at the
    // nearest cell, as it did while moving.
    const mouse = this.resolve(point);
    // Read before `onDragEnd` finishes the drag.
    this.swallowsClick = grid.dragState.isDragging;

    if (grid.isFilling) {
      grid.isFilling = false;
      if (!isCancelled) this.fill(mouse);
      this.fillSource = null;
    }
    if (this.isResizing()) {
      grid.dragging.setDragState(NO_DRAG);
      // The width has to be read before `onColumnResizeEnd` below closes the resize.
      const { columnIndex, width } = grid.columnResizeState;
      if (columnIndex >= 0) props.onColumnWidthChange?.(columnIndex, width, true);
      this.swallowsClick = true;
    } else {
      // Kept for `drop`, which treats columns and rows differently. A cancelled drag gets no
      // callback, so it ends without moving anything.
      const { type } = grid.dragState;
      grid.dragging.onDragEnd(
        mouse,
        isCancelled ? undefined : (ranges, dropIndex) => this.drop(type, ranges, dropIndex, mouse),
      );
    }
    grid.freezing.onColumnFreezeEnd((count) => {
      // in a narrow window fewer are frozen than was chosen: a press alone leaves it at that
      const isMoved = count !== grid.coordInstance.freezeColumnCount;
      if (!isCancelled && isMoved) props.onFreezeCountChange?.(count);
      grid.mouseState = IDLE_MOUSE;
      this.swallowsClick = true;
    });
    grid.resizing.onColumnResizeEnd();
    grid.selecting.onSelectionEnd();
    this.isResizePressed = false;
    props.onPressed?.(false);
    this.outside.paint();
  }

  /** Looks anew at what lies below the pointer, as the grid has scrolled. */
  stay() {
    // `IDLE_MOUSE` is compared by identity and means that the pointer is outside the grid; there
    // `at` is out of date.
    if (!this.isPressed && this.grid.mouseState !== IDLE_MOUSE) this.resolve(this.at);
  }

  leave() {
    // A drag may go beyond the edge and come back, so while pressed the state stays until the
    // release.
    if (this.isPressed) return;
    this.grid.mouseState = IDLE_MOUSE;
    this.grid.hoverCellPosition = null;
    this.grid.resizing.setHoveredColumnResizeIndex(-1);
    this.region = EMPTY_REGION;
    if (this.reportedRegion !== EMPTY_REGION) this.grid.props.onRegionHover?.(null, [-1, -1]);
    this.reportedRegion = EMPTY_REGION;
    this.outside.paint();
  }

  click(press: GridPress) {
    if (this.swallowsClick) {
      this.swallowsClick = false;
      return;
    }
    const { grid } = this;
    const { props } = grid;
    const mouse = this.resolve(press);
    // The browser calls it a click, too, when a drag ends elsewhere.
    if (placeNameOf(mouse) !== this.pressedAt) return;
    // Runs ahead of the check for a repeated click, so the selection hears of both clicks of a
    // double click.
    grid.selecting.onSelectionClick(press, mouse);
    const cell = this.addressOf(mouse);
    const [column, row] = cell;
    const linear = grid.getLinearRow(mouse.rowIndex);
    // Takes the place's names off the region, leaving x, y, width and height for callbacks that
    // open something beside it.
    const { type: _, rowIndex: _row, columnIndex: _column, ...box } = this.region;
    // Returns before `hasActed` is cleared. On a checkbox the first click changes the value and
    // sets it, the second stops here, and `doubleClick` still sees it and doesn't open the editor.
    if (press.isRepeated && !SWITCHES.has(mouse.type)) return;
    this.hasActed = false;

    switch (mouse.type) {
      case "AppendRow":
        this.appendRow(mouse.rowIndex);
        break;
      case "AppendColumn":
        props.onColumnAppend?.(box);
        break;
      case "RowHeaderExpandHandler":
        props.onRowExpand?.(row);
        break;
      case "RowTreeExpandHandler":
        props.onTreeToggle?.(row);
        break;
      case "RowTreeAddSubRecord":
        props.onInsertSubRecord?.(row);
        break;
      case "CommentCount":
        props.onCommentCountClick?.(row);
        break;
      case "ColumnHeaderMenu":
        props.onHeaderMenuClick?.(column, this.headerBox(column));
        break;
      case "ColumnStatistic":
        props.onColumnStatisticClick?.(column, box);
        break;
      case "GroupStatistic":
        if (linear?.kind === "Group") props.onColumnStatisticClick?.(column, box, linear.id);
        break;
      case "RowGroupControl":
        if (linear?.kind === "Group") props.onGroupToggle?.(linear.id);
        break;
      case "Cell":
      case "ActiveCell":
        this.clickCell(cell);
        break;
    }
    this.outside.paint();
  }

  doubleClick(point: Point) {
    const { grid } = this;
    const { props, selection } = grid;
    const mouse = this.resolve(point);
    const [column, row] = this.addressOf(mouse);
    // For chosen cells this is the corner where the selection began, as column and row. For chosen
    // columns it is a span from first to last, so both numbers equal `column` only when that one
    // column makes up the span.
    const first = selection.ranges[0];
    if (!first) return;
    if (mouse.type === "Cell" || mouse.type === "ActiveCell") {
      const isChosen = first[0] === column && first[1] === row && selection.isCellSelection;
      if (isChosen && !this.hasActed) this.outside.startEditing();
    } else if (mouse.type === "ColumnHeader" && selection.isColumnSelection)
      if (first[0] === column && first[1] === column)
        props.onHeaderCellDoubleClick?.(column, this.headerBox(column));
  }

  contextMenu(press: GridPress) {
    const { grid } = this;
    const { props } = grid;
    const at = { x: press.clientX, y: press.clientY };
    const mouse = this.resolve(press);
    const linear = grid.getLinearRow(mouse.rowIndex);
    // What is being written is saved before a menu opens that may act on the same cells.
    this.outside.endEditing();
    if (linear?.kind === "Group") props.onGroupHeaderMenu?.(at);
    else if (props.onGridContextMenu)
      grid.selecting.onSelectionContextMenu(mouse, (selection) => props.onGridContextMenu?.(selection, at));
  }

  /** The cell at a point; null beside the cells. */
  cellAt(point: Point): CellAddress | null {
    const mouse = this.resolve(point);
    return mouse.type === "Cell" || mouse.type === "ActiveCell" ? this.addressOf(mouse) : null;
  }

  /** Whether a press at this height belongs to the draft row. */
  isInsidePrefillingRow(y: number): boolean {
    const { appendGuard, grid } = this;
    // Within the guard's time the band decides by itself, even if the rows below it have already
    // changed.
    if (
      appendGuard &&
      performance.now() <= appendGuard.until &&
      y >= appendGuard.top &&
      y <= appendGuard.bottom
    )
      return true;
    const { coordInstance, scrollState, activeCell, props } = grid;
    // Without an active draft row, or at the height of the column header, no row has to be looked
    // up.
    if (!activeCell || !props.prefillingRowIndexes.has(activeCell[1]) || y <= coordInstance.rowInitSize)
      return false;
    const row = grid.getLinearRow(coordInstance.getRowStartIndex(scrollState.scrollTop + y));
    return row?.kind === "Row" && row.realIndex === activeCell[1];
  }

  private resolve(point: Point): MouseState {
    const { grid } = this;
    const { coordInstance, scrollState, props, height } = grid;
    const { x, y } = point;
    this.at = { x, y };
    // The strip between the scrolling part and the full height holds the statistics. It lies below
    // the rows but still counts as inside the grid.
    const isInSummary = y >= coordInstance.containerHeight && y <= height;
    // While cells are drawn over or filled, the point is moved to the nearest cell. Otherwise a
    // place outside keeps its own value, such as `-Infinity` above the grid.
    const { rowIndex, columnIndex } =
      grid.isFilling || grid.isSelecting
        ? this.nearestCell(point)
        : { rowIndex: y < 0 ? -Infinity : this.rowAt(y), columnIndex: this.columnAt(x) };
    // To the right, the column that adds columns still belongs to the grid, so its width is added
    // to the total.
    const isOutOfBounds =
      scrollState.scrollLeft + x > coordInstance.totalWidth + APPEND_COLUMN_WIDTH ||
      (scrollState.scrollTop + y > coordInstance.totalHeight && !isInSummary);
    const {
      type,
      x: _x,
      y: _y,
      width: _width,
      height: _height,
      ...rest
    } = (this.region = findHitRegion({
      ...props,
      selection: grid.selection,
      columnResizeState: grid.columnResizeState,
      columnFreezeState: grid.columnFreezeState,
      scrollState,
      activeCell: grid.activeCell,
      activeCellBound: grid.activeCellBound,
      isFilling: grid.isFilling,
      isFillEnabled: grid.isFillEnabled,
      coordInstance,
      height,
      getLinearRow: grid.getLinearRow,
      real2RowIndex: grid.real2RowIndex,
      x,
      y,
      rowIndex,
      columnIndex,
      isOutOfBounds,
    }));
    // What is left of the region carries its own row and column, which replace those found by
    // height. Over a grown active cell they name that cell. A drag that began in the cell's own
    // row leaves them out, so that it can reach the rows hidden below.
    const isDrawn = grid.isSelecting && this.isPressedInRow;
    const mouse: MouseState = { x, y, rowIndex, columnIndex, isOutOfBounds, type, ...(!isDrawn && rest) };
    grid.mouseState = mouse;
    // Needs the region set above, as the position is counted from the region's corner.
    grid.hoverCellPosition = this.hoverPositionInCell(mouse);
    return mouse;
  }

  private rowAt(y: number): number {
    const { coordInstance, scrollState } = this.grid;
    // The column header doesn't scroll, so it is told by the plain height before `scrollTop` is
    // added.
    if (y <= coordInstance.rowInitSize) return -1;
    return coordInstance.getRowStartIndex(scrollState.scrollTop + y);
  }

  /**
   * Gives `-Infinity` left of the grid, -1 over the row headers and `BEHIND_COLUMNS` past the last
   * column. Frozen columns don't scroll: with 214 px frozen and 200 scrolled, x = 100 stays 100 in
   * the content, while x = 300 becomes 500.
   */
  private columnAt(x: number): number {
    const { coordInstance, scrollState } = this.grid;
    const { freezeRegionWidth, columnInitSize, totalWidth, columnCount } = coordInstance;
    if (x < 0) return -Infinity;
    if (x <= columnInitSize) return -1;
    if (x > freezeRegionWidth && scrollState.scrollLeft + x > totalWidth) return BEHIND_COLUMNS;
    const contentX = x <= freezeRegionWidth ? x : scrollState.scrollLeft + x;
    return Math.min(coordInstance.getColumnStartIndex(contentX), columnCount - 1);
  }

  /** The cell that is nearest to the pointer: whoever draws over cells goes on doing so where it has left them. */
  private nearestCell({ x, y }: Point) {
    const { rowInitSize, columnInitSize, containerWidth, containerHeight, columnCount } =
      this.grid.coordInstance;
    // One pixel past the row headers, because `columnAt` still gives -1 on their very edge. With
    // headers of 64 px, x = -50 becomes 65. A negative result can then mean just the space behind
    // the columns, for which the last column is taken.
    const column = this.columnAt(Math.min(Math.max(x, columnInitSize + 1), containerWidth));
    return {
      rowIndex: this.rowAt(Math.min(Math.max(y, rowInitSize + 1), containerHeight)),
      columnIndex: column < 0 ? columnCount - 1 : column,
    };
  }

  /**
   * Turns a line on the screen, which may be a group header or an adding line, into a row of the
   * data; -1 where there is no line.
   */
  private addressOf({ columnIndex, rowIndex }: MouseState): CellAddress {
    return [columnIndex, this.grid.getLinearRow(rowIndex)?.realIndex ?? -1];
  }

  private headerBox(column: number): Box {
    const { coordInstance, scrollState } = this.grid;
    const x = coordInstance.getColumnRelativeOffset(column, scrollState.scrollLeft);
    return { x, y: 0, width: coordInstance.getColumnWidth(column), height: COLUMN_HEADER_HEIGHT };
  }

  /**
   * Either sign is enough: the flag covers a press on the handle before the core names a column.
   */
  private isResizing() {
    return this.isResizePressed || this.grid.columnResizeState.columnIndex >= 0;
  }

  // ---- Within a cell

  private cellUnder({ columnIndex, rowIndex, type }: MouseState) {
    const { grid } = this;
    const row = grid.getLinearRow(rowIndex);
    // Group headers, adding lines and signs beside the cells end here, so callers may rely on a
    // data row and a valid column.
    if (columnIndex < 0 || row?.kind !== "Row" || (type !== "Cell" && type !== "ActiveCell"))
      return undefined;
    const content = grid.props.getCellContent([columnIndex, row.realIndex]);
    const handling = grid.pointerHandling(content.type);
    return handling && { content, handling, row };
  }

  /**
   * Gives null for kinds of cell that don't care where the pointer is, which also spares `move` a
   * repaint for each pixel.
   */
  private hoverPositionInCell(mouse: MouseState): Point | null {
    const { props } = this.grid;
    const found = this.cellUnder(mouse);
    if (!found) return null;
    const { handling, row } = found;
    const isActive = mouse.type === "ActiveCell";
    if (
      !handling.onClick &&
      !handling.needsHoverPosition &&
      !(isActive && handling.needsHoverPositionWhenActive)
    )
      return null;
    // Records in a tree are set in from the left in the first column. Taking that off lets a cell
    // find its parts as if it weren't indented.
    const indent = mouse.columnIndex === 0 ? treeIndent(props.getRowTreeData?.(row.realIndex)) : 0;
    return { x: mouse.x - this.region.x - indent, y: mouse.y - this.region.y };
  }

  private pointerIn(mouse: MouseState, isActive: boolean): CellPointer | undefined {
    const { grid } = this;
    // Without a position the cell can't tell which of its parts was hit, so callers treat it as no
    // hit.
    if (!grid.hoverCellPosition) return undefined;
    return {
      width: grid.coordInstance.getColumnWidth(mouse.columnIndex),
      height: grid.coordInstance.getRowHeight(mouse.rowIndex),
      theme: grid.props.theme,
      isActive,
      activeCellBound: grid.activeCellBound,
      hoverCellPosition: grid.hoverCellPosition,
    };
  }

  private clickCell(cell: CellAddress) {
    const { grid } = this;
    const mouse = grid.mouseState;
    const found = this.cellUnder(mouse);
    if (!found) return;
    // The cell must have been active before the press and still be now. With [0, 0] active, a
    // first click on [1, 0] finds it inactive; the next click finds it active and may remove a
    // chip or open a link.
    const isActive = isSameCell(this.activeAtPress, grid.activeCell) && isSameCell(grid.activeCell, cell);
    const pointer = this.pointerIn(mouse, isActive);
    if (!found.handling.onClick || !pointer) return;
    // The cell calls back when the click has hit something that acts. `hasActed` is set in there,
    // so a click on an empty spot leaves the double click free to start editing.
    found.handling.onClick(found.content, pointer, (action) => {
      this.hasActed = true;
      if (action.type === "ToggleEditing") this.outside.startEditing();
      else if (action.type === "Preview") grid.props.onCellPreview?.(cell, action.data);
      else if (action.type === "Update") {
        // A cell without an editor isn't changed. The editor's `base` goes along with the new
        // value.
        const editor = grid.editorOf(cell);
        if (editor) grid.change(cell, action.data, editor.base);
      }
    });
  }

  private setCursor(mouse: MouseState) {
    const cursor = this.cursorInCell(mouse) ?? this.cursorForRegion(mouse);
    // With no answer from either, the cursor stays as it was.
    if (cursor) this.outside.setCursor(cursor);
  }

  private cursorInCell(mouse: MouseState): string | undefined {
    const found = this.grid.isInteracting ? undefined : this.cellUnder(mouse);
    if (!found) return undefined;
    const { handling, content } = found;
    const isActive = mouse.type === "ActiveCell";
    const pointer = this.pointerIn(mouse, isActive);
    const showsHand = handling.needsHover || (isActive && handling.needsHoverWhenActive);
    // Parts are told apart just for kinds that ask for the position in their present state; others
    // show the hand over the whole cell or not at all.
    const isOverPart = pointer && isAsked(handling, isActive) && handling.checkRegion;
    if (!isOverPart) return showsHand ? "pointer" : undefined;
    return handling.checkRegion!(content, pointer).type === "Blank" ? undefined : "pointer";
  }

  private cursorForRegion({ type }: MouseState): string | undefined {
    const { grid } = this;
    // Running gestures come first, so the cursor holds while the pointer crosses other signs.
    if (grid.columnFreezeState.isFreezing) return "grab";
    if (grid.dragState.isDragging) return "grabbing";
    const { selectable, draggable } = grid.props;
    switch (type) {
      case "AppendRow":
        return grid.activeCell ? undefined : "pointer";
      case "AllCheckbox":
      case "RowHeader":
      case "RowHeaderCheckbox":
        return selectable === "All" || selectable === "Row" ? "pointer" : "not-allowed";
      case "RowHeaderDragHandler":
        return draggable === "All" || draggable === "Row" ? "grabbing" : "not-allowed";
      case "ColumnFreezeHandler":
        return "grab";
      case "ColumnResizeHandler":
        return "col-resize";
      case "FillHandler":
        return "crosshair";
      default:
        return POINTED_AT.has(type) ? "pointer" : "default";
    }
  }

  // ---- Ends of gestures

  private appendRow(rowIndex: number) {
    const { grid } = this;
    const { coordInstance, scrollState } = grid;
    const row = grid.getLinearRow(rowIndex);
    if (row?.kind !== "Append") return;
    if (grid.activeCell) grid.clearSelection();
    // Measured before `onRowAppend`, whose handler may add a row and shift the lines. A line at
    // 400 px in the content, with 100 px scrolled and a height of 32, gives a band from 300 to
    // 332.
    const top = coordInstance.getRowOffset(rowIndex) - scrollState.scrollTop;
    this.appendGuard = {
      until: performance.now() + APPEND_PRESS_GUARD_MS,
      top,
      bottom: top + coordInstance.getRowHeight(rowIndex),
    };
    // A negative `realIndex` means there is no data row to name, so `rowIndex` is left out
    // altogether.
    grid.props.onRowAppend?.({
      ...(row.realIndex >= 0 && { rowIndex: row.realIndex }),
      groupPath: row.groupPath ?? null,
      ...(row.groupValues && { groupValues: row.groupValues }),
    });
  }

  private fill(mouse: MouseState) {
    const { grid } = this;
    if (!this.fillSource?.isCellSelection) return;
    const [start, end] = this.fillSource.serialize() as [CellAddress, CellAddress];
    // Turns a line without data, such as a header, into the data row that was reached, as seen
    // from where the source starts.
    const target = reachedRow(grid.getLinearRow(mouse.rowIndex), start[1]);
    // Ending within the source changes nothing: with rows 2 to 4 as source, a target of 3 stops
    // here.
    if (target === undefined || (target >= start[1] && target <= end[1])) return;
    grid.props.onFill?.([start, end], target);
    // Filling runs up or down, so the columns stay. From rows 2 to 4, a target of 6 selects 2 to 6
    // and a target of 0 selects 0 to 4.
    const corners: [CellAddress, CellAddress] =
      target > end[1] ? [start, [end[0], target]] : [[start[0], target], end];
    grid.setSelection(new GridSelection("Cells", corners));
  }

  private drop(kind: DragKind, ranges: readonly IndexRange[], dropIndex: number, mouse: MouseState) {
    const { grid } = this;
    const { props } = grid;
    // Used just to spread the ranges into single indexes, for columns as well as for rows.
    const indexes = new GridSelection("Rows", ranges).flatten();
    if (kind === "Columns") props.onColumnsDrop?.(indexes, dropIndex);
    else {
      const { targetIndex, mode } = rowDropTargetAt(grid, mouse);
      const under = grid.getLinearRow(targetIndex);
      props.onRowsDrop?.(
        indexes.flatMap((index) => grid.getLinearRow(index)?.realIndex ?? []),
        {
          index: this.realDropIndex(dropIndex),
          dropMode: mode,
          ...(under?.kind === "Row" && { targetRowIndex: under.realIndex }),
        },
      );
    }
    // The old selection names positions, which may hold other rows or columns after the move.
    grid.clearSelection();
    this.outside.setCursor("default");
  }

  /** The data row before which something is dropped; behind the last one of a group or of the table, one more. */
  private realDropIndex(dropIndex: number): number {
    const at = this.grid.getLinearRow(dropIndex);
    // An adding line has no row to drop before, so the line above it counts, plus one: behind data
    // row 2 that gives 3. With nothing above, -1 + 1 gives 0.
    if (at && at.kind !== "Append") return at.realIndex;
    return (this.grid.getLinearRow(dropIndex - 1)?.realIndex ?? -1) + 1;
  }
}

/** Signs in the grid that do something at a press. */
const POINTED_AT: ReadonlySet<HitRegionKind> = new Set<HitRegionKind>([
  "AppendColumn",
  "GroupStatistic",
  "ColumnStatistic",
  "ColumnHeaderMenu",
  "ColumnDescription",
  "RowGroupControl",
  "RowHeaderExpandHandler",
  "RowTreeExpandHandler",
  "RowTreeAddSubRecord",
  "CommentCount",
]);

/** Signs that each press turns over, however quickly it follows. */
const SWITCHES: ReadonlySet<HitRegionKind> = new Set<HitRegionKind>([
  "RowGroupControl",
  "RowTreeExpandHandler",
]);

/**
 * A kind can ask for the position at all times or just while its cell is active.
 */
function isAsked(handling: CellPointerHandling, isActive: boolean): boolean {
  return handling.needsHoverPosition === true || (isActive && handling.needsHoverPositionWhenActive === true);
}

/**
 * A press can itself make a cell active. Both states get the same name, or the first click on a
 * cell would seem to have ended elsewhere and be dropped.
 */
function placeNameOf({ type, rowIndex, columnIndex }: MouseState): string {
  return `${type === "ActiveCell" ? "Cell" : type} ${rowIndex} ${columnIndex}`;
}

/**
 * Two missing cells don't count as the same, so a click with nothing active isn't taken for one on
 * the active cell.
 */
function isSameCell(one: CellAddress | null, other: CellAddress | null): boolean {
  return one !== null && other !== null && one[0] === other[0] && one[1] === other[1];
}

/**
 * Compares by value, as looking up the same place twice may give two objects.
 */
function isSameRegion(one: HitRegion, other: HitRegion): boolean {
  return (
    one.type === other.type &&
    one.x === other.x &&
    one.y === other.y &&
    one.width === other.width &&
    one.height === other.height &&
    one.rowIndex === other.rowIndex &&
    one.columnIndex === other.columnIndex
  );
}
