/*
 * Draws a deck's pages as a strip of thumbnails that can be folded away, in which people walk
 * through, add, move and delete pages. PageRow owns the scrolling element and hands its ref to the
 * hooks below, which read scroll position and tile edges from the DOM. The width `step` ties
 * drawing to scrolling: page n starts at n × step, and empty space stands in for pages that aren't
 * drawn. Menu, notes, delete question and the dragged page are remembered by id, not by index.
 */
import { ChevronDown, ChevronUp, Plus } from "lucide-react";
import { type DragEvent, type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { SlidePage } from "#protocol/slides/model.ts";
import type { CollabPeer } from "#src/realtime/collabProvider.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import type { Participant } from "#src/sharing/presenceAvatars.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { useElementSize } from "#src/ui/useElementSize.ts";
import { scrollByWheel } from "#src/ui/wheel.ts";
import type { Deck } from "../../store/deck.ts";
import { editInStep } from "../../store/editInStep.ts";
import { useDeck, useSlideEditorStore } from "../../store/deckScope.tsx";
import { type DrawnPages, pageDropIndexAt, pageGapBounds } from "./dropPlaces.ts";
import { PageDeleteConfirm } from "./pageDeleteConfirm.tsx";
import { PageNotes } from "./pageNotes.tsx";
import { type PageDrag, PageThumbnail } from "./pageThumbnail.tsx";
import { usePageActions } from "./usePageActions.tsx";

export interface PageListProps {
  /**
   * Without it the row offers no dragging, no insert button and no add button, and a thumbnail
   * opens notes just where a remark exists.
   */
  canEdit: boolean;
  peers: readonly CollabPeer[];
}

const THUMB_HEIGHT = 84;
/** How wide the small copies of decks get that are far wider than a screen. */
const MAX_THUMB_WIDTH = 220;
/**
 * Both go into `step`, and GAP is the flex gap of the row as well. If thumbnails took up another
 * width than these say, the spacers and the scroll positions would drift further with each page.
 */
const [PADDING, GAP] = [6, 4];
/** How many pages are drawn beyond either edge of what shows. */
const OVERSCAN = 3;
const FOLDED = "slides:pagesFolded";

/** All pages in one row. However many there are, only those in sight are drawn. */
export function PageList({ canEdit, peers }: PageListProps) {
  const { t } = useTranslation("kivslide");
  // Anything but a stored `true` starts unfolded.
  const [isFolded, setFolded] = useState(() => readFromWindow(FOLDED) === true);
  const count = useSlideEditorStore((deck) => deck.pageCount());
  const current = useSlideEditorStore((deck) => deck.currentPageIndex);
  const fold = (folded: boolean) => {
    keepInWindow(FOLDED, folded);
    setFolded(folded);
  };
  const total = t("page.totalCount", "共 {{count}} 页", { count });

  // While folded, PageRow isn't mounted, so its scroll position, open menu and drag start afresh
  // on unfolding. The smaller of the two numbers makes an empty deck read 0 / 0 instead of 1 / 0.
  if (isFolded)
    return (
      <div className="flex h-8 shrink-0 items-center gap-1 border-t border-line px-2 text-sm text-muted">
        <IconButton size="small" label={t("page.expandList", "展开页面列表")} onClick={() => fold(false)}>
          <ChevronUp size={14} />
        </IconButton>
        <span title={total} className="tabular-nums">
          {Math.min(current + 1, count)} / {count}
        </span>
      </div>
    );
  return (
    <div className="flex shrink-0 items-center border-t border-line pl-2">
      <div className="flex w-7 shrink-0 flex-col items-center gap-1 text-xs text-faint tabular-nums">
        <IconButton size="small" label={t("page.foldList", "收起页面列表")} onClick={() => fold(true)}>
          <ChevronDown size={14} />
        </IconButton>
        <Tooltip content={total}>
          <span>{count}</span>
        </Tooltip>
      </div>
      <PageRow canEdit={canEdit} peers={peers} />
    </div>
  );
}

function PageRow({ canEdit, peers }: PageListProps) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  const presentation = useSlideEditorStore((state) => state.presentation);
  const current = useSlideEditorStore((state) => state.currentPageIndex);
  // by their ids, since others may add, move or delete pages meanwhile
  const [menu, setMenu] = useState<{ pageId: string | null; x: number; y: number } | null>(null);
  const [notesOf, setNotesOf] = useState<string | null>(null);
  const [doubtful, setDoubtful] = useState<string | null>(null);
  const row = useRef<HTMLDivElement>(null);

  const pages = presentation?.pages ?? [];
  const { canvasWidth = 16, canvasHeight = 9, theme } = presentation ?? {};
  // A 16 by 9 canvas gives 84 × 16 / 9 = 149 pixels, and a step of 149 + 12 + 4 = 165. A canvas
  // four times as wide as high would need 336 and is held at 220.
  const thumbWidth = Math.min(MAX_THUMB_WIDTH, Math.round((THUMB_HEIGHT * canvasWidth) / canvasHeight));
  const step = thumbWidth + 2 * PADDING + GAP;
  const { first, last, onScroll } = useSight(row, step, pages.length);
  useCurrentInSight(row, step, current, pages.length);

  const show = (index: number) => deck.store.getState().setCurrentPage(index);
  const openNotes = (index: number) => setNotesOf(pageIdAt(deck, index));
  // Looked up at each render: when somebody else deletes the page, this becomes -1 and the menu
  // closes rather than acting on a neighbour.
  const menuIndex = menu ? pages.findIndex(({ id }) => id === menu.pageId) : -1;
  const actions = usePageActions({ canEdit, openNotes, askToDelete: setDoubtful });
  const { drag, dragged, target, ...dropping } = usePageDrag(row, pages);
  // Switched off during a drag, so that the insert button doesn't show beside the drop mark.
  const { gap, ...pointing } = useGapAtPointer(row, pages.length, canEdit && dragged === null);
  const peopleOn = peopleByPage(peers);

  const readKey = (event: KeyboardEvent<HTMLElement>) => {
    // Keys also bubble up from other controls in the row, such as the add button; those keep their
    // usual meaning.
    if (!(event.target as Element).matches("[data-page-button]")) return;
    const next = pageByKey(event, current, pages.length);
    // Moving between pages comes first, and what is left goes to the page actions. The browser's
    // own handling is stopped just when one of the two has used the key, so Tab, for instance,
    // still works if no action takes it.
    if (next === undefined) {
      if (actions.runKey(event, current)) event.preventDefault();
      return;
    }
    event.preventDefault();
    show(next);
  };
  useFocusOnCurrent(row, current);

  // A target is a gap, from 0 to the number of pages, and is marked on the page behind it. The
  // last gap has no such page: with 5 pages, target 5 is marked "after" page 4.
  const positionOf = (index: number) =>
    target === index ? "before" : target === pages.length && index === pages.length - 1 ? "after" : undefined;
  return (
    <>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys belong to the pages in it */}
      <div
        role="group"
        ref={row}
        aria-label={t("page.title", "页面")}
        className="relative min-w-0 flex-1 overflow-x-auto overflow-y-hidden py-2.5 [overflow-anchor:none] [scrollbar-width:thin]"
        onScroll={onScroll}
        onWheel={scrollByWheel}
        onKeyDown={readKey}
        {...(canEdit && { ...dropping, ...pointing })}
      >
        <div className="flex items-center" style={{ gap: GAP, paddingLeft: first * step }}>
          {theme &&
            pages.slice(first, last + 1).map((page, at) => (
              <PageThumbnail
                key={page.id}
                page={page}
                theme={theme}
                index={first + at}
                isActive={first + at === current}
                canvasWidth={canvasWidth}
                canvasHeight={canvasHeight}
                thumbWidth={thumbWidth}
                hasRemark={Boolean(page.remark)}
                onClick={show}
                onRemarkClick={canEdit || page.remark ? openNotes : undefined}
                onContextMenu={(index, event) => {
                  event.preventDefault();
                  // The page becomes the current one first, so the menu opens for the page that
                  // shows.
                  show(index);
                  setMenu({ pageId: pageIdAt(deck, index), x: event.clientX, y: event.clientY });
                }}
                drag={canEdit ? drag : undefined}
                dragOverPosition={positionOf(first + at)}
                isDragging={dragged === first + at}
                people={peopleOn.get(page.id)}
              />
            ))}
          <div className="shrink-0" style={{ width: Math.max(0, pages.length - 1 - last) * step }} />
          {canEdit && (
            <Tooltip
              content={
                pages.length > 0
                  ? t("page.addAfterCurrent", "在当前页后添加新页")
                  : t("page.addFirst", "新建第一页")
              }
            >
              <button
                type="button"
                aria-label={t("page.addSlide", "添加幻灯片")}
                className="mr-2 flex w-8 shrink-0 items-center justify-center rounded-control border border-dashed border-line-strong text-muted hover:bg-hover hover:text-foreground"
                style={{ height: THUMB_HEIGHT }}
                onClick={() => actions.addAfter(pages.length > 0 ? current : -1)}
              >
                <Plus size={16} />
              </button>
            </Tooltip>
          )}
        </div>
        {gap && (
          <Tooltip content={t("page.insertHere", "在此插入幻灯片")}>
            <button
              type="button"
              tabIndex={-1}
              aria-label={t("page.insertHere", "在此插入幻灯片")}
              className="absolute top-1/2 flex size-5 -translate-1/2 items-center justify-center rounded-full bg-foreground text-background shadow-raised"
              style={{ left: gap.left }}
              onClick={() => actions.addAfter(gap.index - 1)}
            >
              <Plus size={14} />
            </button>
          </Tooltip>
        )}
      </div>
      <ContextMenu open={menuIndex >= 0} anchorPosition={menu} onClose={() => setMenu(null)}>
        {menuIndex >= 0 && <ContextMenuEntries entries={actions.entriesFor(menuIndex)} />}
      </ContextMenu>
      <PageNotes pageId={notesOf} canEdit={canEdit} row={row} onClose={() => setNotesOf(null)} />
      <PageDeleteConfirm pageId={doubtful} onClose={() => setDoubtful(null)} />
    </>
  );
}

/**
 * Reads the store at the moment of the call, not the state of the last render; null if there is no
 * page at that index.
 */
const pageIdAt = (deck: Deck, index: number) => deck.store.getState().presentation?.pages[index]?.id ?? null;

// ---- What is drawn

type Row = React.RefObject<HTMLDivElement | null>;

/** The first and the last page to draw. */
function useSight(row: Row, step: number, count: number) {
  const { width } = useElementSize(row);
  const [scrolled, setScrolled] = useState(0);
  // `scrolled` may be stale after pages were deleted, hence the cap at the last page. With 40
  // pages, a step of 165, a width of 800 and 10 pages scrolled past, first is 10 - 3 = 7 and last
  // is 10 + 5 + 3 = 18. With no pages, first is 0 and last is -1, which draws nothing.
  const first = Math.max(0, Math.min(count - 1, scrolled) - OVERSCAN);
  const last = Math.min(count - 1, scrolled + Math.ceil(width / step) + OVERSCAN);
  // a whole page at a time: in between nothing has to be drawn
  const onScroll = () => setScrolled(Math.floor((row.current?.scrollLeft ?? 0) / step));
  return { first, last, onScroll };
}

/** Scrolls no further than needed, and only when the person's page has changed. */
function useCurrentInSight(row: Row, step: number, current: number, count: number) {
  // Runs before the browser paints, and again when the step or the number of pages changes.
  useLayoutEffect(() => {
    const box = row.current;
    if (!box) return;
    const left = current * step;
    // The page is in full view while scrollLeft lies between `right` and `left`. For page 10 with
    // a step of 165 and a box of 800 that is 1015 to 1650. From 2000 the row scrolls to 1567.5,
    // from 500 to 1097.5: half a step extra lets the neighbour peek in.
    const right = left + step - box.clientWidth;
    if (box.scrollLeft > left) box.scrollTo({ left: left - step / 2 });
    else if (box.scrollLeft < right) box.scrollTo({ left: right + step / 2 });
  }, [row, step, current, count]);
}

/** Whoever walks through the pages by the keys is on the page that shows. */
function useFocusOnCurrent(row: Row, current: number) {
  useEffect(() => {
    const buttons = row.current?.querySelectorAll<HTMLElement>("[data-page-button]") ?? [];
    // Focus moves just when it is already on a page button; otherwise a page change would pull it
    // out of whatever the person is typing in. Scrolling is left to useCurrentInSight, hence
    // preventScroll.
    if (![...buttons].some((button) => button === document.activeElement)) return;
    row.current
      ?.querySelector<HTMLElement>("[data-page-button][aria-current]")
      ?.focus({ preventScroll: true });
  }, [row, current]);
}

function pageByKey({ key, altKey, ctrlKey, metaKey }: KeyboardEvent, current: number, count: number) {
  // Combinations with these modifiers are left to the page actions.
  if (altKey || ctrlKey || metaKey) return undefined;
  const next = {
    ArrowLeft: current - 1,
    ArrowUp: current - 1,
    ArrowRight: current + 1,
    ArrowDown: current + 1,
    Home: 0,
    End: count - 1,
  }[key];
  // Held within the row, so an arrow key at either end answers the same page and still counts as
  // used. Other keys answer undefined.
  return next === undefined ? undefined : Math.max(0, Math.min(count - 1, next));
}

function peopleByPage(peers: readonly CollabPeer[]): Map<string, Participant[]> {
  const people = new Map<string, Participant[]>();
  for (const { user, cursor } of peers) {
    // The cursor's shape isn't known here, so the page id is read as optional; peers without one
    // appear on no thumbnail.
    const { pageId } = (cursor ?? {}) as { pageId?: SlidePage["id"] };
    if (pageId) people.set(pageId, [...(people.get(pageId) ?? []), user]);
  }
  return people;
}

// ---- Between the pages

/** Measured are the pictures, so that the space around them counts as the gap. */
const drawnPages = (row: Row): DrawnPages =>
  new Map(
    [...(row.current?.querySelectorAll<HTMLElement>("[data-page-index]") ?? [])].map((tile) => [
      Number(tile.dataset["pageIndex"]),
      tile.firstElementChild!,
    ]),
  );

/**
 * Keeps the dragged page by id and the drop target as a gap index. Thumbnails report drags over
 * themselves through `drag`, while the row's own handlers cover the space between them; both end
 * in `over` and `drop`.
 */
function usePageDrag(row: Row, pages: readonly SlidePage[]) {
  const deck = useDeck();
  const [draggedId, setDragged] = useState<string | null>(null);
  const place = pages.findIndex(({ id }) => id === draggedId);
  // Null also when somebody deletes the page during the drag, and then `over` and `drop` do
  // nothing.
  const dragged = place < 0 ? null : place;
  const [target, setTarget] = useState<number | null>(null);
  const end = () => {
    setDragged(null);
    setTarget(null);
  };
  const over = (event: DragEvent, index: number | undefined) => {
    // Drags that didn't start on a page, such as files, pass through untouched.
    if (dragged === null || index === undefined) return;
    // Browsers allow a drop just where dragover is cancelled. Stopping the event keeps the row
    // from working out a second target after a thumbnail has set one.
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = "move";
    setTarget(index);
  };
  const drop = (event: DragEvent) => {
    if (dragged === null) return;
    event.preventDefault();
    event.stopPropagation();
    // Taking the page out moves later gaps down by one: page 1 dropped at gap 3 ends up at index
    // 2. Gaps 1 and 2 both lead back to index 1, so nothing is edited.
    const to = target !== null && target > dragged ? target - 1 : target;
    if (to !== null && to !== dragged) editInStep(deck, ({ reorderPages }) => reorderPages(dragged, to));
    end();
  };
  const drag: PageDrag = {
    onStart: (index) => setDragged(pageIdAt(deck, index)),
    onOver(event, index) {
      const { left, width } = event.currentTarget.getBoundingClientRect();
      // The left half of a thumbnail means the gap before it, the right half the gap behind it.
      over(event, event.clientX < left + width / 2 ? index : index + 1);
    },
    onDrop: drop,
    onEnd: end,
  };
  return {
    drag,
    dragged,
    /** The place that the dragged page would get in front of. */
    target: dragged === null || target === dragged || target === dragged + 1 ? null : target,
    onDragOver: (event: DragEvent) => {
      const box = row.current?.getBoundingClientRect();
      if (box) over(event, pageDropIndexAt(event.clientX, box, drawnPages(row), pages.length));
    },
    onDrop: drop,
  };
}

/** Between which pages the pointer rests, and where that is in the row. */
function useGapAtPointer(row: Row, count: number, isEnabled: boolean) {
  const [gap, setGap] = useState<{ index: number; left: number } | null>(null);
  const find = (x: number) => {
    const box = row.current?.getBoundingClientRect();
    if (!isEnabled || !box) return setGap(null);
    const drawn = drawnPages(row);
    const index = pageDropIndexAt(x, box, drawn, count);
    // behind the last page there is a button of its own
    if (index === undefined || index >= count) return setGap(null);
    // Bounds are sure to exist, since pageDropIndexAt has just found this index with the same
    // arguments.
    const { gapStart, gapEnd } = pageGapBounds(index, box, drawn, count)!;
    // Within the same gap the state stays as it is, which spares a render at each pointer move.
    if (gap?.index === index) return undefined;
    // Turns window pixels into a place in the scrolled content, in which the button is positioned.
    // A gap from 310 to 320 in a box that starts at 50 and is scrolled by 400 gives 315 - 50 + 400
    // = 665.
    return setGap({ index, left: (gapStart + gapEnd) / 2 - box.left + row.current!.scrollLeft });
  };
  // The stored gap may outlast the switch to disabled, so it is hidden here as well.
  return {
    gap: isEnabled ? gap : null,
    onPointerMove: ({ clientX }: React.PointerEvent) => find(clientX),
    onPointerLeave: () => setGap(null),
  };
}
