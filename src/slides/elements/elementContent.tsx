import { type CSSProperties, memo } from "react";
import { flipTransform, shadowToBoxShadow, shadowToDropShadow } from "#protocol/slides/appearance.ts";
import { cssColor } from "#protocol/slides/cssColor.ts";
import type {
  SlideElement,
  SlideOutline,
  SlideShapeElement,
  SlideTextElement,
} from "#protocol/slides/model.ts";
import { getPresetShapePath } from "#protocol/slides/shapes/shapes.ts";
import { sanitizeSlideHtml } from "../text/sanitizeSlideHtml.ts";

/** Where an element is drawn: on the canvas, in small copies, in the show, or for files. */
export type ElementMode = "edit" | "small" | "show" | "print";

export interface ElementContentProps {
  element: SlideElement;
  mode: ElementMode;
}

/** What stands in an element's frame, in all places alike. A kind that this version doesn't know is drawn as nothing. */
export const ElementContent = memo(function ElementContent({ element }: ElementContentProps) {
  switch (element.type) {
    case "text":
      return <TextContent element={element} />;
    case "shape":
      return <ShapeContent element={element} />;
    default:
      return null;
  }
});

/** The frame of an element on its page. */
export const frameStyle = (element: SlideElement): CSSProperties => ({
  position: "absolute",
  left: element.x,
  top: element.y,
  width: element.width,
  height: element.height,
  opacity: element.opacity,
  transform: [flipTransform(element), element.rotate && `rotate(${element.rotate}deg)`]
    .filter(Boolean)
    .join(" "),
  contain: "layout style",
});

const PLACES = { top: "flex-start", middle: "center", bottom: "flex-end" } as const;
const DEFAULT_MARGIN = { top: 3.6, right: 7.2, bottom: 3.6, left: 7.2 };

export function getTextBoxStyle(element: SlideTextElement, isEditing = false): CSSProperties {
  const { top, right, bottom, left } = { ...DEFAULT_MARGIN, ...element.margin };
  const { defaultFontSize, wordSpace, shadow, outline } = element;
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
    overflow: "hidden",
    overflowWrap: "break-word",
    boxShadow: shadow && shadowToBoxShadow(shadow),
    border: outline && borderOf(outline),
    cursor: isEditing ? "text" : "default",
  };
}

export const fontStack = (name: string | undefined): string | undefined =>
  name ? `${JSON.stringify(name)}, "Inter Variable", "Noto Sans SC", sans-serif` : undefined;

const borderOf = ({ width, style, color }: SlideOutline) =>
  `${width}px ${style === "solid" || style === "dotted" ? style : "dashed"} ${cssColor(color) ?? "#000000"}`;

function TextContent({ element }: { element: SlideTextElement }) {
  return (
    <div id={`kivslide-text-${element.id}`} style={getTextBoxStyle(element)}>
      <SlideHtml className="kivslide-text-content" html={element.content} />
    </div>
  );
}

function ShapeContent({ element }: { element: SlideShapeElement }) {
  const { width, height, viewBox, pathFormula, path, keypoints, fill, outline, shadow, text } = element;
  const [boxWidth, boxHeight] = pathFormula ? [width, height] : viewBox;
  return (
    <>
      <svg
        viewBox={`0 0 ${boxWidth} ${boxHeight}`}
        preserveAspectRatio="none"
        style={{
          position: "absolute",
          width: "100%",
          height: "100%",
          overflow: "visible",
          filter: shadow && shadowToDropShadow(shadow),
        }}
      >
        <path
          d={getPresetShapePath(pathFormula, path, width, height, keypoints)}
          fill={fill === "transparent" || fill === "none" ? "none" : cssColor(fill)}
          stroke={outline && cssColor(outline.color)}
          strokeWidth={outline && (outline.width || 1)}
          vectorEffect="non-scaling-stroke"
        />
      </svg>
      {text && (
        <div
          style={{
            position: "absolute",
            inset: 0,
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
          }}
        >
          <SlideHtml className={`kivslide-shape-text-${element.id}`} html={text.content} />
        </div>
      )}
    </>
  );
}

function SlideHtml({ className, html }: { className: string; html: string }) {
  return (
    <div
      className={className}
      // oxlint-disable-next-line react/no-danger -- only what a text may hold is left in it
      dangerouslySetInnerHTML={{ __html: sanitizeSlideHtml(html) }}
    />
  );
}
