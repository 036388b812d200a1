/*
 * Turns key presses into moves, selections and edits of the grid. Each press goes one of two ways,
 * depending on whether a cell is being edited, and that way answers whether the key was used. Used
 * keys are kept from the browser and from outer listeners, while the others go on as usual. Moves
 * compute a target cell first and then select and reveal it, and with Shift the target becomes the
 * far corner of the selection instead. Rows here are those of the records, not the lines on
 * screen.
 */
import type { CellAddress } from "../engine/types.ts";
import { isComposing } from "#src/ui/ime.ts";
import type { GridCore } from "./core.ts";
import type { CellEditing } from "./editing.ts";
import { GridSelection } from "./selection.ts";
import {
  type ArrowDirection,
  arrowDirectionOf,
  pageRowDelta,
  pageRowIndex,
  stepCellPosition,
} from "./steps.ts";

/** The keys of the grid, all of which arrive in its text area. */
export class GridKeyboard {
  private readonly grid: GridCore;
  private readonly editing: CellEditing;
  /** When a digit was typed last: two soon after each other are one rating. */
  private lastDigitAt = -Infinity;

  constructor(grid: GridCore, editing: CellEditing) {
    this.grid = grid;
    this.editing = editing;
  }

  press(event: KeyboardEvent) {
    // An input method takes Enter, Tab and Escape for itself.
    if (isComposing(event)) return;
    const isHandled = this.editing.session ? this.whileEditing(event) : this.inGrid(event);
    if (!isHandled) return;
    event.preventDefault();
    event.stopPropagation();
  }

  private whileEditing(event: KeyboardEvent): boolean {
    const { editing } = this;
    // The open editor may use the key itself, for instance an arrow, before the grid gives it a
    // meaning.
    if (editing.offerKey(event)) return true;
    const kind = editing.session?.editor;
    switch (event.key) {
      case "Escape":
        editing.finish("cancel");
        return true;
      case "Enter":
        // Left to the text area, which then breaks the line.
        if (event.shiftKey && kind?.kind === "text" && kind.isMultiline) return false;
        editing.finish("save");
        // Saving goes first, so the step leaves a finished cell. With Shift or the command key the
        // cell stays active, and so it does if the owner of the grid takes over below the last
        // row.
        if (!event.shiftKey && !isMod(event) && !this.writesBelow()) this.step("down");
        return true;
      case "Tab":
        editing.finish("save");
        // The answer is ignored: at the end of the table the key still counts as used, and the
        // focus stays in the grid.
        this.stepOverRows(event.shiftKey ? -1 : 1);
        return true;
      case "F2":
        return true;
      default:
        // What is taken back is the text, not the table's last change.
        if (isMod(event) && /^[zy]$/i.test(event.key)) event.stopPropagation();
        return false;
    }
  }

  private inGrid(event: KeyboardEvent): boolean {
    const { grid, editing } = this;
    const { coordInstance, activeCell, props } = grid;
    const direction = arrowDirectionOf(event);
    // Arrows are handled before the command keys because they take the command key as a longer
    // jump.
    if (direction && !event.altKey) {
      if (event.shiftKey) this.extend(direction, isMod(event));
      else this.step(direction, isMod(event));
      return true;
    }
    if (event.altKey) return false;
    if (isMod(event)) return this.withCommand(event);

    switch (event.key) {
      case "Tab":
        // Without an active cell the key is not used, so the focus can leave the grid.
        return activeCell !== null && this.stepOverRows(event.shiftKey ? -1 : 1);
      case "Enter":
      case "F2":
        if (!activeCell) return event.key === "Enter" && this.beginFirstRow();
        editing.open();
        return true;
      case "Escape":
        // With nothing to clear, Escape goes on to whatever surrounds the grid.
        if (!activeCell && grid.selection.isNoneSelection) return false;
        grid.clearSelection();
        return true;
      case "Backspace":
      case "Delete":
        // The key counts as used even if nothing is cleared.
        if (!grid.chosen().isNoneSelection && !grid.isAdrift) props.onClear?.(grid.chosen());
        return true;
      case "PageUp":
      case "PageDown":
        this.goOrExtend(event, ([column, row]) => [
          column,
          pageRowIndex({
            rowIndex: row,
            direction: event.key === "PageUp" ? "up" : "down",
            pureRowCount: coordInstance.pureRowCount,
            pageRowDelta: pageRowDelta(coordInstance),
          }),
        ]);
        return true;
      case "Home":
        this.goOrExtend(event, ([, row]) => [0, row]);
        return true;
      case "End":
        this.goOrExtend(event, ([, row]) => [coordInstance.columnCount - 1, row]);
        return true;
      case " ":
        // A blank alone never begins an edit.
        if (activeCell && !event.shiftKey && grid.editorOf(activeCell)?.kind === "boolean") editing.open();
        // Used even when no edit opens, which keeps the browser from scrolling or typing the
        // blank. With Shift it is left alone.
        return !event.shiftKey;
      case "ContextMenu":
        return this.openMenu();
      case "F10":
        return event.shiftKey && this.openMenu();
      default:
        return this.rate(event);
    }
  }

  private withCommand(event: KeyboardEvent): boolean {
    const { grid } = this;
    const { pureRowCount, columnCount } = grid.coordInstance;
    switch (event.key) {
      case "Home":
        this.goOrExtend(event, () => [0, 0]);
        return true;
      case "End":
        this.goOrExtend(event, () => [columnCount - 1, pureRowCount - 1]);
        return true;
      case "a":
      case "A":
        if (event.shiftKey || (grid.selectable !== "All" && grid.selectable !== "Row")) return false;
        // A table without rows still uses the key, so the browser does not mark the page's text
        // instead. For 20 rows the range is 0 to 19, both included.
        if (pureRowCount > 0) {
          grid.setActiveCell(null);
          grid.setSelection(new GridSelection("Rows", [[0, pureRowCount - 1]]));
        }
        return true;
      default:
        return false;
    }
  }

  /** Begins the first row, as without any rows there is no cell to go to. */
  private beginFirstRow(): boolean {
    const { grid } = this;
    // Returning false lets Enter go on as if the grid did not exist.
    if (!grid.offersFirstRow) return false;
    grid.props.onRowAppend?.({ groupPath: null });
    return true;
  }

  /**
   * Asks the owner only in the last row. False, also when no handler is given, means that the
   * caller steps down as usual.
   */
  private writesBelow(): boolean {
    const { activeCell, coordInstance, props } = this.grid;
    if (activeCell?.[1] !== coordInstance.pureRowCount - 1) return false;
    return props.onWriteBelow?.(activeCell[0]) ?? false;
  }

  private step(direction: ArrowDirection, isMod = false) {
    const { activeCell } = this.grid;
    this.goTo(activeCell ? this.cellBeside(activeCell, direction, isMod) : this.firstCell());
  }

  private extend(direction: ArrowDirection, isMod: boolean) {
    const { activeCell, isMultiSelectionEnable } = this.grid;
    // Without a cell to start from, or with only one cell allowed, Shift makes no difference to an
    // arrow.
    if (!activeCell || !isMultiSelectionEnable) this.step(direction, isMod);
    else this.extendTo(activeCell, (corner) => this.cellBeside(corner, direction, isMod));
  }

  private extendTo(activeCell: CellAddress, target: (corner: CellAddress) => CellAddress) {
    const { grid } = this;
    const { selection } = grid;
    // The first range is the fixed anchor and the second the corner that moves, so their order
    // says nothing about which is upper or left. A single active cell begins as both.
    const [anchor, corner] = selection.isCellSelection ? selection.ranges : [activeCell, activeCell];
    const next = target(corner!);
    grid.setSelection(new GridSelection("Cells", [anchor!, next]));
    // The moving corner is brought into sight, not the anchor.
    grid.revealCell(next);
  }

  /** Goes to a cell; with Shift, everything up to there is chosen. */
  private goOrExtend({ shiftKey }: KeyboardEvent, target: (from: CellAddress) => CellAddress) {
    const { activeCell, isMultiSelectionEnable, coordInstance } = this.grid;
    if (coordInstance.pureRowCount === 0) return;
    if (shiftKey && activeCell && isMultiSelectionEnable) this.extendTo(activeCell, target);
    else this.goTo(target(activeCell ?? this.firstCell()));
  }

  /** The cell beside this one. Rows of folded groups are passed over. */
  private cellBeside(from: CellAddress, direction: ArrowDirection, isMod: boolean): CellAddress {
    const { grid } = this;
    const { columnCount, pureRowCount } = grid.coordInstance;
    let [column, row] = from;
    // Goes on until it reaches a row that is shown. If rows 3 to 5 are folded away, down from 2
    // ends at 6.
    do {
      const next = stepCellPosition({
        direction,
        columnCount,
        pureRowCount,
        isMod,
        columnIndex: column,
        rowIndex: row,
      });
      // The position no longer changes at the edge of the table; without this the loop would not
      // end when the last rows are folded.
      if (next.columnIndex === column && next.rowIndex === row) break;
      [column, row] = [next.columnIndex, next.rowIndex];
      // A jump with the command key is taken once and not continued.
      if (isMod) break;
    } while (grid.real2RowIndex(row) === undefined);
    // If the way ended on a hidden row, the step is dropped and the old cell stays.
    return grid.real2RowIndex(row) === undefined ? from : [column, row];
  }

  /** Steps from row to row; false at the table's ends: there the focus goes on to the next control. */
  private stepOverRows(step: 1 | -1): boolean {
    const { grid } = this;
    if (!grid.activeCell) return false;
    const { columnCount } = grid.coordInstance;
    const [column, row] = grid.activeCell;
    const next = column + step;
    if (next >= 0 && next < columnCount) {
      this.goTo([next, row]);
      return true;
    }
    // With six columns, Tab in column 5 of row 2 goes to column 0 of row 3, and Shift+Tab leads
    // back. An unchanged row means that there is none further on.
    const [, nextRow] = this.cellBeside(grid.activeCell, step > 0 ? "down" : "up", false);
    if (nextRow === row) return false;
    this.goTo([step > 0 ? 0 : columnCount - 1, nextRow]);
    return true;
  }

  private goTo(cell: CellAddress) {
    const { pureRowCount, columnCount } = this.grid.coordInstance;
    // Keeps targets such as column -1 or the fallback cell 0, 0 from being selected in an empty
    // table.
    if (pureRowCount === 0 || columnCount === 0) return;
    this.grid.select(cell);
    this.grid.revealCell(cell);
  }

  /** The cell where the person was, or the first one in sight. */
  private firstCell(): CellAddress {
    const { coordInstance, scrollState, rows, leftAt } = this.grid;
    // The rows may have become fewer since then, so the remembered one is checked first.
    if (leftAt && leftAt[1] < coordInstance.pureRowCount) return leftAt;
    const { rowCount, rowInitSize } = coordInstance;
    // The header covers the top of the content, so the search begins one header's height further
    // down. Group headers and lines that add a row are passed over.
    for (
      let row = coordInstance.getRowStartIndex(scrollState.scrollTop + rowInitSize);
      row < rowCount;
      row++
    ) {
      const linear = rows.getLinearRow(row);
      if (linear?.kind === "Row") return [0, linear.realIndex];
    }
    return [0, 0];
  }

  private openMenu(): boolean {
    const { grid } = this;
    const { activeCell, coordInstance, scrollState, props } = grid;
    const chosen = grid.chosen();
    if (chosen.isNoneSelection) return false;
    // Without an active cell the menu opens at the first chosen row, or at the first cell for
    // other selections.
    const [column, realRow] = activeCell ?? (chosen.isRowSelection ? [0, chosen.ranges[0]![0]] : [0, 0]);
    const row = grid.real2RowIndex(realRow) ?? 0;
    const bottom = coordInstance.getRowOffset(row) + coordInstance.getRowHeight(row) - scrollState.scrollTop;
    const { left, top } = grid.place();
    // The menu opens at the cell's lower left corner, kept within the visible part: a cell
    // scrolled up to a bottom of 20 px under a 36 px header gives 36.
    props.onGridContextMenu?.(chosen, {
      x: left + Math.max(0, coordInstance.getColumnRelativeOffset(column, scrollState.scrollLeft)),
      y: top + Math.min(Math.max(bottom, coordInstance.rowInitSize), coordInstance.containerHeight),
    });
    return true;
  }

  private rate(event: KeyboardEvent): boolean {
    const { grid } = this;
    const { activeCell } = grid;
    if (!activeCell || grid.isAdrift || !/^\d$/.test(event.key)) return false;
    const editor = grid.editorOf(activeCell);
    if (editor?.kind !== "rating") return false;
    const now = event.timeStamp;
    // The time is read before it is overwritten on the next line; the other way round each digit
    // would seem to follow at once.
    const value = ratingAfterDigit(editor.value, Number(event.key), editor.max, now - this.lastDigitAt);
    this.lastDigitAt = now;
    grid.change(activeCell, value, editor.base);
    return true;
  }
}

const SAME_NUMBER_MS = 500;

/** The rating after a digit; null for none. The digit of the rating that is there takes it away. */
export function ratingAfterDigit(
  current: number,
  digit: number,
  max: number,
  msSinceLast: number,
): number | null {
  // With a maximum of 10, a 1 and then a 0 within 500 ms give 10. With a maximum of 5, 10 is too
  // large and the second digit counts alone.
  const both = current * 10 + digit;
  const candidate = current > 0 && msSinceLast <= SAME_NUMBER_MS && both <= max ? both : digit;
  // A 3 on a rating of 3 removes it, as does 0 on its own. A 9 with a maximum of 5 gives 5.
  return candidate === current || candidate === 0 ? null : Math.min(candidate, max);
}

/** Whether the key for commands is held: elsewhere than on a Mac the control key. */
export const isMod = ({ metaKey, ctrlKey }: Pick<KeyboardEvent, "metaKey" | "ctrlKey">) => metaKey || ctrlKey;
