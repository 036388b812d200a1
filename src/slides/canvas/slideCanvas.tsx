import { useEffect, useRef } from "react";
import { fitCanvasScale } from "#protocol/slides/appearance.ts";
import { SlidePageView } from "../elements/slidePageView.tsx";
import { useDeck, useSlideEditorStore } from "../store/deckScope.tsx";

/** The current page, as large as its place allows. */
export function SlideCanvas() {
  const { store } = useDeck();
  const presentation = useSlideEditorStore((deck) => deck.presentation);
  const page = useSlideEditorStore((deck) => deck.currentPage());
  const zoom = useSlideEditorStore((deck) => deck.zoom);
  const place = useRef<HTMLDivElement>(null);
  const { canvasWidth = 1, canvasHeight = 1 } = presentation ?? {};
  useEffect(() => {
    const fit = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect;
      store.getState().setZoom(fitCanvasScale(width, height, canvasWidth, canvasHeight));
    });
    fit.observe(place.current!);
    return () => fit.disconnect();
  }, [store, canvasWidth, canvasHeight]);

  return (
    <div ref={place} className="grid min-h-0 min-w-0 flex-1 place-items-center overflow-hidden bg-background">
      {presentation && page && (
        <div className="shadow-raised" style={{ width: canvasWidth * zoom, height: canvasHeight * zoom }}>
          <SlidePageView
            page={page}
            theme={presentation.theme}
            canvasWidth={canvasWidth}
            canvasHeight={canvasHeight}
            scale={zoom}
            mode="edit"
          />
        </div>
      )}
    </div>
  );
}
