/*
 * Lays one text area over a cell, whether it is being edited or merely active, and sizes it to its
 * text. The cell comes from the editing session, else from the grid's active cell, and its place
 * is worked out relative to a clip element that covers the grid beside the frozen columns and
 * below the header. Styles are written first and the text measured after, because the height
 * depends on the width, font and padding just set. The hint comes last, since it hangs from the
 * final height.
 */
import { CELL_DIGITS } from "../cells/text.ts";
import { treeIndent } from "../engine/paintBody.ts";
import { topOfGrown } from "../engine/places.ts";
import { CELL_PADDING, LINE_HEIGHT, TEXT_TOP } from "../engine/sizes.ts";
import type { GridCore } from "./core.ts";
import type { CellEditing } from "./editing.ts";

/** The width of the line around the cell. */
const FRAME = 2;
const MAX_SHARE_OF_GRID = 0.6;

/**
 * Lays the text area over the active cell, in the cell's font: visible while it edits, else only where an input method
 * shall open its list.
 */
export function placeTextarea(
  core: GridCore,
  editing: CellEditing,
  { textarea, clip, hint }: { textarea: HTMLTextAreaElement; clip: HTMLElement; hint: HTMLElement },
  hintText: string,
) {
  const { coordInstance: geometry, scrollState, props } = core;
  const { session } = editing;
  const cell = session?.cell ?? core.activeCell;
  // Stays undefined without a cell or when the cell's record has no row now. The box below then
  // shrinks to one pixel by one line at the clip's corner.
  const row = cell ? core.real2RowIndex(cell[1]) : undefined;
  textarea.dataset["editing"] = String(session !== null);
  textarea.dataset["cell"] = cell ? `${cell[0]}:${cell[1]}` : "";

  // A frozen cell doesn't scroll sideways, so its clip begins at 0. For the others it begins where
  // the frozen columns end, and the box subtracts the same left and top again.
  const isFrozen = cell !== null && cell[0] < geometry.freezeColumnCount;
  const left = isFrozen ? 0 : geometry.freezeRegionWidth;
  const top = geometry.rowInitSize;
  Object.assign(clip.style, {
    left: `${left}px`,
    top: `${top}px`,
    width: `${Math.max(0, core.width - left)}px`,
    height: `${Math.max(0, core.height - top)}px`,
  });

  const indent = cell?.[0] === 0 ? treeIndent(props.getRowTreeData?.(cell[1])) : 0;
  const box =
    cell && row !== undefined
      ? {
          x: geometry.getColumnRelativeOffset(cell[0], scrollState.scrollLeft) - left + indent,
          y: geometry.getRowOffset(row) - scrollState.scrollTop - top,
          width: geometry.getColumnWidth(cell[0]) - indent,
          height: geometry.getRowHeight(row),
        }
      : { x: 0, y: 0, width: 1, height: LINE_HEIGHT };
  const { theme } = props;
  const isText = session?.editor.kind === "text";
  const isMultiline = session?.editor.kind === "text" && session.editor.isMultiline === true;
  // The border lies half outside the cell: the area starts 1 px further left and up, and the
  // padding is 1 px less than the cell's. So the text starts at -1 + 2 + (CELL_PADDING - 1) =
  // CELL_PADDING, just where the cell has it.
  Object.assign(textarea.style, {
    boxSizing: "border-box",
    left: `${box.x - FRAME / 2}px`,
    top: `${box.y - FRAME / 2}px`,
    width: `${box.width + FRAME}px`,
    padding: `${TEXT_TOP - FRAME / 2}px ${CELL_PADDING - FRAME / 2}px`,
    border: `${FRAME}px solid ${session ? theme.cellLineColorActived : "transparent"}`,
    outline: "none",
    borderRadius: "2px",
    boxShadow: session ? "var(--shadow-floating)" : "none",
    background: session ? theme.cellBg : "transparent",
    color: theme.cellTextColor,
    caretColor: session ? theme.cellTextColor : "transparent",
    font: `${theme.fontWeight} ${theme.fontSizeSM}px/${LINE_HEIGHT}px ${theme.fontFamily}`,
    fontVariantNumeric: CELL_DIGITS,
    textAlign: session?.editor.kind === "text" && session.editor.align === "right" ? "right" : "left",
    opacity: session ? "1" : "0",
    overflowY: "hidden",
    whiteSpace: "pre-wrap",
    overflowWrap: "anywhere",
  });

  // Has to be shown before its offsetWidth is read at the end, as a hidden element measures 0.
  hint.hidden = !isMultiline;
  const smallest = box.height + FRAME;
  // Back to the smallest height before measuring: scrollHeight is never less than the element's
  // own inner height, so without this the area could grow but not shrink when text is deleted.
  textarea.style.height = `${smallest}px`;
  if (!isText) return;
  // Over its neighbours, as far as the text needs it.
  const largest = Math.max(smallest, (core.height - top) * MAX_SHARE_OF_GRID);
  // to measure a very long text takes longer than to write a letter into it
  const most = (largest / LINE_HEIGHT) * (box.width / NARROWEST_LETTER);
  // scrollHeight counts the padding but not the border, which a border-box height needs at the top
  // and at the bottom. Infinity stands for "more than fits" and becomes the largest height in the
  // next line.
  const needed = textarea.textLength > most ? Infinity : textarea.scrollHeight + 2 * FRAME;
  const height = Math.min(Math.max(smallest, needed), largest);
  const y = topOfGrown({ y: box.y, height }, smallest, {
    top: 0,
    bottom: core.height - top - (isMultiline ? HINT_ROOM : 0),
  });
  textarea.style.top = `${y - FRAME / 2}px`;
  textarea.style.height = `${height}px`;
  textarea.style.overflowY = needed > largest ? "auto" : "hidden";
  if (!isMultiline) return;
  hint.textContent = hintText;
  Object.assign(hint.style, {
    top: `${y + height + HINT_GAP}px`,
    padding: "0 6px",
    borderRadius: "4px",
    background: theme.cellBg,
    color: theme.rowHeaderTextColor,
    boxShadow: textarea.style.boxShadow,
    font: `${theme.fontSizeXXS}px/18px ${theme.fontFamily}`,
  });
  // at the cell's right end, but never cut at its beginning
  hint.style.left = `${Math.max(0, box.x + box.width - hint.offsetWidth)}px`;
}

const HINT_GAP = 4;
/** The height of a hint, with its own line. */
const HINT_ROOM = 28;
/**
 * In pixels, and low on purpose: a cell 150 px wide counts as 75 letters a line, so text is
 * measured unless it is far too long to fit.
 */
const NARROWEST_LETTER = 2;
