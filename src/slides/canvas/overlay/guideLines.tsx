/*
 * Draws each alignment guide as a line one pixel thick, upright for axis x and level otherwise,
 * scaled by the zoom.
 */
import { useSlideEditorStore } from "../../store/deckScope.tsx";
import { useCanvasLive } from "../canvasTools.ts";

/** Lines that show with what the moved elements are aligned. */
export function GuideLines() {
  const guides = useCanvasLive((live) => live.guides);
  const zoom = useSlideEditorStore((deck) => deck.zoom);
  return guides.map(({ axis, at, from, to }) => {
    const length = (to - from) * zoom;
    // Rounding puts the thin line on a whole pixel: 101 at zoom 0.5 gives 50.5, so 51.
    const [place, begin] = [Math.round(at * zoom), from * zoom];
    return (
      <div
        key={`${axis} ${at}`}
        data-testid="slide-guide"
        className="absolute bg-mark"
        style={
          axis === "x"
            ? { left: place, top: begin, width: 1, height: length }
            : { left: begin, top: place, width: length, height: 1 }
        }
      />
    );
  });
}
