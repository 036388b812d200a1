/*
 * Lets somebody write in a table on the canvas. Presses set two corners, `written` and `end`, from
 * which each drawing derives the chosen range and whether a single cell opens or several are
 * marked. Edits of structure and style go through `change`, which runs a function on the table as
 * the store has it by then; the words of the open cell go through `save`. The layout effect first
 * claims the cell as `editingCellId` in the store, and the cell's editor is drawn once that id
 * matches. Sizes being dragged stay in `draft` until the gesture ends.
 */
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { useTranslation } from "react-i18next";
import { SLIDE_LIMITS } from "#protocol/api/slide.ts";
import type { SlideCellStyle, SlideTableCell, SlideTableElement } from "#protocol/slides/model.ts";
import { readCellStyle } from "#protocol/slides/tables.ts";
import { writeTsv } from "#src/services/pastedRows.ts";
import { toast } from "#src/ui/toast.tsx";
import { canvasToolsOf, mayWrite } from "../../canvas/canvasTools.ts";
import { useDeck, useSlideEditorStore } from "../../store/deckScope.tsx";
import { editInStep } from "../../store/editInStep.ts";
import { isMadeHere } from "../../store/elements.ts";
import { pastedTable } from "../../text/pastedHtml.ts";
import { useSavedWords } from "../../text/useSavedWords.ts";
import { ElementToolbar } from "../elementToolbar.tsx";
import { CellEditor } from "./cellEditor.tsx";
import { type CellPosition, cellAt, findNextTableCell, htmlOfCells, isOpenCell } from "./cells.ts";
import {
  cellsIn,
  changeCells,
  insertRow,
  isWithin,
  originOf,
  pasteCells,
  rangeBetween,
  type TableChange,
  type TableEdit,
  writtenCell,
} from "./structure.ts";
import { lastPressedCell } from "./lastPress.ts";
import { TableGrid } from "./tableGrid.tsx";
import { TableLines } from "./tableLines.tsx";
import { CellStyleTools, TableTools } from "./tableTools.tsx";

export interface TableEditorProps {
  element: SlideTableElement;
}

/**
 * A table in which somebody writes: in one cell, with more of them chosen by dragging or Shift. Others may write in other
 * cells meanwhile.
 */
export function TableEditor({ element }: TableEditorProps) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  const holder = useRef<HTMLDivElement>(null);
  const [written, setWritten] = useState(() => lastPressedCell(element.id));
  const [end, setEnd] = useState(written);
  // Sizes in the middle of a gesture, otherwise undefined. They are laid over the element for
  // drawing and hold back `useGrowing`.
  const [draft, setDraft] = useState<TableChange>();
  const { data } = element;
  // others may have taken rows away
  const active = originOf(data, ...within(data, written)) ?? [0, 0];
  const range = rangeBetween(data, active, within(data, end));
  // Counts only cells that are drawn, so a range over one merged cell still counts as one and can
  // be written in.
  const isSeveral = cellsIn(range).filter(([row, column]) => isOpenCell(data[row]?.[column])).length > 1;
  const cell = data[active[0]]?.[active[1]];
  const cellId = cell?.id;
  const openId = useSlideEditorStore((state) => state.editingCellId);
  const canvas = canvasToolsOf(deck);
  const saveWords = useSavedWords(element);
  // Claims the cell before the browser paints. With several cells chosen, or where `mayWrite`
  // refuses, nothing is claimed and the holder takes the focus instead, so that keys reach
  // `pressKey`. Because `written` is among the dependencies, pressing the same cell again tries to
  // claim it anew.
  useLayoutEffect(() => {
    const isFree = !isSeveral && cellId !== undefined && mayWrite(canvas, element.id, cellId);
    deck.store.getState().setEditingCell(isFree ? cellId : null);
    if (!isFree) holder.current!.focus({ preventScroll: true });
    // `written` is a new place at each press
  }, [deck, canvas, element.id, cellId, isSeveral, written]);

  // Sets both corners at once, which shrinks the range to this cell.
  const goTo = (place: CellPosition) => {
    setWritten(place);
    setEnd(place);
  };
  /**
   * Changes the table as it is by then: what was just written is in it, also by others. False where it can't be done.
   */
  const change = (make: TableEdit): boolean => {
    // Set within the callback and returned after it, so the answer relies on `editInStep` running
    // the callback at once.
    let isDone = false;
    editInStep(deck, ({ currentPage, updateElement }) => {
      // Looked up by id at the time of the edit. A table that is gone is left alone without a
      // message; one for which `make` gives nothing brings up the message about the limit.
      const table = currentPage()?.elements.find(({ id }) => id === element.id);
      const changes = table?.type === "table" ? make(table) : undefined;
      isDone = changes !== undefined;
      if (changes) updateElement(element.id, changes);
      else if (table)
        toast.info(
          t("table.full", "表格最多可包含 {{count}} 个单元格", { count: SLIDE_LIMITS.cellsOfTable }),
        );
    });
    return isDone;
  };
  const press = (event: MouseEvent) => {
    const place = cellAt(event.target);
    if (!place || event.button !== 0) return;
    event.stopPropagation();
    // The default would begin a text selection across cells and move the focus away from where the
    // effect puts it.
    event.preventDefault();
    if (event.shiftKey) setEnd(place);
    else goTo(place);
  };
  const drag = (event: MouseEvent) => {
    const place = event.buttons === 1 && cellAt(event.target);
    // Places are arrays, so two equal ones differ by identity; as strings both read "1,2". Without
    // this, moving within one cell would set the state again and again.
    if (place && String(place) !== String(end)) setEnd(place);
  };
  const move = (direction: "right" | "left" | "down") => {
    const [row, column] = active;
    // A merged cell is left from its far edge: from column 1 with a colspan of 2, the search to
    // the right starts at column 3.
    const { colspan = 1, rowspan = 1 } = cell ?? {};
    const next =
      direction === "right"
        ? findNextTableCell(data, row, column + colspan, "right")
        : direction === "down"
          ? findNextTableCell(data, row + rowspan, column, "down")
          : column > 0
            ? findNextTableCell(data, row, column - 1, "left")
            : row > 0
              ? findNextTableCell(data, row - 1, (data[0]?.length ?? 1) - 1, "left")
              : null;
    if (next) return goTo(next);
    // Only going right past the last cell adds a row; left from the first cell and down from the
    // last row stay where they are.
    if (direction !== "right") return;
    // `data` is still the table from before the edit, so its length is the index of the new row:
    // with three rows, the new one is row 3. If the table is full, the place stays.
    if (change((table) => insertRow(table, table.data.length))) goTo([data.length, 0]);
  };
  const save = (edited: SlideTableCell, html: string) => {
    const page = deck.store.getState().currentPage();
    const table = page?.elements.find(({ id }) => id === element.id);
    // as it is now: others write in other cells
    const { data: now } = table?.type === "table" ? table : element;
    // somebody may have deleted its row
    const isGone = !now.flat().some(({ id }) => id === edited.id);
    // When the row is gone, the words are put into the rows as last drawn, which still have the
    // cell. Rows without the cell are passed on as the same objects.
    const rows = (isGone ? data : now).map((row) =>
      row.some(({ id }) => id === edited.id)
        ? row.map((each) => (each.id === edited.id ? writtenCell(each, html) : each))
        : row,
    );
    saveWords({ data: rows }, isGone);
  };
  // Lays the given fields over each chosen cell's own style, so that setting bold leaves its
  // colour as it was.
  const style = (changes: SlideCellStyle) =>
    change((table) => ({
      data: changeCells(table.data, range, (each) => ({ ...each, style: { ...each.style, ...changes } })),
    }));

  // Reads the peers at the moment of the edit, not at the last drawing.
  const isOthers = ({ id }: SlideTableCell) =>
    canvas.live.getState().peers.some((peer) => peer.editing === element.id && peer.cell === id);
  const empty = () =>
    change((table) => ({
      data: changeCells(table.data, range, (each) => (isOthers(each) ? each : writtenCell(each, ""))),
    }));
  /** Hears keys while several cells are chosen, or one in which somebody else writes. */
  const pressKey = (event: KeyboardEvent) => {
    const isUndo = (event.ctrlKey || event.metaKey) && /^[zy]$/i.test(event.key);
    // Keys typed in a cell or a tool have another target than the holder and are not handled here.
    // Escape, undo and redo go on to listeners further out.
    if (event.target !== holder.current || event.key === "Escape" || isUndo) return;
    event.stopPropagation();
    if (/^(?:Delete|Backspace)$/.test(event.key)) empty();
    else if (/^(?:Enter|Tab)$/.test(event.key)) {
      event.preventDefault();
      // With several cells chosen, both keys only go back to the active one. In a single cell that
      // somebody else holds, they move on as they would while writing.
      if (isSeveral) goTo(active);
      else move(event.key === "Enter" ? "down" : event.shiftKey ? "left" : "right");
    }
  };
  /** Cells that were copied elsewhere go into cells; all else is for the one in which somebody writes. */
  const paste = (event: ClipboardEvent) => {
    // This runs in the capture phase, before the cell's own field hears the paste, so anything
    // that isn't a table has to pass untouched.
    const [html, text] = ["text/html", "text/plain"].map((type) => event.clipboardData.getData(type));
    const rows = pastedTable({ html: html!, text: text! });
    if (!rows) return;
    // The far corner of what is pasted: two rows of three cells at [1, 2] end at [2, 4].
    const last: CellPosition = [active[0] + rows.length - 1, active[1] + rows[0]!.length - 1];
    if (!change((table) => pasteCells(table, active, rows, isOthers))) return;
    event.preventDefault();
    event.stopPropagation();
    // Only `end` moves, so the pasted cells become the chosen range while the active cell stays.
    setEnd(last);
  };
  /** Copies the chosen cells. Of a single one its words are copied, as everywhere. */
  const copy = (event: ClipboardEvent) => {
    if (!isSeveral) return;
    event.preventDefault();
    event.stopPropagation();
    // The range includes its last row and column, while `slice` leaves its end out: rows 1 to 2
    // are `slice(1, 3)`.
    const rows = data.slice(range.top, range.bottom + 1).map((row) => row.slice(range.left, range.right + 1));
    event.clipboardData.setData("text/plain", writeTsv(rows.map((row) => row.map(({ text }) => text))));
    event.clipboardData.setData("text/html", htmlOfCells(rows));
    // With the default prevented, the browser removes nothing, so a cut empties the cells itself,
    // after they are on the clipboard.
    if (event.type === "cut") empty();
  };
  // Shown in one of two places: in the open cell's editor, or in the toolbar below when several
  // cells are chosen.
  const tools = <TableTools table={element} range={range} onChange={change} onStyle={style} />;

  useGrowing(holder, element, draft !== undefined);
  const drawn = draft ? { ...element, ...draft } : element;
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- its cells are fields, and Tab leads through them
    <div
      ref={holder}
      data-canvas-ui="true"
      tabIndex={-1}
      onKeyDown={pressKey}
      onCopyCapture={copy}
      onCutCapture={copy}
      onPasteCapture={paste}
      onMouseDown={press}
      onMouseMove={drag}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
      style={{ position: "relative", outline: "none", width: drawn.width, height: drawn.height }}
    >
      <TableGrid
        element={drawn}
        isMarked={isSeveral ? (row, column) => isWithin(range, row, column) : undefined}
        renderCell={(each) =>
          each === cell && each.id === openId && !isSeveral ? (
            <CellEditor
              key={each.id}
              cell={each}
              tableRef={holder}
              onSave={(html) => save(each, html)}
              onMove={move}
              tools={tools}
            />
          ) : undefined
        }
      />
      {isSeveral && cell && (
        <ElementToolbar anchorRef={holder} label={t("element.type.table")}>
          <CellStyleTools style={readCellStyle(cell)} onStyle={style} />
          {tools}
        </ElementToolbar>
      )}
      <TableLines
        table={drawn}
        stored={element}
        onDraft={setDraft}
        onEnd={(changed) => {
          // The stored sizes take over from the draft. A press without a move has no change, and
          // then nothing is written to the deck.
          setDraft(undefined);
          if (changed) change(() => changed);
        }}
      />
    </div>
  );
}

/**
 * A place past the end becomes the last row or column. The first row gives the width for all.
 */
const within = (rows: readonly (readonly unknown[])[], [row, column]: CellPosition): CellPosition => [
  Math.min(row, rows.length - 1),
  Math.min(column, (rows[0]?.length ?? 1) - 1),
];

/** Words that need more room make their row higher, and the table with it, as soon as they are in the deck. */
function useGrowing(holder: RefObject<HTMLElement | null>, element: SlideTableElement, isOnTheWay: boolean) {
  const { store, history } = useDeck();
  useEffect(() => {
    const table = holder.current!.querySelector("table")!;
    // Waits for the end of a gesture and grows only, never shrinks. One pixel is left for
    // rounding: at a height of 120, a table measured at 121 stays and one at 122 grows. After the
    // update both heights agree, so the effect doesn't set itself off again.
    if (isOnTheWay || !isMadeHere(element) || table.offsetHeight <= element.height + 1) return;
    const rowHeights = [...table.rows].map((row) => row.offsetHeight);
    // Has to come before the update, so that the growth joins the step of the words that caused it
    // and isn't undone separately.
    history.getState().joinStep();
    store.getState().updateElement(element.id, { height: table.offsetHeight, rowHeights });
  }, [holder, element, isOnTheWay, store, history]);
}
