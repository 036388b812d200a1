import { type MouseEvent, type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { SlideCellStyle, SlideTableCell, SlideTableElement } from "#protocol/slides/model.ts";
import { useDeck } from "../../store/deckScope.tsx";
import { editInStep } from "../../store/editInStep.ts";
import { CellEditor } from "./cellEditor.tsx";
import { type CellPosition, cellAt, findNextTableCell } from "./cells.ts";
import {
  changeCells,
  insertRow,
  isWithin,
  originOf,
  rangeBetween,
  type TableChange,
  writtenCell,
} from "./structure.ts";
import { lastPressedCell } from "./lastPress.ts";
import { TableGrid } from "./tableGrid.tsx";
import { TableLines } from "./tableLines.tsx";
import { TableTools } from "./tableTools.tsx";

export interface TableEditorProps {
  element: SlideTableElement;
}

/** A table in which somebody writes: in one cell, with more of them chosen by dragging or Shift. */
export function TableEditor({ element }: TableEditorProps) {
  const deck = useDeck();
  const holder = useRef<HTMLDivElement>(null);
  const [written, setWritten] = useState(() => lastPressedCell(element.id));
  const [end, setEnd] = useState(written);
  const [draft, setDraft] = useState<TableChange>();
  const { data } = element;
  // others may have taken rows away
  const active = originOf(data, ...within(data, written)) ?? [0, 0];
  const range = rangeBetween(data, active, within(data, end));
  const isSeveral = range.top !== range.bottom || range.left !== range.right;
  const cell = data[active[0]]?.[active[1]];

  const goTo = (place: CellPosition) => {
    setWritten(place);
    setEnd(place);
  };
  const change = (updates: TableChange) =>
    editInStep(deck, (edit) => edit.updateElement(element.id, updates));
  const press = (event: MouseEvent) => {
    const place = cellAt(event.target);
    if (!place || event.button !== 0) return;
    event.stopPropagation();
    event.preventDefault();
    if (event.shiftKey) setEnd(place);
    else goTo(place);
  };
  const drag = (event: MouseEvent) => {
    const place = event.buttons === 1 && cellAt(event.target);
    if (place) setEnd(place);
  };
  const move = (direction: "right" | "left" | "down") => {
    const [row, column] = active;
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
    if (direction !== "right") return;
    change(insertRow(element, data.length));
    goTo([data.length, 0]);
  };
  const save = (edited: SlideTableCell, html: string) => {
    const page = deck.store.getState().currentPage();
    const table = page?.elements.find(({ id }) => id === element.id);
    // as it is now: others write in other cells
    if (table?.type !== "table") return;
    const rows = table.data.map((row) =>
      row.some(({ id }) => id === edited.id)
        ? row.map((each) => (each.id === edited.id ? writtenCell(each, html) : each))
        : row,
    );
    deck.store.getState().updateElement(element.id, { data: rows });
  };
  const style = (changes: SlideCellStyle) =>
    change({ data: changeCells(data, range, (each) => ({ ...each, style: { ...each.style, ...changes } })) });

  useGrowing(holder, element, draft !== undefined);
  if (!cell) return <TableGrid element={element} />;
  const drawn = draft ? { ...element, ...draft } : element;
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- its cells are fields, and Tab leads through them
    <div
      ref={holder}
      data-canvas-ui="true"
      onMouseDown={press}
      onMouseMove={drag}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
      style={{ position: "relative", width: drawn.width, height: drawn.height }}
    >
      <TableGrid
        element={drawn}
        isMarked={isSeveral ? (row, column) => isWithin(range, row, column) : undefined}
        renderCell={(each) =>
          each.id === cell.id ? (
            <CellEditor
              key={cell.id}
              cell={cell}
              tableRef={holder}
              onSave={(html) => save(cell, html)}
              onMove={move}
              tools={<TableTools table={element} range={range} onChange={change} onStyle={style} />}
            />
          ) : undefined
        }
      />
      <TableLines
        table={drawn}
        stored={element}
        onDraft={setDraft}
        onEnd={(changed) => {
          setDraft(undefined);
          if (changed) change(changed);
        }}
      />
    </div>
  );
}

const within = (rows: readonly (readonly unknown[])[], [row, column]: CellPosition): CellPosition => [
  Math.min(row, rows.length - 1),
  Math.min(column, (rows[0]?.length ?? 1) - 1),
];

/** Words that need more room make their row higher, and the table with it. */
function useGrowing(holder: RefObject<HTMLElement | null>, element: SlideTableElement, isOnTheWay: boolean) {
  const { store } = useDeck();
  useLayoutEffect(() => {
    const table = holder.current?.querySelector("table");
    if (!table || isOnTheWay || table.offsetHeight <= element.height + 1) return;
    const rowHeights = [...table.rows].map((row) => row.offsetHeight);
    store.getState().updateElement(element.id, { height: table.offsetHeight, rowHeights });
  });
}
