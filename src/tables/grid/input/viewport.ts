/*
 * Scrolls the grid while a pointer stays near its edge, and keeps the size of its container in
 * whole pixels. Both classes work in animation frames and report through a callback given to them.
 * The scroller turns each pointer position into a direction and runs a loop of frames until that
 * direction is zero. The tracker measures at the start, again while there is no size, and then
 * follows a ResizeObserver; all sizes pass through one method that tells only real changes.
 */
import type { DragKind, GridGeometry, MouseState } from "../engine/types.ts";

/** What of the grid is in sight, and how that follows a gesture. */

const EDGE_BAND = 40;
/** How long scrolling takes until it runs at full speed. */
const RAMP_MS = 1_000;
const PIXELS_PER_MS = 1.2;

/** Scrolls while a gesture stays near an edge. */
export class AutoScroller {
  private direction = { x: 0, y: 0 };
  private ramp = 0;
  private lastFrame: number | undefined;
  private frame = 0;
  private readonly geometry: () => GridGeometry;
  private readonly scrollBy: (x: number, y: number) => void;

  constructor(geometry: () => GridGeometry, scrollBy: (x: number, y: number) => void) {
    this.geometry = geometry;
    this.scrollBy = scrollBy;
  }

  onAutoScroll({ x, y }: MouseState, kind?: DragKind) {
    const { containerWidth, containerHeight, freezeRegionWidth, rowInitSize } = this.geometry();
    this.turn(
      kind === "Rows" ? 0 : directionAt(x, freezeRegionWidth, containerWidth),
      // also above the rows, where the header is
      kind === "Columns" ? 0 : directionAt(Math.max(y, rowInitSize), rowInitSize, containerHeight),
    );
  }

  onAutoScrollStop() {
    this.turn(0, 0);
  }

  private turn(x: number, y: number) {
    // Moves within the same band leave the running loop alone; restarting it each time would keep
    // setting the passed time back to 0.
    if (x === this.direction.x && y === this.direction.y) return;
    this.direction = { x, y };
    // The first frame after a turn then counts no time. The ramp is kept when only the direction
    // changes, and lost when the scrolling stops.
    this.lastFrame = undefined;
    cancelAnimationFrame(this.frame);
    if (x === 0 && y === 0) this.ramp = 0;
    else this.frame = requestAnimationFrame(this.step);
  }

  private readonly step = (now: number) => {
    const passed = this.lastFrame === undefined ? 0 : now - this.lastFrame;
    this.lastFrame = now;
    this.ramp = Math.min(1, this.ramp + passed / RAMP_MS);
    // Halfway up the ramp, a frame of 16 ms gives 0.5 * 16 * 1.2 = 9.6, so 9 px. The very first
    // frames give less than 1 px and don't scroll.
    const distance = Math.floor(this.ramp * passed * PIXELS_PER_MS);
    // Requested before scrolling, so that a stop called from within scrollBy cancels this new
    // frame.
    this.frame = requestAnimationFrame(this.step);
    if (distance > 0) this.scrollBy(this.direction.x * distance, this.direction.y * distance);
  };
}

/**
 * The end wins where both bands overlap, and counts beyond the edge too; before the start there is
 * no direction. From 150 to 600, 150 to 189 gives -1, and 561 or more gives 1.
 */
function directionAt(at: number, start: number, end: number): -1 | 0 | 1 {
  if (end - at < EDGE_BAND) return 1;
  return at >= start && at < start + EDGE_BAND ? -1 : 0;
}

/** A pane that opens has no size for some frames. */
const MAX_RETRIES = 120;

export class ContainerSizeTracker {
  width = 0;
  height = 0;
  private retries = 0;
  private frame = 0;
  private observer: ResizeObserver | undefined;
  private readonly element: HTMLElement;
  private readonly onChange: () => void;

  constructor(element: HTMLElement, onChange: () => void) {
    this.element = element;
    this.onChange = onChange;
  }

  start() {
    this.measure();
    if (typeof ResizeObserver === "undefined") return;
    this.observer = new ResizeObserver(([entry]) => {
      if (entry) this.store(entry.contentRect.width, entry.contentRect.height);
    });
    this.observer.observe(this.element);
    // If measuring found no size, a retry is already waiting in frame and is kept; otherwise this
    // measures once more in the next frame.
    this.frame ||= requestAnimationFrame(this.again);
  }

  end() {
    cancelAnimationFrame(this.frame);
    this.observer?.disconnect();
  }

  /** Whether the element still has the size that was told last. Another one may last no frame. */
  isUpToDate(): boolean {
    // One pixel of tolerance, because the stored size is rounded down while clientWidth is
    // rounded: 600.6 is stored as 600 but read as 601.
    const { clientWidth, clientHeight } = this.element;
    return Math.abs(clientWidth - this.width) <= 1 && Math.abs(clientHeight - this.height) <= 1;
  }

  private measure() {
    const box = this.element.getBoundingClientRect();
    this.store(box.width || this.element.clientWidth, box.height || this.element.clientHeight);
    if ((this.width === 0 || this.height === 0) && this.retries < MAX_RETRIES) {
      this.retries++;
      this.frame = requestAnimationFrame(this.again);
    }
  }

  private readonly again = () => {
    this.frame = 0;
    this.measure();
  };

  private store(width: number, height: number) {
    const next = [whole(width), whole(height)] as const;
    // Both sizes begin at 0, so an element without a size tells nothing until it gets one.
    if (next[0] === this.width && next[1] === this.height) return;
    [this.width, this.height] = next;
    if (this.width > 0 && this.height > 0) this.retries = 0;
    this.onChange();
  }
}

const whole = (size: number) => (Number.isFinite(size) ? Math.max(0, Math.floor(size)) : 0);
