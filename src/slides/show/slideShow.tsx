/*
 * Plays a deck over the whole window, and on the full screen where the browser allows it. One
 * state, `place`, says which page shows, how many of its steps have begun and what is going on.
 * Keys, presses, buttons, links, the speaker's view and a timer all replace it by way of
 * `flow.ts`, and the mounted pages and their styles are worked out from it. The hooks at the end
 * look after the full screen, the idle pointer and a callback that stays the same.
 */
import { ChevronLeft, ChevronRight, X } from "lucide-react";
import {
  type CSSProperties,
  use,
  useDeferredValue,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { useTranslation } from "react-i18next";
import { normalizeWebLinkUrl } from "#protocol/slides/links.ts";
import type { ElementLink, Presentation, SlidePage } from "#protocol/slides/model.ts";
import { rememberFocus } from "#src/ui/focus.ts";
import { LinkContext } from "#src/ui/linkContext.ts";
import { useElementSize } from "#src/ui/useElementSize.ts";
import {
  followOn,
  goBack,
  goOn,
  goTo,
  goToEnd,
  lengthOfMoment,
  pageAfter,
  pageIndexOf,
  type ShowPlace,
  startShow,
  stepsOf,
} from "./flow.ts";
import { loadPictures } from "./loadPictures.ts";
import { getPageTransitionStyle } from "./pageTransition.ts";
import { resolvePageTarget } from "./pageTarget.ts";
import { keepFocus, type ShowCommand, useShowKeys } from "./showKeys.ts";
import { SpeakerView } from "./speakerView.tsx";
import { ShowPage } from "./showPage.tsx";
import { SlideshowEndScreen, SlideshowHintBar } from "./showScreens.tsx";
import { useScreenStaysOn } from "./useScreenStaysOn.ts";
import { CONTROLS_LEAVE_MS, SHOW_COLORS } from "./values.ts";
import "./show.css";

export interface SlideShowProps {
  /** What others change meanwhile shows at once. */
  presentation: Presentation;
  /** The page to begin with. Without it, the first one that isn't hidden. */
  startIndex?: number | undefined;
  /**
   * Called on Escape, by the exit buttons, by a press after the last page and when the full screen
   * is left.
   */
  onEnd: () => void;
  fullscreenOptions?: FullscreenOptions | undefined;
  /** Where the speaker reads the notes, on another screen than the show. */
  speakerWindow?: Window | undefined;
  /** The fonts of the deck. */
  style?: CSSProperties;
}

/**
 * Spread after the deck's own style, so these values win. The cast is needed because the style
 * type has no custom properties.
 */
const COLORS = {
  "--show-backdrop": SHOW_COLORS.backdrop,
  "--show-foreground": SHOW_COLORS.foreground,
  "--show-bright": SHOW_COLORS.overlay.bright,
  "--show-faint": SHOW_COLORS.overlay.faint,
  "--show-dark": SHOW_COLORS.overlay.dark,
} as CSSProperties;

/**
 * Before the first deferred render: no page has a negative index, so it can't be mistaken for one.
 */
const NOWHERE = -1;

/** The deck on the whole screen, page after page. */
export function SlideShow({
  presentation,
  startIndex,
  onEnd,
  fullscreenOptions,
  speakerWindow,
  style,
}: SlideShowProps) {
  const { t } = useTranslation("kivslide");
  const { pages, theme, canvasWidth, canvasHeight } = presentation;
  // `startIndex` counts only at mount; a later change of it doesn't move the show.
  const [place, setPlace] = useState(() => startShow(pages, startIndex));
  const screen = useRef<HTMLDivElement>(null);
  const size = useElementSize(screen);
  // a page with much on it comes a moment after the dark screen, and no frame waits for all of it
  const hasRoom = useDeferredValue(size.width > 0, false);
  const [isIdle, wake] = useIdle();
  useScreenStaysOn();
  // Reads the pages without depending on them: the pictures are fetched once at the start, not
  // after each edit of the deck.
  const loadAhead = useEffectEvent(() => loadPictures(pages));
  useEffect(() => loadAhead(), []);
  const openLink = use(LinkContext);
  // Becomes undefined when the speaker's view closes. From then on a press goes on instead of
  // filling the screen, and keys are heard in this window only.
  const [speaker, setSpeaker] = useState(speakerWindow);
  // beside the speaker's window it is still on its way to the other screen
  const fullscreen = useFullscreen(screen, fullscreenOptions, { waits: speakerWindow !== undefined, onEnd });
  useEffect(() => () => speakerWindow?.close(), [speakerWindow]);

  // The timer hands over the place it was set for. If a press has replaced that meanwhile, the
  // objects differ and nothing follows, so a late timer can't skip a step. This needs places to be
  // replaced, never changed in place.
  const follow = useEffectEvent((over: ShowPlace) =>
    setPlace((now) => (now === over ? followOn(pages, now) : now)),
  );
  const length = lengthOfMoment(pages, place);
  // Without a length the moment waits for a press. `place` has to be a dependency too: of two
  // steps of 100 ms each, the second would otherwise get no timer.
  useEffect(() => {
    if (length === undefined) return undefined;
    const timer = setTimeout(() => follow(place), length);
    return () => clearTimeout(timer);
  }, [place, length]);

  // Each command starts from the latest place, not the drawn one, so two quick presses count as
  // two.
  const commands: Record<ShowCommand, () => void> = {
    next: () => setPlace((now) => goOn(pages, now)),
    prev: () => setPlace((now) => goBack(pages, now)),
    first: () => setPlace((now) => goToEnd(pages, now, "first")),
    last: () => setPlace((now) => goToEnd(pages, now, "last")),
    end: onEnd,
  };
  useShowKeys((command) => commands[command](), speaker);
  // Pages and elements are memoized, and a new function at each render would draw them all again.
  const activate = useStable((link: ElementLink) => {
    if (link.type === "slide") {
      const index = resolvePageTarget(link.target, pages);
      // 0 is the first page, so only undefined means that the link names none; then nothing
      // happens.
      if (index !== undefined) setPlace((now) => goTo(pages, now, index));
      return;
    }
    const address = normalizeWebLinkUrl(link.target);
    if (address) openLink(address, true);
  });

  const at = pageIndexOf(pages, place);
  // Keeps the index of the first render for the whole show, to tell whether the speaker has gone
  // on yet.
  const [first] = useState(at);
  const isEnded = place.moment === "ended";
  // Stays -1 when nothing leaves, or when the leaving page was deleted during the change; the
  // current page then stands without a motion.
  const leaving = place.leaving ? pages.findIndex(({ id }) => id === place.leaving?.pageId) : -1;
  // its neighbours are laid out already when their turn comes, but none keeps the page itself waiting
  const around = useDeferredValue(at, NOWHERE);
  const neighbours = around === NOWHERE ? [] : [around - 1, pageAfter(pages, around)];
  // With page 2 coming in after page 1 and none hidden, [2, 1, 1, 3] becomes [1, 2, 3]. The filter
  // drops indexes outside the deck, such as -1 before the first page. Deck order with page ids as
  // keys lets mounted pages stay where they are.
  const mounted = [...new Set([at, leaving, ...neighbours])]
    .filter((index) => pages[index])
    .sort((a, b) => a - b);
  // The smaller ratio fits the whole page: a canvas of 1000 by 750 on 1920 by 1080 gives min(1.92,
  // 1.44), so 1440 by 1080.
  const scale = Math.min(size.width / canvasWidth, size.height / canvasHeight);
  const styleOf = (page: SlidePage, index: number): CSSProperties => {
    // Neighbours are hidden but keep their layout, so they can show without being built first.
    if (index !== at && index !== leaving) return { visibility: "hidden" };
    if (leaving < 0) return {};
    // Both pages move by the mode of the one that comes in; two different modes would not fit
    // together.
    const mode = pages[at]?.turningMode;
    return getPageTransitionStyle(mode, place.direction, page === pages[at] ? "enter" : "leave");
  };

  const shown = createPortal(
    // the keys stand in `useShowKeys`
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions
    <div
      ref={screen}
      role="dialog"
      aria-modal
      aria-label={presentation.name || t("untitled")}
      tabIndex={-1}
      className="kivslide-show"
      data-idle={isIdle || undefined}
      style={{ ...style, ...COLORS }}
      onPointerMove={wake}
      onPointerDown={(event) => event.stopPropagation()}
      onMouseDown={keepFocus}
      onContextMenu={(event) => event.preventDefault()}
      onClick={(event) => {
        // React passes events through a portal to the parents in the component tree, so without
        // this the editor's side would hear the press too.
        event.stopPropagation();
        // Buttons, players and linked elements carry this mark and deal with their presses
        // themselves.
        if (event.target instanceof Element && event.target.closest("[data-slideshow-controls]")) return;
        // Browsers grant the full screen only upon a user's action in the window, so beside a
        // speaker's window the press is spent on that and the page stays.
        if (speaker && !fullscreen.isFull) fullscreen.begin();
        else if (isEnded) onEnd();
        else commands.next();
      }}
    >
      {hasRoom &&
        mounted.map((index) => {
          const page = pages[index]!;
          const isCurrent = index === at;
          const isWaiting = !isCurrent && index !== leaving;
          // what lies before was shown to its end
          const waiting = index < at ? stepsOf(page).length : 0;
          // A page before the current one waits with all its steps done and one after it with
          // none, as each would look when its turn comes. The leaving page keeps its own count; it
          // is the only case left here, so `leaving` is set.
          const begun = isCurrent ? place.begun : isWaiting ? waiting : place.leaving!.begun;
          return (
            <div key={page.id} className="kivslide-show-page" inert={!isCurrent} style={styleOf(page, index)}>
              <div style={{ flex: "none", width: canvasWidth * scale, height: canvasHeight * scale }}>
                <ShowPage
                  {...{ page, theme, canvasWidth, canvasHeight, scale, begun, isWaiting }}
                  isPlaying={isCurrent && place.moment === "playing"}
                  onActivateLink={activate}
                />
              </div>
            </div>
          );
        })}
      {isEnded && <SlideshowEndScreen onExit={onEnd} />}
      {speaker && !fullscreen.isFull ? (
        // whoever speaks already has their audience before it
        at === first && (
          <p className="kivslide-show-fill">
            {t("speaker.fillScreen", "将此窗口移到大屏幕上，点击即可全屏")}
          </p>
        )
      ) : (
        <SlideshowHintBar />
      )}
      <div className="kivslide-show-controls" data-slideshow-controls="true">
        <button type="button" aria-label={t("slideshow.prev")} onClick={commands.prev}>
          <ChevronLeft size={18} />
        </button>
        <span className="tabular-nums" aria-live="polite">
          {at + 1} / {pages.length}
        </span>
        <button type="button" aria-label={t("slideshow.next")} disabled={isEnded} onClick={commands.next}>
          <ChevronRight size={18} />
        </button>
        <button type="button" aria-label={t("slideshow.exit")} onClick={onEnd}>
          <X size={18} />
        </button>
      </div>
    </div>,
    document.body,
  );
  // The speaker's view runs the same commands, so both windows follow one `place`.
  return (
    <>
      {shown}
      {speaker && (
        <SpeakerView
          view={speaker}
          presentation={presentation}
          index={at}
          next={pages[pageAfter(pages, at)]}
          style={style}
          onCommand={(command) => commands[command]()}
          onClose={() => setSpeaker(undefined)}
        />
      )}
    </>
  );
}

/**
 * Shows the window on the full screen. Whoever leaves that, by Esc as well, has left the show. Where the browser
 * refuses, the window is the screen.
 */
function useFullscreen(
  screen: React.RefObject<HTMLElement | null>,
  options: FullscreenOptions | undefined,
  { waits, onEnd }: { waits: boolean; onEnd: () => void },
): { isFull: boolean; begin: () => void } {
  const [isFull, setFull] = useState(false);
  const end = useEffectEvent(onEnd);
  // Where the method is missing the whole chain ends quietly, and a refusal is swallowed: the show
  // goes on within the window.
  const begin = () => void screen.current?.requestFullscreen?.(options).catch(() => undefined);
  const beginAtOnce = useEffectEvent(() => {
    if (!waits) begin();
  });
  useEffect(() => {
    const element = screen.current!;
    // Has to come before the show takes the focus, or there would be nothing to return to at the
    // end.
    const goBack = rememberFocus();
    element.focus({ preventScroll: true });
    // Only a change from full to not full ends the show; a show that never filled the screen isn't
    // ended by this event.
    let wasFull = false;
    const follow = () => {
      // a film may fill it for a while
      const isFullNow = element.contains(document.fullscreenElement);
      if (wasFull && !isFullNow) end();
      wasFull = isFullNow;
      setFull(isFullNow);
    };
    document.addEventListener("fullscreenchange", follow);
    beginAtOnce();
    return () => {
      // Comes before the exit below, which would otherwise be heard as the user leaving and call
      // `onEnd` again.
      document.removeEventListener("fullscreenchange", follow);
      // Leaves alone a full screen that belongs to another element.
      if (document.fullscreenElement === element) void document.exitFullscreen().catch(() => undefined);
      goBack();
    };
  }, [screen]);
  return { isFull, begin };
}

/** Whether nobody has moved the pointer for a while. */
function useIdle(): [isIdle: boolean, wake: () => void] {
  // Counts as idle until the pointer first moves.
  const [isIdle, setIdle] = useState(true);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return [
    isIdle,
    () => {
      // Each move starts the wait anew, so the time runs from the last one.
      clearTimeout(timer.current);
      timer.current = setTimeout(() => setIdle(true), CONTROLS_LEAVE_MS);
      setIdle(false);
    },
  ];
}

/** The same function for as long as the show lasts, so that no page is drawn again for it. */
function useStable<Argument>(run: (argument: Argument) => void): (argument: Argument) => void {
  const latest = useRef(run);
  // Runs after every render, having no dependency list, so a press on a link works with the pages
  // and the place as last drawn.
  useEffect(() => {
    latest.current = run;
  });
  // The outer function is the initializer, run once; what it returns is kept and looks up the
  // latest `run` at each call.
  const [stable] = useState(() => (argument: Argument) => latest.current(argument));
  return stable;
}
