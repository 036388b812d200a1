import { type RefObject, useEffect } from "react";
import type { SlideElement } from "#protocol/slides/model.ts";
import { typedKey } from "#src/ui/ime.ts";
import type { CanvasTools } from "../canvasTools.ts";
import { isWriting } from "./isCanvasUsed.ts";

/** Tab goes from element to element and leaves the canvas behind the last one. Escape ends writing. */
export function useTabThroughElements(
  tools: CanvasTools,
  viewport: RefObject<HTMLElement | null>,
  isReadOnly: boolean,
): void {
  useEffect(() => {
    const canvas = viewport.current!;
    const { store } = tools.deck;
    const onKeyDown = (event: KeyboardEvent) => {
      // it has closed a menu; editors of text say the same of every Escape
      if (event.defaultPrevented && !isWriting()) return;
      const key = typedKey(event);
      const { currentPage, selectedElementIds, editingElementId, ...deck } = store.getState();
      if (key === "Escape" && editingElementId !== null) {
        deck.setEditing(null);
        canvas.focus({ preventScroll: true });
      } else if (key === "Tab" && event.target === canvas && !isReadOnly) {
        const next = nextElement(currentPage()?.elements ?? [], selectedElementIds, event.shiftKey);
        if (!next) return deck.clearSelection();
        deck.selectElement(next.id);
      } else return;
      event.preventDefault();
      event.stopPropagation();
    };
    canvas.addEventListener("keydown", onKeyDown);
    return () => canvas.removeEventListener("keydown", onKeyDown);
  }, [tools, viewport, isReadOnly]);
}

/** A group is one stop. Nothing behind the last one, and none before the first. */
function nextElement(
  elements: readonly SlideElement[],
  selectedIds: readonly string[],
  isBackwards: boolean,
): SlideElement | undefined {
  const shown = elements.filter(({ visible }) => visible !== false);
  const stops = shown.filter(
    ({ groupId }, at) => !groupId || shown.findIndex((other) => other.groupId === groupId) === at,
  );
  const groups = new Set(
    shown.filter(({ id, groupId }) => groupId && selectedIds.includes(id)).map(({ groupId }) => groupId),
  );
  const isHere = ({ id, groupId }: SlideElement) =>
    selectedIds.includes(id) || (groupId && groups.has(groupId));
  if (selectedIds.length === 0) return isBackwards ? undefined : stops[0];
  return isBackwards ? stops[stops.findIndex(isHere) - 1] : stops[stops.findLastIndex(isHere) + 1];
}
