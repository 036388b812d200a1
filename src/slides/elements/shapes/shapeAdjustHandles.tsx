import type { MouseEvent } from "react";
import type { SlideShapeElement } from "#protocol/slides/model.ts";
import {
  type KeypointAnchor,
  type PresetShapeFormula,
  presetShapeFormulas,
} from "#protocol/slides/shapes/formulas.ts";
import { useDeck } from "../../store/deckScope.tsx";
import { followMouse } from "../followMouse.ts";
import { adjustedValue, anchorOf, handlePlace } from "./adjust.ts";

export interface ShapeAdjustHandlesProps {
  /** The shape as it is drawn, also in the middle of a gesture. */
  element: SlideShapeElement;
  /** Called with the shape's new points; with nothing when the gesture has ended. */
  onDraft: (keypoints: number[] | undefined) => void;
}

/**
 * The handles of a shape, one for each value that makes it what it is: how round its corners are, how long its head is.
 */
export function ShapeAdjustHandles({ element, onDraft }: ShapeAdjustHandlesProps) {
  const { store, history } = useDeck();
  const { id, pathFormula = "", keypoints = [], locked } = element;
  const formula = Object.hasOwn(presetShapeFormulas, pathFormula)
    ? presetShapeFormulas[pathFormula]
    : undefined;
  if (!formula?.editable || locked) return null;
  const write = (changed: number[]) => {
    const { presentation, updateElement } = store.getState();
    if (presentation) history.getState().pushSnapshot(presentation.pages);
    updateElement(id, { keypoints: changed });
  };
  return keypoints.map((value, index) => (
    <ShapeAdjustHandle
      key={index}
      index={index}
      value={value}
      element={element}
      formula={formula}
      onUpdate={(changed) => onDraft(keypoints.with(index, changed))}
      onEnd={(changed) => {
        onDraft(undefined);
        if (changed !== value) write(keypoints.with(index, changed));
      }}
    />
  ));
}

interface ShapeAdjustHandleProps {
  index: number;
  value: number;
  element: SlideShapeElement;
  formula: PresetShapeFormula;
  /** Called at each movement. */
  onUpdate: (value: number) => void;
  onEnd: (value: number) => void;
}

const SIZE_PX = 12;

function ShapeAdjustHandle({ index, value, element, formula, onUpdate, onEnd }: ShapeAdjustHandleProps) {
  const { store } = useDeck();
  const anchor = anchorOf(formula, index);
  const [left, top] = handlePlace(anchor, value, element);
  const begin = (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    const { zoom } = store.getState();
    let changed = value;
    followMouse(
      event,
      element,
      zoom,
      (dx, dy) => {
        changed = adjustedValue(formula, index, value, [dx, dy], element);
        onUpdate(changed);
      },
      () => onEnd(changed),
    );
  };
  return (
    <svg
      data-canvas-ui="true"
      viewBox="-1 -1 12 12"
      aria-hidden
      onMouseDown={begin}
      onPointerDown={(event) => event.stopPropagation()}
      style={{
        position: "absolute",
        left,
        top,
        zIndex: 10,
        // as large as it is on the screen, however small the page is drawn
        width: `calc(${SIZE_PX}px / var(--slide-scale, 1))`,
        height: `calc(${SIZE_PX}px / var(--slide-scale, 1))`,
        transform: "translate(-50%, -50%)",
        cursor: cursorOf(anchor),
      }}
    >
      <polygon points="5,0 10,5 5,10 0,5" fill="#f59e0b" stroke="#b45309" />
    </svg>
  );
}

function cursorOf(anchor: KeypointAnchor): string {
  if (anchor === "left" || anchor === "right") return "ew-resize";
  if (anchor === "top" || anchor === "bottom") return "ns-resize";
  return anchor === "topLeft" || anchor === "bottomRight" ? "nwse-resize" : "nesw-resize";
}
