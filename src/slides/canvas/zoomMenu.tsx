/*
 * Shows a column of zoom buttons and, on demand, a panel with a slider and fixed levels. It keeps
 * no zoom of its own: it draws the one it is given and reports changes through its callbacks, so
 * the owner has to pass the new value back. The buttons that set a zoom close the panel once they
 * have acted, while the slider calls back directly and leaves it open to be dragged on.
 */
import { Maximize, ZoomIn, ZoomOut } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { inPercent } from "#src/services/figures.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Slider } from "#src/ui/slider.tsx";
import { stopOverlayPointerEvent } from "#src/ui/pointer.ts";
import { onEscape } from "./keys/keyboardShortcutManager.ts";
import { canZoomIn, canZoomOut, isZoomedTo, ZOOM_LEVELS, zoomedIn, zoomedOut } from "./zoom.ts";

export interface ZoomMenuProps {
  zoom: number;
  onZoomChange: (zoom: number) => void;
  onFit: () => void;
  /** Texts of the namespace "kivslide". */
  t: (key: string, fallback: string) => string;
  /**
   * Distances from the corner of the positioned element around it, in pixels.
   */
  right?: number;
  bottom?: number;
  zIndex?: number;
}

/** Buttons for the zoom in the canvas's corner, where no sidebar has them. */
export function ZoomMenu({
  zoom,
  onZoomChange,
  onFit,
  t,
  right = 10,
  bottom = 10,
  zIndex = 10,
}: ZoomMenuProps) {
  const panel = useRef<HTMLDivElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  // The slider counts in whole percent, so 0.333 shows as 33. It ends at 300, and a larger zoom,
  // which the buttons can reach, leaves it standing at its end.
  const percent = Math.round(zoom * 100);
  const close = () => setIsOpen(false);
  // Listens only while the panel is open; closing or unmounting takes both listeners away again.
  useEffect(() => {
    if (!isOpen) return undefined;
    const closeOutside = (event: PointerEvent) => {
      // The ref holds the whole column, including the button that toggles the panel. If a press on
      // that button counted as outside, it would close the panel and the click after it would open
      // it again.
      if (!panel.current?.contains(event.target as Node)) setIsOpen(false);
    };
    // In the capture phase the window hears of a press before elements further down can stop it.
    // Removing the listener needs the same `true`, or it would stay.
    window.addEventListener("pointerdown", closeOutside, true);
    const stopEscape = onEscape(() => setIsOpen(false));
    return () => {
      window.removeEventListener("pointerdown", closeOutside, true);
      stopEscape();
    };
  }, [isOpen]);

  // Wraps an action into a click handler that closes the panel afterwards; nothing runs while
  // rendering.
  const then = (act: () => void) => () => {
    act();
    close();
  };
  // The target is worked out at render time from the zoom shown then: at 1, the button for zooming
  // in holds 1.1 until the next render.
  const zoomTo = (next: number) => then(() => onZoomChange(next));
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- it only keeps presses from the page below it
    <div
      ref={panel}
      data-canvas-ui="true"
      onMouseDown={stopOverlayPointerEvent}
      style={{ right, bottom, zIndex }}
      className="pointer-events-auto absolute flex w-10 flex-col items-center gap-0.5 rounded-card border border-line bg-raised py-1 shadow-raised"
    >
      <IconButton
        className="size-8"
        tooltipSide="left"
        label={t("canvas.zoomIn", "放大")}
        disabled={!canZoomIn(zoom)}
        onClick={zoomTo(zoomedIn(zoom))}
      >
        <ZoomIn size={16} />
      </IconButton>
      <IconButton
        className="size-8"
        tooltipSide="left"
        label={t("canvas.zoomOut", "缩小")}
        disabled={!canZoomOut(zoom)}
        onClick={zoomTo(zoomedOut(zoom))}
      >
        <ZoomOut size={16} />
      </IconButton>
      <hr className="my-0.5 w-6 border-line" />
      <IconButton
        className="size-8"
        tooltipSide="left"
        label={t("canvas.fitToScreen", "适应窗口")}
        onClick={then(onFit)}
      >
        <Maximize size={16} />
      </IconButton>
      <IconButton
        className="size-8"
        tooltipSide="left"
        label={t("canvas.reset100", "重置为 100%")}
        pressed={isZoomedTo(zoom, 1)}
        onClick={zoomTo(1)}
      >
        1:1
      </IconButton>
      <hr className="my-0.5 w-6 border-line" />
      <IconButton
        className="size-8"
        tooltipSide="left"
        label={inPercent(zoom)}
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <span className="text-xs tabular-nums">{inPercent(zoom)}</span>
      </IconButton>
      {isOpen && (
        <div className="absolute right-full bottom-0 mr-2 flex w-41 flex-col gap-2 rounded-card border border-line bg-raised p-2 shadow-floating">
          <Slider
            title={inPercent(zoom)}
            min={10}
            max={300}
            step={5}
            value={Math.min(300, percent)}
            onChange={(value) => onZoomChange(value / 100)}
          />
          <div className="grid grid-cols-4 gap-1">
            {ZOOM_LEVELS.map((level) => (
              <IconButton
                key={level}
                label={inPercent(level)}
                pressed={isZoomedTo(zoom, level)}
                onClick={zoomTo(level)}
                className="h-6 w-auto text-xs tabular-nums"
              >
                {inPercent(level)}
              </IconButton>
            ))}
          </div>
        </div>
      )}
    </div>
  );
}
