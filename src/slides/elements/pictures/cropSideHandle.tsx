/*
 * Draws the grip on one side of a crop frame and hands the mouse press on it to `onDrag`. It keeps
 * no state: place, size and cursor follow from `side` and `crop`, so the grip moves only when new
 * shares arrive.
 */
import type { MouseEvent } from "react";
import type { CropBox, CropSide } from "./crop.ts";

export interface CropSideHandleProps {
  side: CropSide;
  /** What is cut off at each side, as shares of the picture. */
  crop: CropBox;
  onDrag: (event: MouseEvent) => void;
}

const LONG = 32;
const SHORT = 16;

export function CropSideHandle({ side, crop, onDrag }: CropSideHandleProps) {
  const isLevel = side === "top" || side === "bottom";
  const [width, height] = isLevel ? [LONG, SHORT] : [SHORT, LONG];
  // half across the edge, and in the middle of what is left
  const middle = isLevel ? (crop.left + 1 - crop.right) / 2 : (crop.top + 1 - crop.bottom) / 2;
  // With 0.2 cut off at the left and 0.4 at the right, what is left runs from 0.2 to 0.6. Its
  // middle is (0.2 + 1 - 0.4) / 2 = 0.4, so a top grip starts at 40% less 16px.
  return (
    <div
      data-canvas-ui="true"
      data-crop={side}
      aria-hidden
      onMouseDown={onDrag}
      onPointerDown={(event) => event.stopPropagation()}
      style={{
        position: "absolute",
        zIndex: 5,
        width,
        height,
        [side]: `calc(${crop[side] * 100}% - ${SHORT / 2}px)`,
        [isLevel ? "left" : "top"]: `calc(${middle * 100}% - ${LONG / 2}px)`,
        display: "grid",
        placeItems: "center",
        cursor: isLevel ? "ns-resize" : "ew-resize",
      }}
    >
      <div
        style={{
          width: isLevel ? LONG : 6,
          height: isLevel ? 6 : LONG,
          borderRadius: 2,
          border: "1px solid #ffffff",
          background: "var(--accent-mark)",
        }}
      />
    </div>
  );
}
