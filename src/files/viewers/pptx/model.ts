/** What a preview shows of a deck. Lengths are pixels of its own canvas, turns degrees clockwise. */
export interface Presentation {
  name: string;
  canvasWidth: number;
  canvasHeight: number;
  pages: SlidePage[];
}

export interface SlidePage {
  id: string;
  background?: SlideBackground;
  /** From the master and the layout, beneath the page's own. */
  masterElements?: SlideElement[];
  /** The first one lies lowest. */
  elements: SlideElement[];
}

export type SlideBackground =
  | { type: "solid"; color: string }
  | { type: "gradient"; gradient: SlideGradient }
  | { type: "image"; image: { src: string; size: "cover" | "contain" | "repeat" } };

export interface SlideGradient {
  type: "linear" | "radial";
  rotate: number;
  /** `pos` from 0 to 1. */
  colors: { pos: number; color: string }[];
}

interface Box {
  id: string;
  x: number;
  y: number;
  width: number;
  height: number;
  rotate: number;
  opacity: number;
  flipH?: true;
  flipV?: true;
}

/** Inside, sizes are shares of `defaultFontSize`. */
interface Words {
  /** HTML. */
  content: string;
  defaultFontSize: number;
  defaultColor: string;
  defaultFontName?: string;
  verticalAlign: "top" | "middle" | "bottom";
}

export type SlideTextElement = Box & Words & { type: "text"; lineHeight?: number };
export type SlideImageElement = Box & {
  type: "image";
  src: string;
  objectFit?: "cover" | "contain";
  radius?: number;
};
export type SlideShapeElement = Box & {
  type: "shape";
  viewBox: [width: number, height: number];
  /** Of an SVG. */
  path: string;
  fill: string;
  outline?: { color: string; width: number };
  text?: Words & { align: "left" | "center" | "right" };
};
export type SlideElement = SlideTextElement | SlideImageElement | SlideShapeElement;
