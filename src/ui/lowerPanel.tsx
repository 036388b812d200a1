import { X } from "lucide-react";
import { type KeyboardEvent, type PointerEvent, type ReactNode, useRef, useState } from "react";
import { IconButton } from "./button.tsx";
import { cx } from "./className.ts";
import { useKitTexts } from "./kitTexts.ts";

export interface LowerPanelProps {
  title: string;
  onClose: () => void;
  minHeight: number;
  /**
   * The panel's height in pixels, until somebody moves its upper edge; without it the panel takes all the room there
   * is.
   */
  height?: number;
  children: ReactNode;
}

/** Stands below others in a column, and has a life of its own. */
export function LowerPanel({ title, onClose, minHeight, height, children }: LowerPanelProps) {
  const t = useKitTexts();
  const [chosenHeight, setChosenHeight] = useState<number>();
  const shownHeight = height && Math.max(minHeight, chosenHeight ?? height);
  return (
    <section
      aria-label={title}
      style={{ height: shownHeight, minHeight }}
      className={cx("relative flex flex-col", shownHeight ? "max-h-4/5 shrink" : "flex-1")}
    >
      {shownHeight && (
        <ResizeEdge title={title} height={shownHeight} minHeight={minHeight} onResize={setChosenHeight} />
      )}
      <header className="flex h-9 shrink-0 items-center gap-2 pr-1.5 pl-3">
        <h3 className="min-w-0 flex-1 truncate font-semibold">{title}</h3>
        <IconButton label={t("common.close")} size="small" onClick={onClose}>
          <X size={14} />
        </IconButton>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto">{children}</div>
    </section>
  );
}

const KEY_STEP_PX = 16;

interface ResizeEdgeProps {
  title: string;
  height: number;
  minHeight: number;
  onResize: (height: number) => void;
}

/** The upper edge of a panel, moved by the pointer or the arrow keys. */
function ResizeEdge({ title, height, minHeight, onResize }: ResizeEdgeProps) {
  const t = useKitTexts();
  const start = useRef({ y: 0, height });
  const resize = (next: number) => onResize(Math.max(minHeight, next));
  const resizeByKey = (event: KeyboardEvent) => {
    const direction = { ArrowUp: 1, ArrowDown: -1 }[event.key];
    if (!direction) return;
    event.preventDefault();
    resize(height + direction * KEY_STEP_PX);
  };
  const resizeByPointer = (event: PointerEvent) => {
    if (event.currentTarget.hasPointerCapture(event.pointerId))
      resize(start.current.height + start.current.y - event.clientY);
  };
  return (
    <div
      role="separator"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- a separator that moves takes the focus
      tabIndex={0}
      aria-orientation="horizontal"
      aria-label={t("lowerPanel.resize", { name: title })}
      aria-valuenow={height}
      aria-valuemin={minHeight}
      onKeyDown={resizeByKey}
      onPointerDown={(event) => {
        event.currentTarget.setPointerCapture(event.pointerId);
        start.current = { y: event.clientY, height };
      }}
      onPointerMove={resizeByPointer}
      className="absolute inset-x-0 top-0 z-1 h-1.5 cursor-row-resize touch-none transition-colors hover:bg-line-strong focus-visible:bg-mark"
    />
  );
}
