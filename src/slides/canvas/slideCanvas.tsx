import { useEffect, useRef } from "react";
import { fitCanvasScale } from "#protocol/slides/appearance.ts";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { SlidePageView } from "../elements/slidePageView.tsx";
import { useDeck, useSlideEditorStore } from "../store/deckScope.tsx";
import type { SlidePeer } from "./peers.ts";

export interface SlideCanvasProps {
  /** Nothing can be chosen or changed. The canvas has its own buttons for the zoom then, since there is no sidebar. */
  isReadOnly?: boolean;
  peers?: readonly SlidePeer[];
  /** Answers the stored file's address. Where it fails, the picture stays with the deck as data until later. */
  onUploadImage?: (file: File) => Promise<string>;
  onImageError?: SlideImageErrorHandler;
  /** More for the menu of what is selected, such as adding it to a conversation. */
  menuEntries?: (elementIds: readonly string[]) => readonly MenuEntry[];
}

/** "validation" with the reason, "upload" when a picture waits for its upload, "load" when it can't be shown. */
export type SlideImageErrorHandler = (kind: "validation" | "upload" | "load", detail: string) => void;

/**
 * The current page, to work on. All presses on it are the canvas's: it finds out which element lies there. What shall get
 * them itself carries `data-canvas-ui`, or lies in the element in which somebody writes.
 */
export function SlideCanvas(_props: SlideCanvasProps) {
  const { store } = useDeck();
  const presentation = useSlideEditorStore((deck) => deck.presentation);
  const page = useSlideEditorStore((deck) => deck.currentPage());
  const zoom = useSlideEditorStore((deck) => deck.zoom);
  const isFitted = useSlideEditorStore((deck) => deck.isFitted);
  const place = useRef<HTMLDivElement>(null);
  const { canvasWidth = 1, canvasHeight = 1 } = presentation ?? {};
  useEffect(() => {
    if (!isFitted) return undefined;
    const fit = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect;
      store.setState({ zoom: fitCanvasScale(width, height, canvasWidth, canvasHeight) });
    });
    fit.observe(place.current!);
    return () => fit.disconnect();
  }, [store, isFitted, canvasWidth, canvasHeight]);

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
