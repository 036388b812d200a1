import type { CSSProperties, ReactNode } from "react";
import { wordsTransform } from "#protocol/slides/appearance.ts";
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { SlideShapeElement, SlideShapeText } from "#protocol/slides/model.ts";
import { fontStack } from "../fonts.ts";
import { SlideHtml } from "../text/slideHtml.tsx";
import { PLACES } from "../text/textBoxStyle.ts";

interface ShapeTextProps {
  element: SlideShapeElement;
  text: SlideShapeText;
}

export const ShapeText = ({ element, text }: ShapeTextProps) => (
  <ShapeTextBox element={element} text={text}>
    <SlideHtml className={`kivslide-shape-text kivslide-shape-text-${element.id}`} html={text.content} />
  </ShapeTextBox>
);

interface ShapeTextBoxProps extends ShapeTextProps {
  children: ReactNode;
}

/** Where the words of a shape stand, read or written. They are cut at its box, not at its outline: that would cut letters. */
export const ShapeTextBox = ({ element, text, children }: ShapeTextBoxProps) => (
  <div style={{ ...boxStyle(text), transform: wordsTransform(element) }}>{children}</div>
);

const boxStyle = (text: SlideShapeText): CSSProperties => ({
  position: "absolute",
  inset: 0,
  zIndex: 5,
  boxSizing: "border-box",
  display: "flex",
  flexDirection: "column",
  justifyContent: PLACES[text.verticalAlign],
  padding: 8,
  overflow: "hidden",
  overflowWrap: "break-word",
  textAlign: text.align,
  fontSize: text.defaultFontSize,
  fontFamily: fontStack(text.defaultFontName),
  color: cssColor(text.defaultColor),
});
