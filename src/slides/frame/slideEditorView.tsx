import { type CSSProperties, type ReactNode, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { Presentation } from "#protocol/slides/model.ts";
import type { CollabPeer } from "#src/realtime/collabProvider.ts";
import { holdTab } from "#src/shell/heldTabs.ts";
import { cx } from "#src/ui/className.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { PanelErrorBoundary } from "#src/ui/panelErrorBoundary.tsx";
import { useElementSize } from "#src/ui/useElementSize.ts";
import type { SlidePeer } from "../canvas/peers.ts";
import { SlideCanvas, type SlideCanvasProps } from "../canvas/slideCanvas.tsx";
import { useDeckFonts } from "../fonts/useDeckFonts.ts";
import { useDeck, useSlideEditorStore } from "../store/deckScope.tsx";
import type { SlideShowProps } from "../show/slideShow.tsx";
import { PageList } from "./pages/pageList.tsx";
import { SlideSidebar } from "./sidebar/slideSidebar.tsx";
import { SlideEditorHeader } from "./slideEditorHeader.tsx";

export interface SlideEditorViewProps extends Pick<
  SlideCanvasProps,
  "onUploadImage" | "onImageError" | "menuEntries"
> {
  /** Takes the place of what the deck shows. Left out where a live document fills the deck. */
  data?: Presentation;
  /** Told once a frame what the person has changed; from then on it counts as saved. */
  onChange?: (presentation: Presentation) => void;
  /** Whether the person may change the deck. Others see pages and notes, and nothing to change them with. */
  canEdit?: boolean;
  /** Stands at the right end of the bar. */
  topBarActions?: ReactNode;
  /** Lies over the canvas, where the panel covers it in a narrow pane. */
  overCanvas?: ReactNode;
  /** The others who have the deck open. */
  remotePeers?: readonly CollabPeer[];
  /** Options of the show, such as the screen on which it appears. */
  fullscreenOptions?: FullscreenOptions;
  /** Stays open as long as the deck is shown, whoever deletes it meanwhile. */
  tabKey?: string;
  className?: string;
  style?: CSSProperties;
}

const SlideShow = late(async () => ({ default: (await import("../show/slideShow.tsx")).SlideShow }));

/** Styles what stands in the place of a low part that failed: it takes no more room than it needs. */
const LOW = "h-auto shrink-0";

/** The width below which the panel lies over the page. */
const ROOM_FOR_PANEL_PX = 760;

/** The bar, the page with all pages in a row below it, and what changes them at the right. */
export function SlideEditorView({
  data,
  onChange,
  canEdit = true,
  topBarActions,
  overCanvas,
  remotePeers = [],
  fullscreenOptions,
  tabKey,
  className,
  style,
  ...canvas
}: SlideEditorViewProps) {
  const { t } = useTranslation("kivslide");
  const { store, history } = useDeck();
  useEffect(() => {
    if (!data || data === store.getState().presentation) return;
    store.getState().setPresentation(data);
    history.getState().clear();
  }, [data, store, history]);
  useChangeReports(onChange);
  const fontStyle = useDeckFonts();
  const frame = useRef<HTMLDivElement>(null);
  const { width } = useElementSize(frame);
  const isNarrow = width < ROOM_FOR_PANEL_PX;
  const [show, setShow] = useState<Pick<SlideShowProps, "startIndex" | "speakerWindow">>();

  return (
    <div
      ref={frame}
      style={{ ...fontStyle, ...style }}
      className={cx("slide-editor-container flex min-h-0 min-w-0 flex-1 flex-col bg-surface", className)}
    >
      <PanelErrorBoundary name="topbar" displayName={t("frame.topBar", "顶部栏")} className={LOW}>
        <SlideEditorHeader
          actions={topBarActions}
          canEdit={canEdit}
          onStartShow={(fromBeginning, speakerWindow) =>
            setShow({
              startIndex: fromBeginning ? undefined : store.getState().currentPageIndex,
              speakerWindow,
            })
          }
        />
      </PanelErrorBoundary>
      <div className="relative flex min-h-0 flex-1 border-t border-line">
        <div className="relative flex min-w-0 flex-1 flex-col">
          {overCanvas}
          <PanelErrorBoundary name="canvas" displayName={t("tab.slide")}>
            <SlideCanvas {...canvas} isReadOnly={!canEdit} peers={remotePeers.flatMap(toSlidePeer)} />
          </PanelErrorBoundary>
          <PanelErrorBoundary name="page-list" displayName={t("page.title")} className={LOW}>
            <PageList canEdit={canEdit} peers={remotePeers} />
          </PanelErrorBoundary>
        </div>
        {canEdit && width > 0 && (
          <PanelErrorBoundary
            name="sidebar"
            displayName={t("tab.properties")}
            className="w-66 shrink-0 border-l border-line"
          >
            {/* a pane that gets narrow folds it */}
            <SlideSidebar key={String(isNarrow)} {...canvas} isNarrow={isNarrow} />
          </PanelErrorBoundary>
        )}
      </div>
      {show && (
        <DeckShow
          {...show}
          tabKey={tabKey}
          fullscreenOptions={fullscreenOptions}
          style={fontStyle}
          onEnd={() => setShow(undefined)}
        />
      )}
    </div>
  );
}

/** The show of a deck. Draws the editor no more often than without it. */
function DeckShow({
  tabKey,
  ...props
}: Omit<SlideShowProps, "presentation"> & { tabKey: string | undefined }) {
  const presentation = useSlideEditorStore((deck) => deck.presentation);
  useEffect(() => (tabKey ? holdTab(tabKey) : undefined), [tabKey]);
  return <LateParts>{presentation && <SlideShow {...props} presentation={presentation} />}</LateParts>;
}

/** However much happens within a frame, there is one report of it. */
function useChangeReports(onChange: ((presentation: Presentation) => void) | undefined) {
  const { store } = useDeck();
  const report = useRef(onChange);
  useEffect(() => {
    report.current = onChange;
  });
  const isAsked = onChange !== undefined;
  useEffect(() => {
    if (!isAsked) return undefined;
    let frame = 0;
    const schedule = () => {
      cancelAnimationFrame(frame);
      const { isDirty } = store.getState();
      if (!isDirty) return;
      frame = requestAnimationFrame(() => {
        const { presentation, markClean } = store.getState();
        if (!presentation) return;
        report.current?.(presentation);
        markClean();
      });
    };
    schedule();
    const end = store.subscribe(({ presentation }, before) => {
      if (presentation !== before.presentation) schedule();
    });
    return () => {
      end();
      cancelAnimationFrame(frame);
    };
  }, [store, isAsked]);
}

/** A person who edits the deck, too. Where somebody is, they tell themselves; whoever has just come hasn't yet. */
function toSlidePeer({ user, cursor }: CollabPeer): SlidePeer[] {
  const { pageId, elementIds, editing, cell, notes } = (cursor ?? {}) as Partial<SlidePeer>;
  if (typeof pageId !== "string") return [];
  return [
    {
      userId: user.id,
      userName: user.name,
      userColor: user.color,
      userType: user.type === "agent" ? "agent" : "user",
      pageId,
      elementIds: Array.isArray(elementIds) ? elementIds : [],
      ...(typeof editing === "string" && { editing }),
      ...(typeof cell === "string" && { cell }),
      ...(typeof notes === "string" && { notes }),
    },
  ];
}
