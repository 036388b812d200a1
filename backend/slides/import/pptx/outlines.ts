import { arcFrom, at } from "./arcs.ts";

/** What the file says of a shape's proportions, as a share; `standard` in its own measure. */
export type Adjust = (name: string, standard: number) => number;
export type Point = readonly [x: number, y: number];
/** A shape's outline as the path of an SVG, in pixels of the shape's own box. */
export type Outline = (width: number, height: number, adjust: Adjust, shorter: number) => string;

export const polygon = (...points: Point[]): string =>
  `M ${points.map((point) => at(...point)).join(" L ")} Z`;
/** A polygon that grows with its box alone. */
export const shares =
  (...points: Point[]): Outline =>
  (w, h) =>
    polygon(...points.map(([x, y]): Point => [x * w, y * h]));
/** An ellipse; backwards, with -360, it is a hole. */
export const ellipse = (x: number, y: number, rx: number, ry: number, sweep = 360): string =>
  `M ${at(x + rx, y)} ${arcFrom([x + rx, y], [rx, ry], 0, sweep).path} Z`;

/** Angles in degrees: they stand in the file as they are, not as shares. */
export const degreesOf = (adjust: Adjust, name: string, standard: number): number =>
  (adjust(name, standard * 60_000) * 100_000) / 60_000;
