/*
 * Listens on the pane for drags that the handle has started, and moves the blocks when they are
 * dropped. Each dragover finds a target and sets the line; the drop uses the last target found.
 * The carried range lives in the caller's ref, which is mapped through changes of the document
 * while the drag lasts and emptied on drop.
 */
import type { Editor } from "@tiptap/core";
import type { Transaction } from "@tiptap/pm/state";
import { type RefObject, useEffect, useState } from "react";
import { type BlockRange, isItem, moveBlocks } from "./moveBlocks.ts";
import { blockAtPoint } from "./resolveBlock.ts";

interface BlockDropOptions {
  editor: Editor;
  columnRef: RefObject<HTMLElement | null>;
  boundaryRef: RefObject<HTMLElement | null>;
  /** What the person carries. */
  dragged: RefObject<BlockRange | null>;
}

/** Takes blocks that are dragged by their handle. Answers where the line stands that shows their new place. */
export function useBlockDrop({ editor, columnRef, boundaryRef, dragged }: BlockDropOptions): number | null {
  const [line, setLine] = useState<number | null>(null);
  useEffect(() => {
    const boundary = boundaryRef.current;
    if (!boundary) return undefined;
    // Kept in the effect and not in state, so that drop reads the latest target without waiting
    // for a render.
    let target: Target | null = null;
    const over = (event: DragEvent) => {
      if (!dragged.current) return;
      // before the editor, which would see words in it
      event.preventDefault();
      event.stopPropagation();
      target = findTarget(editor, dragged.current, event);
      // The target counts from the top of the window, the line from that of the column: 340 with
      // the column at 120 gives 220.
      setLine(target && target.y - (columnRef.current?.getBoundingClientRect().top ?? 0));
    };
    const drop = (event: DragEvent) => {
      const blocks = dragged.current;
      if (!blocks) return;
      event.preventDefault();
      event.stopPropagation();
      // Emptied before the move is sent, because follow hears that transaction too and would map
      // the range through its own move.
      dragged.current = null;
      if (target) editor.view.dispatch(moveBlocks(editor.state.tr, blocks, target.position));
      editor.view.focus();
      end();
    };
    const end = () => {
      target = null;
      setLine(null);
    };
    const leave = ({ relatedTarget }: DragEvent) => {
      // dragleave also bubbles up from elements inside the pane; only a step out of it takes the
      // line away.
      if (!boundary.contains(relatedTarget as Node | null)) end();
    };
    // somebody else may be writing above it meanwhile
    const follow = ({ transaction: { docChanged, mapping } }: { transaction: Transaction }) => {
      const blocks = dragged.current;
      // The sides keep text inserted right at an edge out of the range. With 10 to 17, five places
      // inserted at 10 give 15 to 22, while an insert at 17 changes nothing.
      if (docChanged && blocks)
        dragged.current = { from: mapping.map(blocks.from, 1), to: mapping.map(blocks.to, -1) };
    };
    // Removing a listener needs the same capture flag as adding it.
    const capture = { capture: true };
    editor.on("transaction", follow);
    boundary.addEventListener("dragover", over, capture);
    boundary.addEventListener("drop", drop, capture);
    boundary.addEventListener("dragleave", leave);
    window.addEventListener("dragend", end);
    return () => {
      editor.off("transaction", follow);
      boundary.removeEventListener("dragover", over, capture);
      boundary.removeEventListener("drop", drop, capture);
      boundary.removeEventListener("dragleave", leave);
      window.removeEventListener("dragend", end);
    };
  }, [editor, columnRef, boundaryRef, dragged]);
  return line;
}

interface Target {
  position: number;
  /** The place from the top of the window. */
  y: number;
}

/** Where a dragged block goes: above or below the one under the pointer; only items go between items. */
function findTarget(editor: Editor, dragged: BlockRange, { clientX, clientY }: DragEvent): Target | null {
  const { doc } = editor.state;
  const { top, bottom } = editor.view.dom.getBoundingClientRect();
  // Above or below the text the nearest edge counts, since blockAtPoint finds nothing there: with
  // the text from 100 to 600, a pointer at 640 is taken as 599.
  const y = Math.min(Math.max(clientY, top + 1), bottom - 1);
  let block = blockAtPoint(editor, clientX, y);
  if (!block) return null;
  // Anything but an item goes between blocks at the top, so a paragraph held over the third item
  // of a list lands before or after the whole list.
  if (!isItem(doc.nodeAt(dragged.from))) {
    const $place = doc.resolve(block.from);
    if ($place.depth > 0) block = { from: $place.before(1), to: $place.after(1) };
  }
  const element = editor.view.nodeDOM(block.from);
  if (!(element instanceof HTMLElement)) return null;
  const box = element.getBoundingClientRect();
  // For a block from 200 to 260 the middle is 230: a pointer at 225 means before it, one at 235
  // after it.
  return y < (box.top + box.bottom) / 2
    ? { position: block.from, y: box.top }
    : { position: block.to, y: box.bottom };
}
