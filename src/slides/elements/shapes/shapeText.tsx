/*
 * Places a shape's words in a flex column laid over the whole box of the shape. ShapeText fills it
 * with stored HTML, while ShapeTextBox takes any children, so that other content can stand in
 * exactly the same place. The look comes from boxStyle, which asks paddingOf for the inner
 * distances only when the text has a margin of its own.
 */
import { type CSSProperties, type ReactNode, useRef } from "react";
import { wordsTransform } from "#protocol/slides/appearance.ts";
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { SlideMargin, SlideShapeElement, SlideShapeText } from "#protocol/slides/model.ts";
import { wordsAreaOf } from "#protocol/slides/shapes/wordsArea.ts";
import { ptToPx, roundTo } from "#protocol/slides/units.ts";
import { fontStack } from "../fonts.ts";
import { columnStyle, useKeptColumns } from "../text/columns.ts";
import { SlideHtml } from "../text/slideHtml.tsx";
import { PLACES } from "../text/textBoxStyle.ts";

interface ShapeTextProps {
  element: SlideShapeElement;
  text: SlideShapeText;
}

export const ShapeText = ({ element, text }: ShapeTextProps) => (
  <ShapeTextBox element={element} text={text}>
    <SlideHtml
      className={`kivslide-text-content kivslide-shape-text kivslide-shape-text-${element.id}`}
      html={text.content}
    />
  </ShapeTextBox>
);

interface ShapeTextBoxProps extends ShapeTextProps {
  children: ReactNode;
}

/**
 * Where the words of a shape stand, read or written. They are cut at its box, not at its outline: that would cut letters.
 * Those from office files go on beyond it, as there.
 */
export function ShapeTextBox({ element, text, children }: ShapeTextBoxProps) {
  const box = useRef<HTMLDivElement>(null);
  // Called on each render with a flag instead of inside a condition, since hooks must run in the
  // same order every time.
  useKeptColumns(box, text.columns !== undefined);
  return (
    <div ref={box} style={{ ...boxStyle(element, text), transform: wordsTransform(element) }}>
      {children}
    </div>
  );
}

/**
 * The margin decides two things at once: with one, the padding is worked out and words may run
 * over; without one, it is 8 px all round and the words are cut. The column style is spread last,
 * so what it sets wins over the entries above it.
 */
const boxStyle = (element: SlideShapeElement, text: SlideShapeText): CSSProperties => ({
  position: "absolute",
  inset: 0,
  zIndex: 5,
  boxSizing: "border-box",
  display: "flex",
  flexDirection: "column",
  justifyContent: PLACES[text.verticalAlign],
  padding: text.margin ? paddingOf(element, text.margin) : 8,
  overflow: text.margin ? "visible" : "hidden",
  overflowWrap: "break-word",
  textAlign: text.align,
  fontSize: text.defaultFontSize,
  fontFamily: fontStack(text.defaultFontName),
  color: cssColor(text.defaultColor),
  ...columnStyle(text, false),
});

function paddingOf(
  { pathFormula, keypoints, width, height }: SlideShapeElement,
  margin: SlideMargin,
): string {
  // Each side gets the room that the outline takes there plus the text's margin. CSS allows no
  // negative padding, so 12 from the area and -20 from the margin give 0px, not -8px.
  const area = wordsAreaOf(pathFormula, keypoints, width, height);
  return (["top", "right", "bottom", "left"] as const)
    .map((side) => `${roundTo(Math.max(0, area[side] + ptToPx(margin[side])), 2)}px`)
    .join(" ");
}
