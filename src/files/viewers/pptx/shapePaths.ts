/*
 * Gives the SVG path data for a shape's outline, in the units of the width and height passed in. A
 * preset name is looked up first in a table of corners, then among names whose outline depends on
 * both sides, and ends as a rectangle when nothing matches. Drawn geometry is scaled from its own
 * coordinates instead, and falls back on that same rectangle when it yields no steps.
 */
import { children, numberOf } from "./xml.ts";

type Point = readonly [x: number, y: number];

const polygon = (points: readonly Point[]) => `M ${points.map((point) => point.join(" ")).join(" L ")} Z`;

/** Corners as shares of width and height. */
const CORNERS: Partial<Record<string, readonly Point[]>> = {
  triangle: [
    [0.5, 0],
    [1, 1],
    [0, 1],
  ],
  rtTriangle: [
    [0, 0],
    [1, 1],
    [0, 1],
  ],
  diamond: [
    [0.5, 0],
    [1, 0.5],
    [0.5, 1],
    [0, 0.5],
  ],
  parallelogram: [
    [0.25, 0],
    [1, 0],
    [0.75, 1],
    [0, 1],
  ],
  trapezoid: [
    [0.25, 0],
    [0.75, 0],
    [1, 1],
    [0, 1],
  ],
  pentagon: [
    [0.5, 0],
    [1, 0.38],
    [0.81, 1],
    [0.19, 1],
    [0, 0.38],
  ],
  hexagon: [
    [0.25, 0],
    [0.75, 0],
    [1, 0.5],
    [0.75, 1],
    [0.25, 1],
    [0, 0.5],
  ],
  octagon: [
    [0.29, 0],
    [0.71, 0],
    [1, 0.29],
    [1, 0.71],
    [0.71, 1],
    [0.29, 1],
    [0, 0.71],
    [0, 0.29],
  ],
  plus: [
    [0.25, 0],
    [0.75, 0],
    [0.75, 0.25],
    [1, 0.25],
    [1, 0.75],
    [0.75, 0.75],
    [0.75, 1],
    [0.25, 1],
    [0.25, 0.75],
    [0, 0.75],
    [0, 0.25],
    [0.25, 0.25],
  ],
  star5: [
    [0.5, 0],
    [0.62, 0.38],
    [1, 0.38],
    [0.69, 0.62],
    [0.81, 1],
    [0.5, 0.76],
    [0.19, 1],
    [0.31, 0.62],
    [0, 0.38],
    [0.38, 0.38],
  ],
};

/** How far the tip reaches back, as a share of the shorter side. */
const TIP = 0.5;

/** The outline of a shape in an SVG; a rectangle for those that few decks have. */
export function shapePath(preset: string, width: number, height: number): string {
  const corners = CORNERS[preset];
  // The shares stretch with the box: a diamond of 200 by 100 becomes M 100 0 L 200 50 L 100 100 L
  // 0 50 Z.
  if (corners) return polygon(corners.map(([x, y]) => [x * width, y * height]));
  // Measured on the shorter side, so a longer shape keeps its point: 200 by 100 gives 50, and the
  // shoulders of a homePlate sit at x = 150.
  const tip = Math.min(width, height) * TIP;
  if (preset === "ellipse") {
    const [rx, ry] = [width / 2, height / 2];
    // Two half arcs are needed, since an SVG arc that ends where it starts draws nothing.
    return `M 0 ${ry} A ${rx} ${ry} 0 1 1 ${width} ${ry} A ${rx} ${ry} 0 1 1 0 ${ry} Z`;
  }
  if (preset === "roundRect") {
    // At a sixth of the shorter side two corners never use up an edge: 120 by 60 gives corners of
    // 10 and straight runs of 100 and 40.
    const corner = Math.min(width, height) / 6;
    const arc = `a ${corner} ${corner} 0 0 1`;
    const [across, down] = [width - 2 * corner, height - 2 * corner];
    return `M ${corner} 0 h ${across} ${arc} ${corner} ${corner} v ${down} ${arc} ${-corner} ${corner} h ${-across} ${arc} ${-corner} ${-corner} v ${-down} ${arc} ${corner} ${-corner} Z`;
  }
  if (preset === "homePlate")
    return polygon([
      [0, 0],
      [width - tip, 0],
      [width, height / 2],
      [width - tip, height],
      [0, height],
    ]);
  if (preset === "chevron")
    return polygon([
      [0, 0],
      [width - tip, 0],
      [width, height / 2],
      [width - tip, height],
      [0, height],
      [tip, height / 2],
    ]);
  if (/^(right|left|up|down)Arrow$/.test(preset)) return arrowPath(preset, width, height);
  if (/^bentConnector[345]$/.test(preset)) return `M 0 0 H ${width / 2} V ${height} H ${width}`;
  if (/^curvedConnector[345]$/.test(preset))
    return `M 0 0 C ${width / 2} 0 ${width / 2} ${height} ${width} ${height}`;
  // Has to follow the bent and curved tests, because it matches Connector anywhere in a name;
  // bentConnector2, for one, ends up here as a diagonal.
  if (/^line$|Connector/.test(preset)) return `M 0 0 L ${width} ${height}`;
  return polygon([
    [0, 0],
    [width, 0],
    [width, height],
    [0, height],
  ]);
}

function arrowPath(preset: string, width: number, height: number): string {
  const lies = preset === "rightArrow" || preset === "leftArrow";
  const [length, breadth] = lies ? [width, height] : [height, width];
  // Worked out as if the arrow pointed right. At 200 by 100 the head starts at 150 and the shaft
  // lies between 25 and 75.
  const neck = length - Math.min(length, breadth) * TIP;
  const right: Point[] = [
    [0, breadth / 4],
    [neck, breadth / 4],
    [neck, 0],
    [length, breadth / 2],
    [neck, breadth],
    [neck, (breadth * 3) / 4],
    [0, (breadth * 3) / 4],
  ];
  // Left and up mirror the arrow along its length; up and down also swap the axes. For an upArrow
  // of 100 by 200 the tip [200, 50] becomes [50, 0], the middle of the top edge.
  const turned = right.map(([along, across]): Point => {
    const at = preset === "leftArrow" || preset === "upArrow" ? length - along : along;
    return lies ? [at, across] : [across, at];
  });
  return polygon(turned);
}

/** An outline that somebody has drawn; arcs become straight lines. */
export function drawnPath(geometry: Element, width: number, height: number): string {
  const paths = children(
    [...geometry.children].find(({ localName }) => localName === "pathLst"),
    "path",
  );
  const lines = paths.flatMap((path) => {
    // Paths can differ in their own w and h, so the scale is found per path: with w = 100 in a
    // width of 200, x = 50 lands at 100. A missing or zero w leaves the coordinates unscaled.
    const across = width / (numberOf(path, "w") || width);
    const down = height / (numberOf(path, "h") || height);
    return children(path).map((step) => {
      // A step without a letter here, such as arcTo, adds nothing, so the next one is drawn from
      // the point before it.
      const letter = { moveTo: "M", lnTo: "L", cubicBezTo: "C", quadBezTo: "Q", close: "Z" }[step.localName];
      const points = children(step, "pt").map(
        (point) => `${(numberOf(point, "x") ?? 0) * across} ${(numberOf(point, "y") ?? 0) * down}`,
      );
      return letter ? `${letter} ${points.join(" ")}` : "";
    });
  });
  return lines.join(" ").trim() || shapePath("rect", width, height);
}
