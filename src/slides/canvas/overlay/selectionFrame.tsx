/*
 * Draws the frame and handles for the user's own selection and starts the gestures that change it.
 * SelectionFrame takes the selected elements from the deck's store, puts the drafts of a running
 * gesture in their place, and then shows either the holds of a single line or one box around
 * everything. Both kinds of handle are a Grip, which passes a press on to `drag` together with the
 * gesture to begin. Positions are kept in page units and multiplied by the zoom only when they are
 * drawn.
 */
import { Lock, RotateCw } from "lucide-react";
import type { CSSProperties, MouseEvent, ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { type Box, frameOf, type TurnedBox } from "#protocol/slides/boxes.ts";
import type { SlideLineElement } from "#protocol/slides/model.ts";
import { cx } from "#src/ui/className.ts";
import { isPrimaryButtonPress } from "#src/ui/pointer.ts";
import { useSlideEditorStore } from "../../store/deckScope.tsx";
import { movable } from "../../store/layers.ts";
import { useCanvas, useCanvasLive } from "../canvasTools.ts";
import type { Handle } from "../geometry/resize.ts";
import { drag, type Gesture } from "../gestures/drag.ts";
import { lineHolds, moveLinePoint } from "../gestures/linePoint.ts";
import { heldBox, resizeSelection } from "../gestures/resize.ts";
import { turnSelection } from "../gestures/turn.ts";

/** Most outlines that are drawn: more than these nobody tells apart. */
const MOST_OUTLINES = 60;

/** Around what is selected, in pixels of the screen: handles keep their size however small the page is. */
export function SelectionFrame() {
  const page = useSlideEditorStore((deck) => deck.currentPage());
  const selectedIds = useSlideEditorStore((deck) => deck.selectedElementIds);
  const editingId = useSlideEditorStore((deck) => deck.editingElementId);
  const zoom = useSlideEditorStore((deck) => deck.zoom);
  const drafts = useCanvasLive((live) => live.drafts);
  const chosen = new Set(selectedIds);
  const elements = (page?.elements ?? [])
    .filter(({ id, visible }) => chosen.has(id) && visible !== false)
    .map((element) => drafts?.get(element.id) ?? element);
  // A held box in the live state takes precedence over the one worked out from the elements.
  const held = useCanvasLive((live) => live.held);
  const box = held ?? heldBox(elements);
  if (!box) return null;

  const [only] = elements;
  // This asks the stored elements, not the drafts. Handles need at least one movable element;
  // fewer movable than selected ones brings up the lock sign.
  const free = movable(page!.elements, chosen);
  const isFree = free.size > 0;
  // Only a line selected alone gets handles on its points; among several elements it is outlined
  // and boxed like the others.
  if (elements.length === 1 && only!.type === "line")
    return <LineFrame line={only as SlideLineElement} zoom={zoom} isFree={isFree} />;
  return (
    <>
      {elements.length > 1 &&
        elements
          .slice(0, MOST_OUTLINES)
          .map((element) => (
            <div
              key={element.id}
              style={onScreen(frameOf(element), zoom)}
              className="absolute outline outline-mark/60"
            />
          ))}
      <div
        data-testid="slide-selection"
        style={onScreen(box, zoom)}
        className={cx("absolute outline-2", isFree ? "outline-mark" : "outline-line-strong")}
      >
        {isFree && editingId === null && <BoxHandles box={box} zoom={zoom} />}
        {free.size < elements.length && <LockedSign isPartial={isFree} />}
      </div>
    </>
  );
}

/**
 * Turns page units into pixels: at zoom 0.5, x 100 and width 200 become left 50 and width 100. The
 * turn is an angle, so it isn't scaled, and a turn of 0 sets no rotation.
 */
export const onScreen = (
  { x, y, width, height, turn }: Box & Partial<TurnedBox>,
  zoom: number,
): CSSProperties => ({
  left: x * zoom,
  top: y * zoom,
  width: width * zoom,
  height: height * zoom,
  rotate: turn ? `${turn}deg` : undefined,
});

/**
 * When all is locked, the icon alone carries the label for screen readers. When only a part is,
 * the text beside it says so and the icon is hidden from them.
 */
function LockedSign({ isPartial }: { isPartial: boolean }) {
  const { t } = useTranslation("kivslide");
  return (
    <span className="absolute bottom-full left-0 mb-1 flex items-center gap-1 rounded-control bg-raised px-1.5 py-0.5 text-xs whitespace-nowrap text-muted shadow-raised">
      <Lock
        size={12}
        aria-hidden={isPartial}
        aria-label={isPartial ? undefined : t("contextMenu.lock", "锁定")}
      />
      {isPartial && t("moveable.partialLocked", "部分元素已锁定")}
    </span>
  );
}

/**
 * A handle's place on the box: -1 is the left or upper edge, 0 the middle, 1 the right or lower
 * edge.
 */
const CORNERS: readonly Handle[] = [
  { x: -1, y: -1 },
  { x: 1, y: -1 },
  { x: 1, y: 1 },
  { x: -1, y: 1 },
];
/**
 * Middles of the upper and lower edge, shown only if the box is wide enough.
 */
const ACROSS: readonly Handle[] = [
  { x: 0, y: -1 },
  { x: 0, y: 1 },
];
/**
 * Middles of the right and left edge, shown only if the box is high enough.
 */
const ALONG: readonly Handle[] = [
  { x: 1, y: 0 },
  { x: -1, y: 0 },
];
/** The shortest side, in pixels, that has room for a handle in its middle. */
const ROOMY = 36;

/**
 * The corners are there at any size. The middles depend on the size on screen: a box 100 wide at
 * zoom 0.3 measures 30 pixels, which is not above ROOMY, so its upper and lower middles are left
 * out.
 */
function BoxHandles({ box, zoom }: { box: TurnedBox; zoom: number }) {
  const tools = useCanvas();
  const handles = [
    ...CORNERS,
    ...(box.width * zoom > ROOMY ? ACROSS : []),
    ...(box.height * zoom > ROOMY ? ALONG : []),
  ];
  // Adding 1 and multiplying by 50 maps -1, 0 and 1 to 0%, 50% and 100% of the surrounding box.
  // That box is itself rotated, so the handles turn along with it.
  return (
    <>
      {handles.map((handle) => (
        <Grip
          key={`${handle.x} ${handle.y}`}
          data-handle={`${handle.x},${handle.y}`}
          style={{
            left: `${(handle.x + 1) * 50}%`,
            top: `${(handle.y + 1) * 50}%`,
            cursor: cursorOf(handle, box.turn),
          }}
          begin={(event) => resizeSelection(tools, event, handle)}
        />
      ))}
      <Grip
        data-handle="turn"
        style={{ left: "50%", top: "calc(100% + 22px)", cursor: "grab" }}
        begin={(event) => turnSelection(tools, event)}
        icon={<RotateCw size={11} />}
      />
    </>
  );
}

/**
 * In steps of 45° clockwise from the right, as y grows downwards. The order matters, since
 * cursorOf picks by index.
 */
const CURSORS = ["ew-resize", "nwse-resize", "ns-resize", "nesw-resize"];

/**
 * Opposite handles share a cursor, so four are enough for eight directions. The upper left corner
 * lies at -135°, which is step -3; `%` keeps the minus sign, so 4 is added to reach index 1,
 * "nwse-resize". With the box turned by 45° it comes to index 2, "ns-resize".
 */
function cursorOf({ x, y }: Handle, turn: number): string {
  const direction = (Math.atan2(y, x) * 180) / Math.PI + turn;
  return CURSORS[((Math.round(direction / 45) % 4) + 4) % 4]!;
}

/**
 * The holds are placed straight on the page layer, as no box surrounds them. While the live state
 * names a target on this page, that element is outlined as well. A locked line still shows its
 * holds, but they can't be dragged.
 */
function LineFrame({ line, zoom, isFree }: { line: SlideLineElement; zoom: number; isFree: boolean }) {
  const tools = useCanvas();
  const targetId = useCanvasLive((live) => live.targetId);
  const target = useSlideEditorStore((deck) =>
    targetId ? deck.currentPage()?.elements.find(({ id }) => id === targetId) : undefined,
  );
  return (
    <>
      {target && (
        <div style={onScreen(frameOf(target), zoom)} className="absolute outline-2 outline-mark/60" />
      )}
      {lineHolds(line).map(({ handle, at }) => (
        <Grip
          key={handle}
          data-handle={handle}
          data-testid="slide-selection"
          style={{ left: at.x * zoom, top: at.y * zoom, cursor: isFree ? "move" : "default" }}
          begin={() => moveLinePoint(tools, line, handle)}
          isRound
          isDisabled={!isFree}
        />
      ))}
    </>
  );
}

interface GripProps {
  /**
   * Runs from within `drag`, not on the press itself, and answers the gesture to carry out.
   */
  begin: (press: globalThis.MouseEvent) => Gesture;
  style: CSSProperties;
  isRound?: boolean;
  isDisabled?: boolean;
  /** A sign in place of the square; it shows while the pointer is on the canvas. */
  icon?: ReactNode;
  "data-handle": string;
  "data-testid"?: string;
}

/** What the mouse can take hold of is larger than what shows. */
function Grip({ begin, isRound = false, isDisabled = false, icon, ...rest }: GripProps) {
  const tools = useCanvas();
  const press = (event: MouseEvent) => {
    // Other buttons, and presses on a disabled grip, are left before the default is prevented or
    // the focus moved.
    if (!isPrimaryButtonPress(event) || isDisabled) return;
    // the keyboard stays with the canvas
    event.preventDefault();
    // Preventing the default also stops the browser from moving the focus, so it is set by hand,
    // without scrolling the canvas.
    tools.viewport().focus({ preventScroll: true });
    drag(tools, event.nativeEvent, () => begin(event.nativeEvent));
  };
  // The outer span is 16 pixels wide and centred on its point, the square in it only 8. It has to
  // switch pointer events on again, because the overlay around it lets them through, and
  // `data-canvas-ui` keeps the canvas from taking the press for its own.
  return (
    <span
      {...rest}
      aria-hidden
      data-canvas-ui="true"
      onMouseDown={press}
      className="pointer-events-auto absolute grid size-4 -translate-1/2 place-items-center"
    >
      {icon ? (
        <span className="grid size-4.5 place-items-center rounded-full bg-raised text-muted opacity-0 shadow-raised transition-opacity duration-(--motion-fast) group-hover/canvas:opacity-100">
          {icon}
        </span>
      ) : (
        <span
          className={cx(
            "size-2 border-[1.5px] border-mark bg-white",
            isRound ? "rounded-full" : "rounded-[2px]",
          )}
        />
      )}
    </span>
  );
}
