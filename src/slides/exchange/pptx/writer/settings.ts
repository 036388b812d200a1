/**
 * What an office file says of an object, in its own measures: places and sizes in inches, letters, lines and shadows in
 * points, turns in degrees, and what shines through in percent.
 */

/** A colour as six digits, or a place in the theme. */
export type Ink = string | { scheme: string };

export interface Place {
  x: number;
  y: number;
  w: number;
  h: number;
  rotate?: number | undefined;
  flipH?: boolean | undefined;
  flipV?: boolean | undefined;
}

export interface Fill {
  color: Ink;
  transparency?: number | undefined;
}

export interface Line extends Fill {
  width: number;
  dash?: string | undefined;
  begin?: string | undefined;
  end?: string | undefined;
  cap?: string | undefined;
  join?: string | undefined;
}

export interface Shadow {
  blur: number;
  distance: number;
  direction: number;
  color: string;
  /** How dark the shadow is, from 0 to 1. */
  opacity: number;
}

export type Hyperlink = { slide: number } | { url: string; tooltip: string };

export interface ObjectSettings extends Place {
  /** The name by which the object is found again in the file: the id of its element. */
  name: string;
  altText?: string | undefined;
  isHidden?: boolean | undefined;
  hyperlink?: Hyperlink | undefined;
  /** How much the whole object lets through, beside its colours. */
  transparency?: number | undefined;
}

/** A point of an outline, in inches from the shape's corner. */
export type GeometryPoint =
  | { type: "move" | "line"; x: number; y: number }
  | { type: "cubic"; x: number; y: number; x1: number; y1: number; x2: number; y2: number }
  | { type: "quadratic"; x: number; y: number; x1: number; y1: number }
  | { type: "close" };

export type Geometry =
  | { preset: string; adjustments?: Readonly<Record<string, number>> | undefined }
  | { points: readonly GeometryPoint[] };

export interface ShapeSettings extends ObjectSettings {
  geometry?: Geometry | undefined;
  fill?: Fill | undefined;
  line?: Line | undefined;
  shadow?: Shadow | undefined;
}

export interface TextBoxSettings extends ShapeSettings {
  /** The room around the words, in points: top, right, bottom, left. */
  margin: readonly [number, number, number, number];
  anchor: "top" | "middle" | "bottom";
  fit?: "shrink" | "resize" | undefined;
  /** How small letters are that were shrunk to fit, from 0 to 1. */
  scale?: number | undefined;
  isVertical?: boolean | undefined;
  /** The number of columns, and the inches between them. */
  columns?: { count: number; gap: number } | undefined;
  /** What the text is on its page, for outlines and people who can't see it. */
  placeholder?: "title" | undefined;
}

export interface RunOptions {
  fontSize?: number | undefined;
  fontFace?: string | undefined;
  color?: Ink | undefined;
  transparency?: number | undefined;
  bold?: boolean | undefined;
  italic?: boolean | undefined;
  /** The kind of line. */
  underline?: string | undefined;
  strike?: string | undefined;
  superscript?: boolean | undefined;
  subscript?: boolean | undefined;
  /** Shown as such, whatever was written; "small" ones are as high as small letters. */
  capitals?: "all" | "small" | undefined;
  highlight?: string | undefined;
  charSpacing?: number | undefined;
  hyperlink?: Hyperlink | undefined;
  /** Whether a link keeps its own colour instead of the theme's for links. */
  isColoredLink?: boolean | undefined;

  // Of the paragraph; they count at its first run
  align?: "left" | "center" | "right" | "justify" | undefined;
  /** A multiple. */
  lineSpacingMultiple?: number | undefined;
  /** The room between lines, in points. */
  lineSpacing?: number | undefined;
  spaceBefore?: number | undefined;
  spaceAfter?: number | undefined;
  indentLevel?: number | undefined;
  bullet?: Bullet | undefined;
  /** The way from the box's edge to the words behind a bullet in points, and from there back to the bullet. */
  margin?: number | undefined;
  hanging?: number | undefined;
  /** Whether the words run from right to left. */
  isFromRight?: boolean | undefined;
  /** Whether the paragraph ends behind this run. */
  breakLine?: boolean | undefined;
}

/** A plain one, one of this character (its code in hexadecimal digits), or numbers. */
export type Bullet = true | { characterCode: string } | { numbering: string; startAt?: number };

export interface TextRun {
  text: string;
  options: RunOptions;
  /** Whether the run is a new line within the paragraph, in place of words. */
  isLineBreak?: boolean;
  /** Whether programs write the number of the page there. */
  isPageNumber?: boolean;
}

export interface TableCellSettings {
  runs: readonly TextRun[];
  colspan: number;
  rowspan: number;
  fill?: Fill | undefined;
  anchor: "top" | "middle" | "bottom";
  /** The room around the cell's words, in points: top, right, bottom, left. */
  margin: readonly [number, number, number, number];
  /** The same sides; nothing for no line. */
  borders: readonly (Line | undefined)[];
}

export interface PictureData {
  bytes: Uint8Array;
  /** "png" */
  extension: string;
}
