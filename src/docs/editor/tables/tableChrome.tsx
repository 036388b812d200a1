/*
 * Draws the controls at the edges of the table near the pointer: a grip for the current row and
 * column, and a point for adding a line on either side of each. Pointer moves lead to `findTable`,
 * whose measurement is stored together with the current cell in `shown`; all that is drawn comes
 * from that one snapshot. It is in pixels of the window and is turned into the text column's own
 * for drawing. Clicks use its `tablePos`, so `selectLine` and `insertLine` check that a table is
 * still there before they act.
 */
import type { Editor } from "@tiptap/core";
import { CellSelection, TableMap } from "@tiptap/pm/tables";
import { Plus } from "lucide-react";
import { type RefObject, useState } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { useFollowedPointer } from "../useFollowedPointer.ts";
import { type TableChromeGeometry, measureTableChrome } from "./geometry.ts";
import { describeTableInsertion, insertLine, type TableLine } from "./insertion.ts";
import { tableAround } from "./leaving.ts";

export interface TableChromeProps {
  editor: Editor;
  columnRef: RefObject<HTMLElement | null>;
  /**
   * Handed on to `useFollowedPointer`; nothing is measured by it here.
   */
  boundaryRef: RefObject<HTMLElement | null>;
}

interface Shown extends TableChromeGeometry {
  row: number;
  col: number;
  /** The column's own place in the window, since what is drawn here scrolls along with the text. */
  origin: { left: number; top: number };
}

/** How far it is from the table's edge to the controls beside it. */
const REACH_PX = 20;

/** What selects a row or column of the table under the pointer, and what adds one beside it; at its edges. */
export function TableChrome({ editor, columnRef, boundaryRef }: TableChromeProps) {
  const [shown, setShown] = useState<Shown | null>(null);
  useFollowedPointer(editor, boundaryRef, {
    follow(x, y) {
      const column = columnRef.current?.getBoundingClientRect();
      // The last snapshot goes in as well, so that its table can be kept while the pointer is on
      // the controls beside it.
      const geometry = editor.isEditable && column && findTable(editor, x, y, shown);
      setShown(geometry ? { ...geometry, ...cellAt(geometry, x, y), origin: column } : null);
    },
    leave: () => setShown(null),
  });

  if (!shown) return null;
  const { tableRect, visibleRect, columns, rows, row, col, origin } = shown;
  const ends = {
    row: rows.map(({ top, height }) => top + height),
    col: columns.map(({ left, width }) => left + width),
  };
  const starts = { row: tableRect.top, col: tableRect.left };
  // Where a line ends, in pixels of the text column; -1 stands for the table's own edge. A first
  // column from 110 with width 100 and an origin at 50 gives 210 - 50 = 160.
  const placeOf = (kind: TableLine, afterIndex: number) =>
    (afterIndex < 0 ? starts[kind] : ends[kind][afterIndex]!) - (kind === "row" ? origin.top : origin.left);
  // A wide table scrolls sideways, so the border of a column may be out of view, and its insertion
  // point would then float beside the table. One pixel of slack keeps the points at the very
  // edges.
  const isInSight = (kind: TableLine, place: number) => {
    if (kind === "row") return true;
    const x = place + origin.left;
    return x >= visibleRect.left - 1 && x <= visibleRect.right + 1;
  };
  // Once the table is scrolled sideways its left edge is hidden, so the row controls keep to the
  // left edge of the visible part.
  const edge = {
    row: tableRect.top - origin.top,
    col: Math.max(tableRect.left, visibleRect.left) - origin.left,
  };
  return (
    <>
      {(["row", "col"] as const).map((kind) => {
        const index = kind === "row" ? row : col;
        const [start, end] = [placeOf(kind, index - 1), placeOf(kind, index)];
        return (
          <div key={kind}>
            <Grip
              kind={kind}
              editor={editor}
              shown={shown}
              index={index}
              start={start}
              end={end}
              edge={edge}
            />
            {[index - 1, index].map((afterIndex) => {
              // Neighbouring lines share a point: row 1 has 0 and 1, row 2 has 1 and 2. With
              // `afterIndex` as the key, the button for 1 stays the same element when the pointer
              // goes from one to the other.
              const place = placeOf(kind, afterIndex);
              return (
                isInSight(kind, place) && (
                  <InsertionPoint
                    key={afterIndex}
                    editor={editor}
                    shown={shown}
                    kind={kind}
                    afterIndex={afterIndex}
                    place={place}
                    edge={edge}
                  />
                )
              );
            })}
          </div>
        );
      })}
    </>
  );
}

interface PartProps {
  editor: Editor;
  shown: Shown;
  kind: TableLine;
  /** The upper and the left edge of the table. */
  edge: { row: number; col: number };
}

function Grip({
  editor,
  shown,
  kind,
  index,
  start,
  end,
  edge,
}: PartProps & { index: number; start: number; end: number }) {
  const { t } = useTranslation("kivdoc");
  const label =
    kind === "row" ? t("tableChrome.selectRow", "选择整行") : t("tableChrome.selectColumn", "选择整列");
  // Leaves 2 px free at both ends, so the grips of neighbouring lines don't touch: a row from 100
  // to 140 gets a grip from 102 to 138. Lying 9 px out and 6 thick, it ends 3 px before the table.
  const position =
    kind === "row"
      ? { top: start + 2, height: end - start - 4, left: edge.col - 9, width: 6 }
      : { left: start + 2, width: end - start - 4, top: edge.row - 9, height: 6 };
  // Preventing the default of the mouse press keeps the focus and the selection in the editor
  // until the click is handled.
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-label={label}
      title={label}
      style={position}
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => selectLine(editor, shown, kind, index)}
      className="absolute rounded-full bg-line-strong/50 hover:bg-line-strong"
    />
  );
}

function InsertionPoint({
  editor,
  shown,
  kind,
  afterIndex,
  place,
  edge,
}: PartProps & { afterIndex: number; place: number }) {
  const { t } = useTranslation("kivdoc");
  const target = describeTableInsertion(kind, afterIndex, kind === "row" ? shown.rowCount : shown.colCount);
  if (!target) return null;
  const label =
    kind === "row" ? t("tableChrome.insertRow", "插入行") : t("tableChrome.insertColumn", "插入列");
  // The button is 16 px in size, so 8 less centres it on the border. The 24 px outwards match
  // `left-6` and `top-6` below, by which the preview bar starts right at the table's edge; they
  // have to change together.
  const position =
    kind === "row" ? { top: place - 8, left: edge.col - 24 } : { left: place - 8, top: edge.row - 24 };
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-label={label}
      title={label}
      style={position}
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => insertLine(editor, shown.tablePos, target)}
      className="group/insert absolute z-1 flex size-4 items-center justify-center rounded-full text-faint hover:bg-foreground hover:text-surface"
    >
      <span aria-hidden className="size-1 rounded-full bg-line-strong group-hover/insert:hidden" />
      <Plus aria-hidden size={12} className="hidden group-hover/insert:block" />
      <span
        aria-hidden
        style={lineStyle(shown, kind)}
        className={cx(
          "pointer-events-none absolute hidden bg-mark group-hover/insert:block",
          kind === "row" ? "left-6 h-0.5" : "top-6 w-0.5",
        )}
      />
    </button>
  );
}

/** Shows over the whole table where the new line will stand. */
const lineStyle = ({ visibleRect, tableRect }: Shown, kind: TableLine) =>
  kind === "row" ? { width: visibleRect.width } : { height: tableRect.height };

function findTable(editor: Editor, x: number, y: number, last: Shown | null): TableChromeGeometry | null {
  const { doc } = editor.state;
  // To the left and above, the reach is 28 px, enough for insertion points that begin 24 px out:
  // with the table's left edge at 100, an x of 72 is still near and 71 isn't.
  const isNear = ({ left, right, top, bottom }: Shown["visibleRect"]) =>
    x >= left - REACH_PX - 8 && x <= right + REACH_PX && y >= top - REACH_PX - 8 && y <= bottom + 4;
  // on the way to the controls the pointer leaves the table
  if (last && isNear(last.visibleRect) && doc.nodeAt(last.tablePos) === last.tableNode)
    return measureTableChrome(editor, last.tablePos, last.tableNode);
  // Reached when the pointer is away from the last table or that table was edited, since an edit
  // makes a new node. The point may also lie over a table outside this editor, which the check
  // below turns away.
  const found = document.elementFromPoint(x, y)?.closest(".tableWrapper");
  if (!found || !editor.view.dom.contains(found)) return null;
  const cell = found.querySelector("td, th");
  const table = cell && tableAround(doc.resolve(editor.view.posAtDOM(cell, 0)));
  return table ? measureTableChrome(editor, table.pos, table.node) : null;
}

/** The cell under the pointer, or the one nearest to it. */
function cellAt({ rows, columns }: TableChromeGeometry, x: number, y: number): { row: number; col: number } {
  // The first line that ends beyond the pointer. With rows ending at 30 and 60, a y of 10 gives 0
  // and 45 gives 1; 70 finds none and falls back to the last row.
  const row = rows.findIndex(({ top, height }) => y < top + height);
  const col = columns.findIndex(({ left, width }) => x < left + width);
  return { row: row < 0 ? rows.length - 1 : row, col: col < 0 ? columns.length - 1 : col };
}

function selectLine(
  { state, view }: Editor,
  { tablePos, tableNode }: Shown,
  kind: TableLine,
  index: number,
): void {
  const map = TableMap.get(tableNode);
  // The slot of the line's first cell: in a table of 3 columns, row 2 begins at slot 6, while
  // column 2 is simply slot 2 of the first row.
  const first = map.map[kind === "row" ? index * map.width : index];
  // The offsets belong to the measured node. If the table has changed since, they could point into
  // the middle of something else, so the click does nothing.
  if (first === undefined || state.doc.nodeAt(tablePos) !== tableNode) return;
  const $cell = state.doc.resolve(tablePos + 1 + first);
  const selection = kind === "row" ? CellSelection.rowSelection($cell) : CellSelection.colSelection($cell);
  view.dispatch(state.tr.setSelection(selection));
  view.focus();
}
