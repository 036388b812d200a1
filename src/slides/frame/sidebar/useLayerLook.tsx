/*
 * Finds a label and an icon for an element of the page. The label is the first of these that isn't
 * empty: the given name, words read from the content, the translated kind, the raw type. Reading
 * words may mean parsing HTML, so they are remembered per element object, which holds as long as a
 * changed element is a new object.
 */
import {
  ChartColumn,
  Film,
  Image,
  type LucideIcon,
  Presentation,
  Sigma,
  Spline,
  Square,
  Table2,
  Type,
  Volume2,
} from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { SlideElement, SlideElementType } from "#protocol/slides/model.ts";

/**
 * Typed as a full record, so a kind added to the model doesn't compile until it has an icon here.
 */
const ICONS: Record<SlideElementType, LucideIcon> = {
  text: Type,
  image: Image,
  shape: Square,
  line: Spline,
  table: Table2,
  chart: ChartColumn,
  latex: Sigma,
  video: Film,
  audio: Volume2,
  canvas: Presentation,
};

/**
 * Counted in UTF-16 units. It cuts formulas and words from HTML, but not names or chart titles.
 */
const LONGEST_LABEL = 60;

/** The look by which people know an element: its name, its words, or else its kind. */
export function useLayerLook(): (element: SlideElement) => { label: string; icon: ReactNode } {
  const { t } = useTranslation("kivslide");
  const kinds: Record<Exclude<SlideElementType, "canvas">, string> = {
    text: t("element.type.text", "文本"),
    image: t("element.type.image", "图片"),
    shape: t("element.type.shape", "形状"),
    line: t("element.type.line", "线条"),
    chart: t("element.type.chart", "图表"),
    table: t("element.type.table", "表格"),
    latex: t("element.type.latex", "公式"),
    video: t("element.type.video", "视频"),
    audio: t("element.type.audio", "音频"),
  };
  return (element) => {
    // a newer version may know more kinds
    const Icon = ICONS[element.type] ?? Square;
    // A canvas is known by its own title and so has no entry among the kinds.
    const kind = element.type === "canvas" ? element.canvasTitle : kinds[element.type];
    return { label: element.name || wordsOf(element) || kind || element.type, icon: <Icon size={14} /> };
  };
}

/** An element that is the same object has the same words. */
const known = new WeakMap<SlideElement, string>();

function wordsOf(element: SlideElement): string {
  // An empty string counts as known, so an element without words isn't parsed again.
  const words = known.get(element) ?? readWords(element);
  known.set(element, words);
  return words;
}

function readWords(element: SlideElement): string {
  if (element.type === "chart") return element.chartTitle ?? "";
  if (element.type === "latex") return element.latex.slice(0, LONGEST_LABEL);
  const html =
    element.type === "text" ? element.content : element.type === "shape" ? element.text?.content : "";
  // Below, a space goes in before each closing paragraph tag because `textContent` joins blocks
  // without a gap: "<p>One</p><p>Two</p>" becomes "One Two" and not "OneTwo".
  if (!html) return "";
  // a document of its own loads and runs nothing
  const { textContent } = new DOMParser().parseFromString(html.replaceAll("</p>", " </p>"), "text/html").body;
  return textContent.replace(/\s+/g, " ").trim().slice(0, LONGEST_LABEL);
}
