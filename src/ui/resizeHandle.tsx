import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { cx } from "./className.ts";

const KEY_STEP = 16;

export interface ResizeHandleProps {
  "aria-label": string;
  /** The width of the part that the handle resizes. */
  width: number;
  minWidth: number;
  maxWidth: number;
  /** The edge of that part on which the handle lies. */
  edge: "left" | "right";
  /** Called while the handle is dragged, at most once a frame; null at the end. */
  onDrag: (width: number | null) => void;
  onCommit: (width: number) => void;
}

/** A line between two parts of the window that people drag, or move with the arrow keys. */
export function ResizeHandle({
  width,
  minWidth,
  maxWidth,
  edge,
  onDrag,
  onCommit,
  "aria-label": label,
}: ResizeHandleProps) {
  const drag = useRef<{ startX: number; startWidth: number; width: number; frame?: number }>(null);
  const within = (wanted: number) => Math.round(Math.min(Math.max(wanted, minWidth), maxWidth));

  const start = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    // it goes on outside the window, too, and ends there as well
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { startX: event.clientX, startWidth: shownWidth(event.currentTarget), width };
  };
  const move = ({ clientX }: PointerEvent) => {
    const current = drag.current;
    if (!current) return;
    const distance = clientX - current.startX;
    current.width = within(current.startWidth + (edge === "right" ? distance : -distance));
    current.frame ??= requestAnimationFrame(() => {
      current.frame = undefined;
      onDrag(current.width);
    });
  };
  const end = () => {
    const current = drag.current;
    if (!current) return;
    drag.current = null;
    if (current.frame !== undefined) cancelAnimationFrame(current.frame);
    onCommit(current.width);
    onDrag(null);
  };
  const moveByKey = (event: KeyboardEvent<HTMLDivElement>) => {
    const towards = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!towards) return;
    event.preventDefault();
    onCommit(within(shownWidth(event.currentTarget) + KEY_STEP * towards * (edge === "right" ? 1 : -1)));
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- a separator that can be moved is a control
    <div
      role="separator"
      aria-label={label}
      aria-orientation="vertical"
      aria-valuenow={width}
      aria-valuemin={minWidth}
      aria-valuemax={Math.min(maxWidth, Number.MAX_SAFE_INTEGER)}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- as above
      tabIndex={0}
      data-shell-resize-handle=""
      onPointerDown={start}
      onPointerMove={move}
      onLostPointerCapture={end}
      onKeyDown={moveByKey}
      className={cx(
        "absolute inset-y-0 z-(--layer-panel) w-2 cursor-col-resize touch-none outline-none",
        edge === "right" ? "-right-1" : "-left-[5px]",
        "after:absolute after:inset-y-0 after:left-1/2 after:w-0.5 after:-translate-x-1/2 after:transition-colors",
        "hover:after:bg-line-strong active:after:bg-line-strong focus-visible:after:bg-ring",
      )}
    />
  );
}

/** A narrow window may show less of the part than its person chose: it moves from where they see it. */
const shownWidth = (handle: HTMLElement) => handle.parentElement!.getBoundingClientRect().width;
