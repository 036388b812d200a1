import { useEffect } from "react";
import { type CanvasTools, pagePlace, panTo } from "./canvasTools.ts";

/** Kept free between the letters that somebody writes and the edge of the canvas. */
const ROOM = 24;

/** The page moves along with whoever writes on it, when it is larger than the canvas. */
export function useCaretInSight(tools: CanvasTools): void {
  useEffect(() => {
    const follow = () => {
      const caret = caretIn(tools.viewport());
      if (!caret) return;
      const room = tools.viewport().getBoundingClientRect();
      const x = beyond(caret.left, caret.left, room.left, room.right);
      const y = beyond(caret.top, caret.bottom, room.top, room.bottom);
      const { panX, panY } = pagePlace(tools);
      if (x || y) panTo(tools, panX - x, panY - y);
    };
    document.addEventListener("selectionchange", follow);
    return () => document.removeEventListener("selectionchange", follow);
  }, [tools]);
}

/** Nothing while words are being marked: they would run away beneath the pointer. */
function caretIn(viewport: HTMLElement | null): DOMRect | undefined {
  const selection = document.getSelection();
  const editor = document.activeElement;
  if (!selection?.isCollapsed || !selection.rangeCount || !editor?.matches("[contenteditable=true]"))
    return undefined;
  if (!viewport?.contains(editor)) return undefined;
  const range = selection.getRangeAt(0);
  const { startContainer: place } = range;
  // an empty line has no letters to stand between
  return (
    range.getClientRects()[0] ??
    (place instanceof Element ? place : place.parentElement)?.getBoundingClientRect()
  );
}

/** How far something lies outside of what shows; below 0 at the beginning. */
function beyond(start: number, end: number, from: number, to: number): number {
  if (start < from + ROOM) return start - from - ROOM;
  return Math.max(0, end - to + ROOM);
}
