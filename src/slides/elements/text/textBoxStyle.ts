/*
 * Turns the stored settings of a text element into the CSS of its box. Missing margins are filled
 * from defaults, and the column style is spread after the plain properties, so it wins where both
 * name the same one. Settings that are undefined stay undefined, and React leaves them out.
 */
import type { CSSProperties } from "react";
import { shadowToBoxShadow, wordsTransform } from "#protocol/slides/appearance.ts";
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { SlideTextElement, VerticalAlign } from "#protocol/slides/model.ts";
import { fontStack } from "../fonts.ts";
import { outlineBorder } from "../strokes.ts";
import { columnStyle } from "./columns.ts";

/**
 * Used as justifyContent in a flex column, which follows the block direction: in vertical-rl text
 * "flex-start" is the right edge, not the upper one.
 */
export const PLACES: Readonly<Record<VerticalAlign, string>> = {
  top: "flex-start",
  middle: "center",
  bottom: "flex-end",
};
/**
 * In points, for each side that the element leaves out.
 */
const DEFAULT_MARGIN = { top: 3.6, right: 7.2, bottom: 3.6, left: 7.2 };

/** The style of a text box, read or written. */
export function getTextBoxStyle(element: SlideTextElement, isEditing = false): CSSProperties {
  // The spread goes by presence, so a given 0 is kept: { left: 0 } ends as the padding "3.6pt
  // 7.2pt 3.6pt 0pt".
  const { top, right, bottom, left } = { ...DEFAULT_MARGIN, ...element.margin };
  const { defaultFontSize, wordSpace, shadow, outline, paragraphSpace } = element;
  return {
    display: "flex",
    flexDirection: "column",
    justifyContent: PLACES[element.verticalAlign],
    width: "100%",
    height: "100%",
    boxSizing: "border-box",
    padding: `${top}pt ${right}pt ${bottom}pt ${left}pt`,
    fontFamily: fontStack(element.defaultFontName),
    fontSize: defaultFontSize && `${defaultFontSize}pt`,
    fontWeight: element.defaultFontWeight,
    color: cssColor(element.defaultColor),
    textAlign: element.defaultTextAlign,
    lineHeight: element.lineHeight,
    letterSpacing: wordSpace && `${wordSpace}px`,
    background: cssColor(element.fill) ?? "transparent",
    writingMode: element.vertical ? "vertical-rl" : undefined,
    // nobody writes where they can't see it
    overflow: isEditing ? "visible" : "hidden",
    overflowWrap: "break-word",
    boxShadow: shadow && shadowToBoxShadow(shadow),
    border: outline && outlineBorder(outline),
    cursor: isEditing ? "text" : undefined,
    transform: wordsTransform(element),
    ...columnStyle(element, element.autoFit !== undefined),
    // slides.css puts it between the paragraphs
    ...(paragraphSpace && { "--paragraph-space": `${paragraphSpace}pt` }),
  };
}
