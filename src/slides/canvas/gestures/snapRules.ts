import { getElementBounds } from "#protocol/slides/boxes.ts";
import { type CanvasTools, pagePlace } from "../canvasTools.ts";
import { type SnapRules, stopsOf } from "../geometry/snap.ts";

/** The rules for aligning moved elements: with the page, and all others that show. */
export function snapRules({ deck, ...tools }: CanvasTools, moved: ReadonlySet<string>): () => SnapRules {
  const { currentPage, editorConfig } = deck.store.getState();
  const { canvasWidth: width, canvasHeight: height } = pagePlace({ deck, ...tools });
  const others = (currentPage()?.elements ?? []).filter(
    ({ id, visible }) => visible !== false && !moved.has(id),
  );
  const stops = editorConfig.snapToGuides
    ? stopsOf([{ x: 0, y: 0, width, height }, ...others.map(getElementBounds)])
    : undefined;
  const gridSize = editorConfig.snapToGrid ? editorConfig.gridSize : undefined;
  // the page may be zoomed in the middle of a gesture
  return () => ({ stops, gridSize, reach: editorConfig.snapThreshold / deck.store.getState().zoom });
}
