import type { LineMarker, LineMarkerSize, MarkerSize } from "#protocol/slides/model.ts";

/** Heads and tails of lines, in widths of their line. */

export interface LineMarkerGeometry {
  width: number;
  height: number;
  /** The point of the marker that lies on the end of the line, and on its beginning. */
  refX: number;
  startRefX: number;
  refY: number;
}

export function getLineMarkerGeometry(kind: LineMarker, scale = 1): LineMarkerGeometry {
  const [width, height, refX, startRefX, refY] =
    kind === "dot" ? [4, 4, 3, 1, 2] : kind === "diamond" ? [5, 5, 5, 0, 2.5] : [5, 4, 5, 0, 2];
  return {
    width: width * scale,
    height: height * scale,
    refX: refX * scale,
    startRefX: startRefX * scale,
    refY: refY * scale,
  };
}

const SCALES: Readonly<Record<MarkerSize, number>> = { sm: 0.7, med: 1, lg: 1.5 };

export const markerScale = ({ w = "med", len = "med" }: LineMarkerSize = {}): number =>
  (SCALES[w] + SCALES[len]) / 2;

export function renderLineMarker(kind: LineMarker, color: string, isStart: boolean) {
  switch (kind) {
    case "dot":
      return <circle cx={2} cy={2} r={1.5} fill={color} />;
    case "diamond":
      return <polygon points="0 2.5, 2.5 0, 5 2.5, 2.5 5" fill={color} />;
    case "stealth":
      return (
        <polygon points={isStart ? "5 0, 1.25 2, 5 4, 3.25 2" : "0 0, 3.75 2, 0 4, 1.75 2"} fill={color} />
      );
    case "triangle":
      return <polygon points={isStart ? "5 0, 0 2, 5 4" : "0 0, 5 2, 0 4"} fill={color} />;
    default:
      return (
        <polyline
          points={isStart ? "5,0 0,2 5,4" : "0,0 5,2 0,4"}
          fill="none"
          stroke={color}
          strokeWidth={0.7}
          strokeLinejoin="round"
        />
      );
  }
}

/** An open arrow is a filled one on the big screen, where its thin lines would get lost. */
export const renderSlideshowLineMarker = (kind: LineMarker, color: string, isStart: boolean) =>
  renderLineMarker(kind === "arrow" ? "triangle" : kind, color, isStart);
