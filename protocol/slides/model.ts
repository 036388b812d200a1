import type { ThemeColorKey } from "./themeColors.ts";

/**
 * A deck as every part of the system holds it: window, shared document, requests and files. All of it is plain data.
 * Pages and elements are never changed in place, so that whoever compares two states sees by identity what is the same.
 *
 * Lengths are pixels of the page, 96 an inch, and turns are degrees clockwise about the middle. Where points are meant,
 * the field says so; `units.ts` converts. An optional field that isn't set is missing, never null.
 */
export interface Presentation {
  id: string;
  name: string;
  canvasWidth: number;
  canvasHeight: number;
  preset: SlidePreset;
  theme: SlideTheme;
  pages: SlidePage[];
  /** The fonts that the deck brings along. */
  fonts?: SlideFonts;
  thumbnail?: string;
  createdAt?: string;
  updatedAt?: string;
}

/** A font's `src` is that of a stored file, as with pictures. */
export interface SlideFont {
  name: string;
  style: "regular" | "bold" | "italic" | "bolditalic";
  /** The font's format as CSS calls it: "truetype". */
  format: string;
  src: string;
}

export interface SlideFonts {
  embeddedFonts: SlideFont[];
  /** `ThemeFonts` of the deck's record. */
  themeFonts: Record<string, string>;
}

export type SlidePreset = "16:9" | "4:3" | "xiaohongshu" | "poster" | "custom";

export const SLIDE_PRESET_SIZES: Record<SlidePreset, { width: number; height: number }> = {
  "16:9": { width: 1280, height: 720 },
  "4:3": { width: 1024, height: 768 },
  xiaohongshu: { width: 1080, height: 1440 },
  poster: { width: 1080, height: 1920 },
  custom: { width: 1280, height: 720 },
};

export interface SlideTheme {
  backgroundColor: string;
  fontColor: string;
  fontName: string;
  /** The accents 1 to 6. */
  themeColors: string[];
  headingFontName?: string;
  bg2Color?: string;
  tx2Color?: string;
  hlinkColor?: string;
  folHlinkColor?: string;
  /** The outline of new elements. */
  outline?: SlideOutline;
  shadow?: SlideShadow;
}

// ---- Pages

export interface SlidePage {
  id: string;
  /** The first one lies lowest. */
  elements: SlideElement[];
  /** The page's background; without one, the theme's `backgroundColor`. */
  background?: SlideBackground;
  /** What the speaker reads. */
  remark?: string;
  /** How the page comes in. */
  turningMode?: SlideTurningMode;
  layout?: SlidePageLayout;
  /** The elements from master and layout, beneath the page's own; nobody selects them. */
  masterElements?: SlideElement[];
  /** The page's animations, in the order in which they play. */
  animations?: SlideAnimation[];
  notes?: SlidePageNote[];
  /** The section that this page begins. */
  sectionTag?: { id: string; title: string };
  /** "hidden": the show passes over it. */
  slideType?: string;
}

export const TURNING_MODES = [
  "fade",
  "slideX",
  "slideY",
  "slideX3D",
  "slideY3D",
  "rotate",
  "scaleY",
  "scaleX",
  "scale",
  "scaleReverse",
] as const;
export type SlideTurningMode = (typeof TURNING_MODES)[number];

export type SlideBackground = (
  | { type: "solid"; color: string }
  | { type: "theme"; color: string; theme: ThemeColorRef }
  | { type: "gradient"; gradient: SlideGradient }
  | { type: "image"; image: { src: string; size: BackgroundSize } }
) & {
  /** Whether the background comes from master or layout. */
  inherited?: boolean;
};

export type BackgroundSize = "cover" | "contain" | "repeat";

/** A colour of the theme. Brought in from elsewhere, its key may be one that no theme knows. */
export interface ThemeColorRef<Key extends string = ThemeColorKey> {
  key: Key;
  /** What the colour comes to in this theme. */
  color: string;
  /** Lighter, darker and so on, as the file has it. */
  transforms?: Record<string, unknown>;
}

export interface SlideGradient {
  type: "linear" | "radial";
  rotate: number;
  /** The gradient's colours in their order; `pos` from 0 to 1. */
  colors: { pos: number; color: string }[];
  /** The middle of a radial gradient, as shares of its box. */
  center?: { x: number; y: number };
}

/** The layout in the office file from which the page came. */
export interface SlidePageLayout {
  name?: string;
  index?: number;
  partName?: string;
  masterName?: string;
  masterPartName?: string;
}

export interface SlideAnimation {
  id: string;
  /** An element of the same page. */
  elId: string;
  type: AnimationType;
  /** How the element moves: one of `getAnimationPresetGroups(type)`. */
  effect: string;
  /** How long the effect takes, in milliseconds. */
  duration: number;
  /** "meantime" begins with the one before it, "auto" when that has ended. */
  trigger: AnimationTrigger;
  /** How long the effect waits, in milliseconds. */
  delay?: number;
}

export type AnimationType = "in" | "out" | "attention";
export type AnimationTrigger = "click" | "meantime" | "auto";

export interface SlidePageNote {
  id: string;
  content: string;
  elId?: string;
  createdAt?: string;
}

// ---- Elements

export type SlideElement =
  | SlideTextElement
  | SlideImageElement
  | SlideShapeElement
  | SlideLineElement
  | SlideTableElement
  | SlideChartElement
  | SlideLatexElement
  | SlideVideoElement
  | SlideAudioElement
  | SlideCanvasElement;

/** A deck may hold elements of kinds that newer versions know: they are kept, and drawn as nothing. */
export type SlideElementType = SlideElement["type"];
export type ElementOf<Type extends SlideElementType> = Extract<SlideElement, { type: Type }>;

/** What `updateElement` takes: fields of any kind. One that is undefined goes away. */
export type SlideElementUpdate = {
  [Key in Exclude<KeysOf<SlideElement>, "id" | "type">]?: ValueOf<SlideElement, Key> | undefined;
};
type KeysOf<Element> = Element extends unknown ? keyof Element : never;
type ValueOf<Element, Key> = Element extends unknown
  ? Key extends keyof Element
    ? Element[Key]
    : never
  : never;

export interface SlideElementBase {
  id: string;
  x: number;
  y: number;
  width: number;
  height: number;
  rotate: number;
  /** How much the element covers, from 0 to 1. */
  opacity: number;
  locked: boolean;
  /** Set to false while the element is hidden; missing while it shows. */
  visible?: false;
  /** The element's name in the list of layers. */
  name?: string;
  /** Elements with the same one are a group, which each of them names. */
  groupId?: string;
  groupName?: string;
  flipH?: boolean;
  flipV?: boolean;
  shadow?: SlideShadow;
  link?: ElementLink;
}

export interface SlideShadow {
  h: number;
  v: number;
  blur: number;
  color: string;
  /** How much the element covers; missing for one that lets nothing through. */
  opacity?: number;
}

export interface SlideOutline {
  style: LineStyle;
  width: number;
  color: string;
  themeKey?: ThemeColorKey;
  lineCap?: "butt" | "round" | "square";
  lineJoin?: "miter" | "round" | "bevel";
}

export const LINE_STYLES = ["solid", "dashed", "dotted", "dashDot", "longDash", "longDashDot"] as const;
export type LineStyle = (typeof LINE_STYLES)[number];

/** A page is named "page-2", 2, or as its part in an office file. */
export interface ElementLink {
  type: "slide" | "web";
  target: string;
}

export type VerticalAlign = "top" | "middle" | "bottom";

/** How words stand side by side. */
export interface SlideColumns {
  columns?: number;
  /** The room between columns, in pixels. */
  columnGap?: number;
}

export interface SlideTextElement extends SlideElementBase, SlideColumns {
  type: "text";
  /** HTML, as far as `text.ts` allows it. */
  content: string;
  defaultFontName: string;
  /** The size of letters in points, where none is given. */
  defaultFontSize?: number;
  defaultColor: string;
  defaultColorThemeKey?: ThemeColorKey;
  defaultFontWeight?: "bold";
  defaultTextAlign?: "center" | "right" | "justify";
  verticalAlign: VerticalAlign;
  /** A multiple of the font's size. */
  lineHeight?: number;
  /** The room between paragraphs, in points. */
  paragraphSpace?: number;
  /** The room between letters, in pixels. */
  wordSpace?: number;
  /** The room around the words, in points. */
  margin?: SlideMargin;
  fill?: string;
  outline?: SlideOutline;
  vertical?: boolean;
  autoFit?: "shrink" | "resize";
  textType?: SlideTextType;
  placeholder?: SlidePlaceholder;
}

export const TEXT_TYPES = ["title", "subtitle", "body", "caption", "date", "footer", "pageNumber"] as const;
/** What a text is on its page. */
export type SlideTextType = (typeof TEXT_TYPES)[number];

export interface SlidePlaceholder {
  type?: string;
  idx?: number;
  orient?: string;
  sz?: string;
}

export interface SlideImageElement extends SlideElementBase {
  type: "image";
  /** `norvane-file://asset/ID` for a stored file; data only until it is uploaded. */
  src: string;
  fixedRatio: boolean;
  /** What shows of the picture. The corners are shares of the box. */
  clip?: { shape?: string; range?: SlidePoint[] };
  radius?: number;
  filters?: Partial<Record<ImageFilter, number>>;
  colorMask?: string;
  objectFit?: "contain" | "cover";
  altText?: string;
  imageType?: string;
  outline?: SlideOutline;
  offlinePendingUpload?: boolean;
}

/** "blur" counts pixels, "hueRotate" degrees, all others are 1 or 0 where they change nothing. */
export type ImageFilter =
  | "grayscale"
  | "invert"
  | "blur"
  | "brightness"
  | "contrast"
  | "hueRotate"
  | "saturate"
  | "sepia";

export interface SlideShapeElement extends SlideElementBase {
  type: "shape";
  viewBox: [width: number, height: number];
  /** The outline as the path of an SVG, in units of `viewBox`. */
  path: string;
  /** Makes the path for the element's size: `presetShapeFormulas`. */
  pathFormula?: string;
  keypoints?: number[];
  pptxShapeType?: string;
  fixedRatio: boolean;
  fill: string;
  fillThemeKey?: ThemeColorKey;
  fillThemeTransforms?: Record<string, unknown>;
  gradient?: SlideGradient;
  /** The address of a picture. */
  pattern?: string;
  outline?: SlideOutline;
  text?: SlideShapeText;
}

/** The distances in a box, in points. */
export interface SlideMargin {
  top: number;
  right: number;
  bottom: number;
  left: number;
}

export interface SlideShapeText extends SlideColumns {
  content: string;
  defaultFontName?: string;
  defaultColor: string;
  defaultColorThemeKey?: ThemeColorKey;
  /** The size of letters in pixels, other than in text boxes. */
  defaultFontSize: number;
  align: "left" | "center" | "right" | "justify";
  verticalAlign: VerticalAlign;
  /**
   * Points, around the words in that part of the shape which office programs leave for them. Words without it have the
   * whole box.
   */
  margin?: SlideMargin;
}

export type SlidePoint = [x: number, y: number];
export type LineMarker = "" | "arrow" | "triangle" | "stealth" | "diamond" | "dot";
export type MarkerSize = "sm" | "med" | "lg";

/** A line, whose points lie in its own box. */
export interface SlideLineElement extends SlideElementBase {
  type: "line";
  start: SlidePoint;
  end: SlidePoint;
  style: LineStyle;
  color: string;
  colorThemeKey?: ThemeColorKey;
  /** How wide the chart's lines are, in points. */
  lineWidth: number;
  /** The markers at the line's start and at its end. */
  points: [LineMarker, LineMarker];
  pointSizes?: [LineMarkerSize, LineMarkerSize];
  lineCap?: SlideOutline["lineCap"];
  lineJoin?: SlideOutline["lineJoin"];
  broken?: SlidePoint;
  broken2?: SlidePoint;
  curve?: SlidePoint;
  cubic?: [SlidePoint, SlidePoint];
  /** The elements at which it begins and ends, and with which it moves. */
  fromId?: string;
  toId?: string;
}

export interface LineMarkerSize {
  w?: MarkerSize;
  len?: MarkerSize;
}

export interface SlideTableElement extends SlideElementBase {
  type: "table";
  data: SlideTableCell[][];
  /** Shares of the width, together 1. */
  colWidths: number[];
  rowHeights?: number[];
  cellMinHeight: number;
  outline?: BorderSide;
  borders?: TableBorders;
  theme?: SlideTableTheme;
}

export interface BorderSide {
  style: LineStyle;
  width: number;
  color: string;
  themeKey?: string;
}

export const BORDER_KEYS = ["top", "right", "bottom", "left", "insideH", "insideV"] as const;
export type TableBorders = Partial<Record<(typeof BORDER_KEYS)[number], BorderSide>>;

export interface SlideTableTheme {
  color?: string;
  headerRow?: boolean;
  footerRow?: boolean;
  headerCol?: boolean;
  lastCol?: boolean;
  stripedRows?: boolean;
  stripedCols?: boolean;
}

export interface SlideTableCell {
  id: string;
  text: string;
  /** HTML; `text` is then its words. */
  richText?: string;
  /** 1 unless given; 0 for a cell that lies beneath a merged one. */
  colspan?: number;
  rowspan?: number;
  style?: SlideCellStyle;
}

export interface SlideCellStyle {
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  color?: string;
  colorThemeKey?: string;
  bgColor?: string;
  bgColorThemeKey?: string;
  /** The size of letters, in points. */
  fontSize?: number;
  fontName?: string;
  align?: "left" | "center" | "right" | "justify";
  verticalAlign?: VerticalAlign;
  padding?: { paddingTop?: number; paddingRight?: number; paddingBottom?: number; paddingLeft?: number };
  cellBorders?: TableBorders;
}

export const CHART_TYPES = ["bar", "column", "line", "area", "pie", "ring", "radar", "scatter"] as const;
/** The bars of "bar" stand, those of "column" lie. */
export type SlideChartType = (typeof CHART_TYPES)[number];

export const CHART_FONT_SIZE = 9;
/** The size of letters with which new charts begin, so that they can be read from afar. */
export const NEW_CHART_FONT_SIZE = 14;

export interface SlideChartElement extends SlideElementBase {
  type: "chart";
  chartType: SlideChartType;
  data: SlideChartData;
  /** The data with what a chart of this kind doesn't show; missing where `data` has it all. */
  allData?: SlideChartData;
  themeColors: string[];
  themeColorKeys?: (ThemeColorKey | "")[];
  options?: SlideChartOptions;
  chartTitle?: string;
  /**
   * The size of names and values, in points; `CHART_FONT_SIZE` where none is said. All else in the chart grows along.
   */
  fontSize?: number;
  fill?: string;
  textColor?: string;
  gridColor?: string;
  outline?: SlideOutline;
}

export interface SlideChartData {
  labels: string[];
  legends: string[];
  /** The values: one list for each legend. */
  series: number[][];
  /** The places of a scatter chart's values. */
  xSeries?: number[][];
}

export interface SlideChartOptions {
  showLegend?: boolean;
  showDataLabel?: boolean;
  legendPosition?: "t" | "b" | "l" | "r";
  stack?: boolean;
  lineSmooth?: boolean;
  radarFilled?: boolean;
  /** Names of series that run as lines over the bars of the others. */
  lines?: string[];
  /** Whether lines are measured at an axis of their own, on the other side. */
  hasLineAxis?: boolean;
}

export interface SlideLatexElement extends SlideElementBase {
  type: "latex";
  latex: string;
  svg?: string;
  path?: string;
  viewBox?: [width: number, height: number];
  color: string;
  strokeWidth: number;
  fixedRatio: boolean;
  /** The same as a picture, for programs that draw no formulas. */
  rasterSrc?: string;
}

export interface SlideVideoElement extends SlideElementBase {
  type: "video";
  src: string;
  autoplay: boolean;
  loop?: boolean;
  poster?: string;
  /** "mp4". */
  ext?: string;
}

export interface SlideAudioElement extends SlideElementBase {
  type: "audio";
  src: string;
  color: string;
  fixedRatio: boolean;
  loop: boolean;
  autoplay: boolean;
  ext?: string;
}

/** A whiteboard, by its stored picture. */
export interface SlideCanvasElement extends SlideElementBase {
  type: "canvas";
  canvasId: string;
  canvasTitle?: string;
  thumbnail?: string;
}
