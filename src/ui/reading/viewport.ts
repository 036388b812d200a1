import { startTransition } from "react";
import { flushSync } from "react-dom";
import { DRAWN_BEYOND_PX, END_PX, HIGHLIGHT_MS, PRESS_MS, SHOWN_BELOW_PX } from "./constants.ts";
import { type RowSpans, spansOf } from "./rowSpans.ts";
import {
  findPart,
  measureAnchorShift,
  pickViewportAnchor,
  placeOfPart,
  type ViewportAnchor,
} from "./viewportAnchor.ts";

/** The rows to draw, and the room that the others take. */
export interface DrawnRows {
  first: number;
  end: number;
  above: number;
  below: number;
}

/** The row at the upper edge of what somebody reads, and how much of it is above that edge. */
export interface ReadingPlace {
  key: string;
  offset: number;
  /** What stands at that place of a long row, whose height nobody knows before all of it was drawn. */
  part?: { index: number; offset: number };
}

/**
 * Where a conversation stands, and the only one that moves it. It either follows the newest words or holds still where
 * somebody reads, whatever comes, grows or folds around that place.
 *
 * While somebody scrolls the browser itself evens out what rows turn out to measure (`overflow-anchor`), as a
 * position that is set by a program would end the movement. Here only the rest is mended.
 */
export function createViewportController<Row extends { key: string }>(
  /** How high a row is taken to be before it was ever drawn. */
  estimate: (row: Row) => number,
  onChange: () => void,
  /** Where somebody comes back to; nothing for the newest words. */
  start?: ReadingPlace,
  /** Called when a movement has ended. */
  onMoved?: (place: ReadingPlace | undefined) => void,
) {
  let scroller: HTMLElement | undefined;
  let content: HTMLElement | undefined;
  const sizes = new Map<string, number>();
  let rows: readonly Row[] = [];
  let spans: RowSpans = spansOf(0, () => 0);
  let drawn: DrawnRows = { first: 0, end: 0, above: 0, below: 0 };
  let isFollowing = !start;
  /** Whether the rows end before the newest words: nobody is at the end there. */
  let hasNewer = false;
  let lastTop = 0;
  /** The height of the box, when all was last in its place. */
  let lastHeight = 0;
  /**
   * Whether somebody scrolls: the browser holds the place itself, and a position that is set here would end the
   * movement.
   */
  let isMoving = false;
  /**
   * Whether somebody drags the scrollbar: the list stays where they drag it to, whatever its rows turn out to measure.
   */
  let isBarHeld = false;
  /** Whether all rows are drawn, as on paper, where nobody scrolls. */
  let isWhole = false;
  let anchor: ViewportAnchor | null = null;
  let hasOtherRows = false;
  /** The message that shall come into sight, once its row is drawn. */
  let sought: Sought | undefined = start && { ...start, offset: -start.offset };
  /** The button that the person has just pressed, as it was then: whatever it opens opens downwards. */
  let pressed: { button: Element; state: string } | undefined;
  let pressEnds: ReturnType<typeof setTimeout> | undefined;
  /** Whether a button of the mouse is down on the words. */
  let isPressed = false;
  /** The first picture shows what is in sight; the rows around it follow. */
  let beyond = 0;
  /** The row at the upper edge, by which the place is found among other rows. */
  let place = start;

  const distanceToEnd = () =>
    scroller ? scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop : 0;

  /** A box that has grown ends further up by itself, and nobody has scrolled. */
  const isBackUp = (atLeast: number) =>
    scroller !== undefined && scroller.scrollTop < lastTop - atLeast && scroller.clientHeight <= lastHeight;

  /** Whatever it evens out while nobody reads back would look as if somebody had scrolled up. */
  function letBrowserHold(): void {
    if (scroller) scroller.style.overflowAnchor = isFollowing || isBarHeld ? "none" : "";
  }

  function follow(on: boolean): void {
    if (on === isFollowing || (on && hasNewer)) return;
    isFollowing = on;
    if (!on) notePlace();
    letBrowserHold();
    onChange();
  }

  function notePlace(): void {
    const top = scroller?.scrollTop ?? 0;
    const index = spans.at(top);
    const row = rows[index];
    place = row && { key: row.key, offset: top - spans.starts[index]! };
  }

  function topOfPlace(): number | undefined {
    const index = place ? rows.findIndex(({ key }) => key === place!.key) : -1;
    return index < 0 ? undefined : spans.starts[index]! + place!.offset;
  }

  function scrollTo(top: number): void {
    if (!scroller) return;
    if (Math.abs(scroller.scrollTop - top) >= 1) scroller.scrollTop = top;
    lastTop = scroller.scrollTop;
  }

  function rowsAround(beyond: number): DrawnRows {
    if (isWhole) return { first: 0, end: rows.length, above: 0, below: 0 };
    const height = scroller?.clientHeight || window.innerHeight;
    const total = spans.starts[rows.length]!;
    const top = (isFollowing ? undefined : topOfPlace()) ?? total - height;
    const first = spans.at(top - beyond);
    const end = rows.length === 0 ? 0 : spans.at(top + height + beyond) + 1;
    return { first, end, above: spans.starts[first]!, below: total - spans.starts[end]! };
  }

  const measured = () =>
    spansOf(rows.length, (index) => sizes.get(rows[index]!.key) ?? estimate(rows[index]!));

  /** A busy conversation may run for days, and its oldest rows leave it. */
  function forgetGone(): void {
    if (sizes.size < 2 * rows.length + MOST_GONE) return;
    const kept = new Set(rows.map(({ key }) => key));
    for (const key of sizes.keys()) if (!kept.has(key)) sizes.delete(key);
  }

  /** Measures the rows, and answers whether one turned out to be of another size than was thought. */
  function measure(): boolean {
    let hasChanged = false;
    for (const element of content?.querySelectorAll<HTMLElement>("[data-message-enter-key]") ?? []) {
      const key = element.dataset.messageEnterKey!;
      const { height } = element.getBoundingClientRect();
      if (height === 0 || sizes.get(key) === height) continue;
      sizes.set(key, height);
      hasChanged = true;
    }
    if (hasChanged) spans = measured();
    return hasChanged;
  }

  /** Whoever copies an answer that is being written goes on following it. Some buttons leave with what they open. */
  const hasOpened = () =>
    pressed !== undefined &&
    (!content?.contains(pressed.button) || stateOf(pressed.button) !== pressed.state);

  /** Whether somebody marks words: those that moved under the pointer would mark others. */
  const isMarking = () => isPressed && document.getSelection()?.isCollapsed === false;

  /** Settles every change of the text: before the next picture all is in its place. */
  function settle(): void {
    // nobody sees a pane without a height, and nothing in it has a place
    if (!scroller?.clientHeight) return;
    letBrowserHold();
    measure();
    if (isFollowing && distanceToEnd() > 1 && isMarking()) {
      follow(false);
      anchor = pickViewportAnchor(scroller, content!);
    } else if (isFollowing && distanceToEnd() > END_PX) {
      if (hasOpened()) follow(false);
      // somebody scrolls up, of which the browser tells only before the next picture
      else if (isBackUp(1)) onScroll();
    }
    // what followed was taken away, and without a way to scroll nobody could come to the end
    else if (rows.length > 0 && !sought && scroller.scrollHeight <= scroller.clientHeight) follow(true);
    if (isFollowing) scrollTo(scroller.scrollHeight - scroller.clientHeight);
    else if (isBarHeld) notePlace();
    // rows have changed before anything was in sight by which the place could be held
    else if (!anchor) scrollTo(topOfPlace() ?? scroller.scrollTop);
    // at the upper edge the browser holds nothing
    else if (!isMoving || scroller.scrollTop < 1) {
      const shift = measureAnchorShift(scroller, anchor);
      if (shift) scrollTo(scroller.scrollTop + shift);
    }
    lastHeight = scroller.clientHeight;
    drawMissing();
  }

  /** Rows near the edges are drawn ahead, in the time that each picture leaves. One in sight can't wait. */
  function drawMissing(): void {
    const isDrawn = ({ first, end }: DrawnRows) => first >= drawn.first && end <= drawn.end;
    if (!isDrawn(rowsAround(0))) onChange();
    else if (!isDrawn(rowsAround(beyond))) startTransition(onChange);
  }

  function onScroll(): void {
    // still from before the jump
    if (sought) return;
    isMoving = true;
    const { scrollTop } = scroller!;
    const isUp = isBackUp(0);
    lastTop = scrollTop;
    const distance = distanceToEnd();
    if (isFollowing ? isUp && distance > 1 : !isUp && distance <= END_PX) follow(!isFollowing);
    if (isFollowing) return;
    notePlace();
    anchor = pickViewportAnchor(scroller!, content!);
    drawMissing();
  }

  function onScrollEnd(): void {
    isMoving = false;
    const row = !isFollowing && place && elementOf(place.key);
    if (!row) return onMoved?.(undefined);
    const part = placeOfPart(pickViewportAnchor(scroller!, content!), row);
    onMoved?.({ key: place!.key, offset: topOf(scroller!) - topOf(row), ...(part && { part }) });
  }

  const elementOf = (key: string) => content?.querySelector(`[data-message-enter-key="${CSS.escape(key)}"]`);

  /** The place of the message that is sought: what it said, or where somebody was in it, or else its whole turn. */
  function findSought({ key, messageId, part, offset }: Sought): ViewportAnchor | undefined {
    const row = elementOf(key);
    if (!row) return undefined;
    const found = part && findPart(row, part.index);
    if (found) return { element: found, offsetTop: part.offset, fallbackRow: null, fallbackRowOffsetTop: 0 };
    const message = messageId && row.querySelector(`[data-message-id="${CSS.escape(messageId)}"]`);
    return { element: message || row, offsetTop: offset, fallbackRow: null, fallbackRowOffsetTop: 0 };
  }

  /** The browser would glide to where the end was, while the words that come in run away from it. */
  function onWheel({ deltaY }: WheelEvent): void {
    if (!isFollowing && deltaY > 0 && deltaY >= distanceToEnd()) followLatest();
  }

  function followLatest(): void {
    sought = undefined;
    pressed = undefined;
    follow(true);
    settle();
  }

  return {
    /** Takes the rows that are about to be drawn, and whether others follow that haven't been loaded. */
    arrange(next: readonly Row[], endsEarly = false): DrawnRows {
      hasNewer = endsEarly;
      if (hasNewer) isFollowing = false;
      if (next !== rows) {
        // where somebody was may lie further back than what has been loaded
        if (rows.length === 0 && next.length > 0 && !next.some(({ key }) => key === place?.key)) {
          isFollowing = true;
          sought = undefined;
        }
        rows = next;
        hasOtherRows = true;
        forgetGone();
        spans = measured();
      }
      return rowsAround(beyond);
    },
    isFollowing: () => isFollowing,
    /** The row at the upper edge; the last one while the end is in sight. */
    rowInSight: () =>
      isFollowing || distanceToEnd() <= END_PX ? rows.length - 1 : spans.at((scroller?.scrollTop ?? 0) + 1),
    drawWhole(on: boolean): void {
      isWhole = on;
      flushSync(onChange);
    },
    isBarHeld: () => isBarHeld,
    holdBar(on: boolean): void {
      isBarHeld = on;
      if (!scroller || !content) return;
      // the browser loses the pointer's way whenever the height changes
      const height = `${content.offsetHeight}px`;
      Object.assign(content.style, on ? { height, overflow: "clip" } : { height: "", overflow: "" });
      letBrowserHold();
    },
    /**
     * Called after each drawing. Rows that only came into sight by scrolling are the browser's to even out. At the end,
     * where they turn out shorter than was thought, it moves up with them: unnoticed it would look as if somebody had
     * scrolled.
     */
    onDrawn(now: DrawnRows): void {
      drawn = now;
      const found = sought && findSought(sought);
      if (found) {
        anchor = found;
        if (sought!.isMarked) found.element.animate(MARK, HIGHLIGHT_MS);
        sought = undefined;
        settle();
      } else if (hasOtherRows || isFollowing) settle();
      hasOtherRows = false;
      // after a jump nothing of what was drawn before was in sight
      if (!isFollowing && !sought && !anchor && scroller) anchor = pickViewportAnchor(scroller, content!);
    },
    /** Keeps everything in its place while the pointer is pressed. */
    onPress(element: Element): void {
      // plain words open nothing, and the menus of a message stand beside the list
      const button = content?.contains(element) && element.closest("button, [role=button], summary");
      if (!button) return;
      pressed = { button, state: stateOf(button) };
      clearTimeout(pressEnds);
      pressEnds = setTimeout(() => {
        pressed = undefined;
      }, PRESS_MS);
      if (scroller)
        anchor = {
          element,
          offsetTop: topOf(element) - topOf(scroller),
          fallbackRow: null,
          fallbackRowOffsetTop: 0,
        };
    },
    show(key: string, messageId: string, isMarked: boolean): void {
      sought = { key, messageId, isMarked, offset: SHOWN_BELOW_PX };
      place = { key, offset: -SHOWN_BELOW_PX };
      anchor = null;
      isFollowing = false;
      // a jump ends it
      isMoving = false;
      onChange();
    },
    attach(newScroller: HTMLElement, newContent: HTMLElement): () => void {
      [scroller, content] = [newScroller, newContent];
      // what is missing on the screen is drawn before the next picture, not after it
      const observer = new ResizeObserver(() => flushSync(settle));
      const scrolled = () => flushSync(onScroll);
      observer.observe(scroller);
      observer.observe(content);
      lastTop = scroller.scrollTop;
      const listening = new AbortController();
      const options = { passive: true, signal: listening.signal };
      scroller.addEventListener("scroll", scrolled, options);
      scroller.addEventListener("scrollend", onScrollEnd, options);
      scroller.addEventListener("wheel", onWheel, options);
      content.addEventListener("pointerdown", () => (isPressed = true), options);
      for (const end of ["pointerup", "pointercancel"])
        window.addEventListener(end, () => (isPressed = false), options);
      settle();
      const next = requestAnimationFrame(() => {
        beyond = DRAWN_BEYOND_PX;
        drawMissing();
      });
      return () => {
        cancelAnimationFrame(next);
        observer.disconnect();
        clearTimeout(pressEnds);
        listening.abort();
        scroller = content = undefined;
      };
    },
    followLatest,
  };
}

export type ViewportController = ReturnType<typeof createViewportController>;

const stateOf = (button: Element) => `${button.ariaExpanded} ${button.closest("details")?.open}`;

/** How many rows that have gone are remembered, as somebody may come back to what they have read. */
const MOST_GONE = 1_000;

interface Sought extends ReadingPlace {
  messageId?: string;
  isMarked?: boolean;
}

const MARK = { background: ["hsl(var(--selected))", "transparent"], borderRadius: ["8px", "8px"] };

const topOf = (element: Element) => element.getBoundingClientRect().top;
