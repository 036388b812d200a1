import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { fitCanvasScale } from "#protocol/slides/appearance.ts";
import type { Presentation, SlidePage } from "#protocol/slides/model.ts";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { isFocusLost } from "#src/ui/focus.ts";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { useElementSize } from "#src/ui/useElementSize.ts";
import { PictureUpload, type UploadPicture } from "../elements/assets.ts";
import { SlidePageView } from "../elements/slidePageView.tsx";
import { preloadWriting } from "../elements/writing.ts";
import { markDeckUsed, useDeck, useSlideEditorStore } from "../store/deckScope.tsx";
import { CanvasContext, canvasToolsOf, originOf, panAsScrolled, useCanvasLive } from "./canvasTools.ts";
import { copySelection, useSlidePaste } from "./clipboard/useSlidePaste.ts";
import { redrawnOf } from "./gestures/showDrafts.ts";
import { useCanvasMouse } from "./gestures/useCanvasMouse.ts";
import { useMarqueeSelection } from "./gestures/useMarqueeSelection.ts";
import type { SlideImageErrorHandler } from "./images/insertImages.ts";
import { useImageFileDrop } from "./images/useImageFileDrop.ts";
import { useCanvasKeys } from "./keys/useCanvasKeys.ts";
import { useTabThroughElements } from "./keys/useTabThroughElements.ts";
import { CanvasContextMenu, type CanvasMenuState } from "./menu/canvasContextMenu.tsx";
import { ArrivingImages } from "./overlay/arrivingImages.tsx";
import { GuideLines } from "./overlay/guideLines.tsx";
import { Marquee } from "./overlay/marquee.tsx";
import { RemotePeerSelections } from "./overlay/remotePeerSelections.tsx";
import { SelectionFrame } from "./overlay/selectionFrame.tsx";
import { SelectionWords } from "./overlay/selectionWords.tsx";
import type { SlidePeer } from "./peers.ts";
import { useCaretInSight } from "./useCaretInSight.ts";
import { ZoomMenu } from "./zoomMenu.tsx";

export interface SlideCanvasProps {
  /**
   * Whether nothing can be chosen or changed. The canvas has its own buttons for the zoom then, since there is no
   * sidebar.
   */
  isReadOnly?: boolean;
  peers?: readonly SlidePeer[];
  /** Answers the stored file's address. Where it fails, the picture stays with the deck as data until later. */
  onUploadImage?: UploadPicture;
  onImageError?: SlideImageErrorHandler;
  /** More for the menu of what is selected, such as adding it to a conversation. */
  menuEntries?: (elementIds: readonly string[]) => readonly MenuEntry[];
}

const NOBODY: readonly SlidePeer[] = [];
const CLOSED: CanvasMenuState = { visible: false, x: 0, y: 0 };

/**
 * The current page, to work on. All presses on it are the canvas's: it finds out which element lies there. What shall get
 * them itself carries `data-canvas-ui`, or lies in the element in which somebody writes.
 */
export function SlideCanvas({
  isReadOnly = false,
  peers = NOBODY,
  onUploadImage,
  onImageError,
  menuEntries,
}: SlideCanvasProps) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  const presentation = useSlideEditorStore((state) => state.presentation);
  const page = useSlideEditorStore((state) => state.currentPage());
  const pageNumber = useSlideEditorStore((state) => state.currentPageIndex + 1);
  const zoom = useSlideEditorStore((state) => state.zoom);
  const panX = useSlideEditorStore((state) => state.panX);
  const panY = useSlideEditorStore((state) => state.panY);
  const viewport = useRef<HTMLDivElement>(null);
  const tools = canvasToolsOf(deck);
  const [menu, setMenu] = useState(CLOSED);
  const room = useElementSize(viewport);
  const { canvasWidth = 1, canvasHeight = 1 } = presentation ?? {};
  useFit(room, canvasWidth, canvasHeight);

  useEffect(() => {
    if (isReadOnly) return undefined;
    preloadWriting();
    // who was writing when the right to was taken away is still at the page
    return () => void (isFocusLost() && viewport.current?.focus({ preventScroll: true }));
  }, [isReadOnly]);
  const marquee = useMarqueeSelection();
  useEffect(() => tools.live.setState({ peers }), [tools, peers]);
  useCanvasMouse(tools, viewport, { isReadOnly, marquee, openMenu: setMenu });
  useCanvasKeys(tools, isReadOnly);
  useTabThroughElements(tools, viewport, isReadOnly);
  useCaretInSight(tools);
  const images = { onUploadImage, onError: onImageError };
  const { paste } = useSlidePaste(tools, { isReadOnly, ...images });
  const { isDragOver } = useImageFileDrop(viewport, { tools, isEnabled: !isReadOnly, ...images });

  const canvasRole = isReadOnly ? undefined : "application";
  const { x, y } = originOf({ canvasWidth, canvasHeight, zoom, panX, panY }, room);
  return (
    <CanvasContext value={tools}>
      {/* Screen readers leave their keys to an application. Some notice only what takes the focus within one. */}
      <div role={canvasRole} className="contents">
        {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keyboard moves what is selected */}
        <div
          ref={(element) => {
            viewport.current = element;
            tools.attach(element);
          }}
          role={canvasRole ?? "group"}
          // whoever comes by keyboard begins here
          data-work=""
          aria-label={t("canvas.page", "第 {{index}} 页", { index: pageNumber })}
          {...(!isReadOnly && {
            "aria-description": t("canvas.keys", "按 Tab 选择元素，按 Enter 输入文字，按 Esc 结束"),
          })}
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
          tabIndex={0}
          onFocus={() => markDeckUsed(deck)}
          onScroll={() => panAsScrolled(tools)}
          className={cx(
            "group/canvas relative min-h-0 min-w-0 flex-1 overflow-hidden bg-sunken outline-none select-none",
            "not-data-pressed:not-data-quiet-focus:focus-visible:inset-ring-2 inset-ring-ring data-panning:cursor-grab data-panning:**:cursor-grab!",
          )}
        >
          {presentation && page ? (
            <div className="absolute top-0 left-0" style={{ translate: `${x}px ${y}px` }}>
              <div
                data-canvas-page=""
                className="outline outline-line"
                style={{ width: canvasWidth * zoom, height: canvasHeight * zoom }}
              >
                <PictureUpload value={onUploadImage}>
                  {/* what can't be drawn may be undone or deleted, and the other pages stay at hand */}
                  <ErrorBoundary resetKeys={[page]} fallback={<Undrawable />}>
                    <DrawnPage presentation={presentation} page={page} zoom={zoom} />
                  </ErrorBoundary>
                </PictureUpload>
              </div>
              <div className="pointer-events-none absolute inset-0">
                <ArrivingImages />
                <GuideLines />
                <RemotePeerSelections peers={peers} currentPageId={page.id} elements={page.elements} />
                {!isReadOnly && <SelectionFrame />}
              </div>
            </div>
          ) : (
            <EmptyState className="h-full" icon="file" title={t("canvas.noData", "暂无幻灯片数据")} />
          )}
          {!isReadOnly && <SelectionWords />}
          <Marquee rect={marquee.selectionRect} />
          {isDragOver && (
            <div className="pointer-events-none absolute inset-2 z-10 grid place-items-center rounded-card border-2 border-dashed border-mark bg-raised/80 text-lg">
              {t("canvas.dropImage", "释放以插入图片")}
            </div>
          )}
          {isReadOnly && (
            <ZoomMenu
              zoom={zoom}
              onZoomChange={(next) => deck.store.getState().setZoom(next)}
              onFit={() => deck.store.getState().zoomToFit()}
              t={t}
            />
          )}
        </div>
      </div>
      <CanvasContextMenu
        state={menu}
        onClose={() => setMenu(CLOSED)}
        onCopy={(how) => copySelection(tools, how)}
        onPaste={() => void paste()}
        {...(menuEntries && { more: menuEntries })}
      />
    </CanvasContext>
  );
}

/** The whole page stays in sight, until the person zooms or moves it. */
function useFit(room: { width: number; height: number }, canvasWidth: number, canvasHeight: number): void {
  const { store } = useDeck();
  const isFitted = useSlideEditorStore((deck) => deck.isFitted);
  // a deck that takes the place of another one begins at 100 %
  const zoom = useSlideEditorStore((deck) => deck.zoom);
  useLayoutEffect(() => {
    if (isFitted && room.width > 0)
      store.setState({ zoom: fitCanvasScale(room.width, room.height, canvasWidth, canvasHeight) });
  }, [store, isFitted, zoom, room, canvasWidth, canvasHeight]);
}

function Undrawable() {
  const { t } = useTranslation("common");
  return (
    <EmptyState className="h-full justify-center" icon="file" title={t("errorBoundary.message")} size="lg" />
  );
}

interface DrawnPageProps {
  presentation: Presentation;
  page: SlidePage;
  zoom: number;
}

/** Alone in following a gesture, so that the rest of the canvas rests. */
function DrawnPage({ presentation, page, zoom }: DrawnPageProps) {
  const { theme, canvasWidth, canvasHeight } = presentation;
  const elements = useCanvasLive(({ drafts }) => drafts);
  const drawn = redrawnOf(page.elements, elements);
  const { showGrid, gridSize } = useSlideEditorStore((deck) => deck.editorConfig);
  return (
    <SlidePageView
      page={drawn === page.elements ? page : { ...page, elements: drawn }}
      theme={theme}
      canvasWidth={canvasWidth}
      canvasHeight={canvasHeight}
      scale={zoom}
      mode="edit"
      showGrid={showGrid}
      gridSize={gridSize}
    />
  );
}
