/*
 * Draws a field in which a person picks saturation and brightness for a given hue, by pointer or
 * by arrow keys. It keeps no colour of its own: a press, drag or key works out a new colour and
 * hands it to `onChange`, and the handle moves only when the caller passes that colour back in.
 * The hue goes through unchanged, and both other parts stay between 0 and 100.
 */
import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { type Hsv, hsvToHex } from "../colors.ts";
import { useKitTexts } from "../kitTexts.ts";

export interface ShadeAreaProps {
  color: Hsv;
  onChange: (color: Hsv) => void;
}

/** All shades of one hue: saturation to the right, brightness upwards. */
export function ShadeArea({ color, onChange }: ShadeAreaProps) {
  const t = useKitTexts();
  const area = useRef<HTMLDivElement>(null);

  const pickAt = (event: PointerEvent) => {
    // Measured at each event, so scrolling or resizing can't leave a stale box. In a box 200 wide
    // and 144 high, a point 50 from the left and 36 from the top gives s 25 and v 75.
    const box = area.current!.getBoundingClientRect();
    const s = percent((event.clientX - box.left) / box.width);
    const v = percent(1 - (event.clientY - box.top) / box.height);
    onChange({ ...color, s, v });
  };
  const moveByKey = (event: KeyboardEvent) => {
    const [right, up] = STEPS[event.key] ?? [];
    // Other keys leave here with their default intact, so Tab still moves on.
    if (right === undefined || up === undefined) return;
    event.preventDefault();
    const step = event.shiftKey ? 0.1 : 0.01;
    // Steps are clamped: Shift and ArrowRight at s 95 end at 100.
    onChange({
      ...color,
      s: percent(color.s / 100 + right * step),
      v: percent(color.v / 100 + up * step),
    });
  };
  return (
    <div
      ref={area}
      role="slider"
      tabIndex={0}
      aria-label={t("colorPicker.area")}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(color.s)}
      aria-valuetext={t("colorPicker.areaValue", { s: Math.round(color.s), v: Math.round(color.v) })}
      onKeyDown={moveByKey}
      onPointerDown={(event) => {
        // Capture keeps the moves coming here when the pointer leaves the box; it ends by itself
        // on release.
        event.currentTarget.setPointerCapture(event.pointerId);
        pickAt(event);
      }}
      onPointerMove={(event) => {
        // Without capture this is mere hovering, which picks nothing.
        if (event.currentTarget.hasPointerCapture(event.pointerId)) pickAt(event);
      }}
      style={{
        background: `linear-gradient(to top, #000, transparent), linear-gradient(to right, #fff, ${hsvToHex({ h: color.h, s: 100, v: 100 })})`,
      }}
      className="relative h-36 w-full touch-none rounded-control"
    >
      <span
        style={{ left: `${color.s}%`, bottom: `${color.v}%`, background: hsvToHex(color) }}
        className="pointer-events-none absolute size-3.5 -translate-x-1/2 translate-y-1/2 rounded-full border-2 border-white shadow-raised"
      />
    </div>
  );
}

/** How the arrow keys move the place: to the right, and up. */
const STEPS: Record<string, [number, number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowDown: [0, -1],
  ArrowUp: [0, 1],
};

const percent = (share: number) => Math.min(1, Math.max(0, share)) * 100;
