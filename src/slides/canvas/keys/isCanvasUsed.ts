import { isDeckUsed } from "../../store/deckScope.tsx";
import type { CanvasTools } from "../canvasTools.ts";

/** The frame of the editor, whose buttons are about what is selected on the canvas. */
const EDITOR = ".slide-editor-container";
const TEXT_FIELDS = "input, textarea, select, [contenteditable]:not([contenteditable=false])";

/** Whether a key is meant for the canvas: the keyboard is in this editor, or nowhere since the person was here last. */
export function isCanvasUsed({ deck, viewport }: CanvasTools): boolean {
  const canvas = viewport();
  const focused = document.activeElement;
  if (!canvas?.isConnected || !focused) return false;
  // the tools at what is selected stand beside the editor
  if (focused === document.body || focused.closest("[data-canvas-ui]"))
    return isDeckUsed(deck) && canvas.checkVisibility();
  return (canvas.closest(EDITOR) ?? canvas).contains(focused);
}

export const isWriting = (): boolean => document.activeElement?.closest(TEXT_FIELDS) != null;
