/*
 * Draws a line as an SVG that fills its frame, with a marker defined for each end that has one.
 * The visible path refers to the markers by id and takes no pointer events. While editing, a wider
 * transparent path beneath it catches the pointer instead.
 */
import { useId } from "react";
import { shadowToDropShadow } from "#protocol/slides/appearance.ts";
import { cssColor } from "#protocol/slides/cssColor.ts";
import { buildLinePath } from "#protocol/slides/lines.ts";
import type { SlideLineElement } from "#protocol/slides/model.ts";
import { ptToPx } from "#protocol/slides/units.ts";
import type { ElementMode } from "../frame.ts";
import { dashArray, lineCapOf } from "../strokes.ts";
import {
  getLineMarkerGeometry,
  markerScale,
  renderLineMarker,
  renderSlideshowLineMarker,
} from "./lineMarkers.tsx";

export interface LineElementViewProps {
  element: SlideLineElement;
  mode: ElementMode;
}

const CATCHES_PX = 4;
const DOT = 0.01;

export function LineElementView({ element, mode }: LineElementViewProps) {
  const { id, lineWidth = 2, style, lineCap, lineJoin, points = ["", ""], pointSizes, shadow } = element;
  // An element can be drawn more than once in a page, as on the canvas and in a small copy. Its id
  // alone would then give several markers the same name, and `url(#…)` finds just one.
  const place = useId();
  const markerId = (end: string) => `line-marker-${end}-${id}${place}`;
  const color = cssColor(element.color) ?? "#333333";
  const width = ptToPx(lineWidth);
  const path = buildLinePath(element);
  const [start, end] = points;
  const renderMarker = mode === "show" ? renderSlideshowLineMarker : renderLineMarker;
  const ends = [
    { name: "start", kind: start, size: pointSizes?.[0] },
    { name: "end", kind: end, size: pointSizes?.[1] },
  ];

  return (
    <svg
      aria-hidden
      style={{
        position: "absolute",
        width: "100%",
        height: "100%",
        overflow: "visible",
        filter: shadow && shadowToDropShadow(shadow),
      }}
    >
      <defs>
        {ends.map(({ name, kind, size }) => {
          if (!kind) return null;
          // The geometry and the drawn shape must get the same scale, or the tip would miss the
          // end of the line. Sizes `sm` and `lg` give (0.7 + 1.5) / 2 = 1.1, so an arrow's marker
          // is 5.5 by 4.4 line widths.
          const scale = markerScale(size);
          const geometry = getLineMarkerGeometry(kind, scale);
          // `orient="auto"` turns both markers along the line, so the one at the start has to be
          // drawn facing backwards.
          const isStart = name === "start";
          return (
            <marker
              key={name}
              id={markerId(name)}
              markerWidth={geometry.width}
              markerHeight={geometry.height}
              refX={isStart ? geometry.startRefX : geometry.refX}
              refY={geometry.refY}
              orient="auto"
              overflow="visible"
            >
              <g transform={`scale(${scale})`}>{renderMarker(kind, color, isStart)}</g>
            </marker>
          );
        })}
      </defs>
      {mode === "edit" && (
        // can be caught beside its stroke, since lines are thin
        <path
          d={path}
          fill="none"
          stroke="transparent"
          strokeWidth={width + 2 * Math.max(CATCHES_PX, width / 2)}
          strokeLinecap="square"
          pointerEvents="stroke"
        />
      )}
      <path
        d={path}
        fill="none"
        stroke={color}
        strokeWidth={width}
        strokeDasharray={dashArray(style, width, DOT)}
        strokeLinecap={lineCapOf(style, lineCap)}
        strokeLinejoin={lineJoin}
        markerStart={start && `url(#${markerId("start")})`}
        markerEnd={end && `url(#${markerId("end")})`}
        pointerEvents="none"
      />
    </svg>
  );
}
