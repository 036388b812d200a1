/*
 * Draws one slide as positioned boxes over its background, at any zoom. Boxes and font sizes are
 * multiplied by the scale, while outlines stretch with their box through the SVG's viewBox, and
 * the em lengths inside the text follow the font size of their container. Text arrives as an HTML
 * string and passes through cleanSlideHtml on each render before it reaches the DOM.
 */
import DOMPurify from "dompurify";
import { type CSSProperties, memo } from "react";
import type {
  SlideBackground,
  SlideElement,
  SlideImageElement,
  SlidePage,
  SlideShapeElement,
  SlideTextElement,
} from "./model.ts";

export interface SlideViewProps {
  page: SlidePage;
  /** How many pixels one of the deck's canvas gets. */
  scale: number;
  /**
   * The slide's size in the deck's own units, before scale is applied.
   */
  width: number;
  height: number;
}

/** One slide as it looks, to be read. */
export const SlideView = memo(function SlideView({ page, scale, width, height }: SlideViewProps) {
  // Boxes are painted in list order, so the master's elements lie beneath those of the page.
  return (
    <div
      className="relative overflow-hidden text-black scheme-light"
      style={{ ...slideBackgroundStyle(page.background), width: width * scale, height: height * scale }}
    >
      {[...(page.masterElements ?? []), ...page.elements].map((element, at) => (
        <Element key={at} element={element} scale={scale} />
      ))}
    </div>
  );
});

export function slideBackgroundStyle(background: SlideBackground | undefined): CSSProperties {
  if (background?.type === "solid") return { backgroundColor: background.color };
  if (background?.type === "gradient") {
    const { type, rotate, colors } = background.gradient;
    // Positions are shares from 0 to 1; 0.5 is written as 50%.
    const stops = colors.map(({ pos, color }) => `${color} ${Math.round(pos * 100)}%`).join(", ");
    // A CSS angle of 0 points up and 90 points right, so with 90 added a rotate of 0 runs from
    // left to right.
    return {
      background:
        type === "radial" ? `radial-gradient(${stops})` : `linear-gradient(${rotate + 90}deg, ${stops})`,
    };
  }
  // A missing background, an unknown type and an image given as SVG data all end as plain white.
  if (background?.type !== "image" || /^data:image\/svg\+xml/i.test(background.image.src))
    return { backgroundColor: "#ffffff" };
  const { src, size } = background.image;
  // The value repeat is no CSS background size, so it turns into tiling at the image's natural
  // size.
  const isRepeated = size === "repeat";
  return {
    backgroundColor: "#ffffff",
    backgroundImage: `url(${JSON.stringify(src)})`,
    backgroundPosition: "center",
    backgroundSize: isRepeated ? "auto" : size,
    backgroundRepeat: isRepeated ? "repeat" : "no-repeat",
  };
}

function Element({ element, scale }: { element: SlideElement; scale: number }) {
  const { x, y, width, height, rotate, opacity } = element;
  // The rotation is set on the box, so a shape's outline and its words turn together about the
  // centre. Flips are set further in and therefore apply before it.
  const style: CSSProperties = {
    left: x * scale,
    top: y * scale,
    width: width * scale,
    height: height * scale,
    opacity,
    ...(rotate !== 0 && { transform: `rotate(${rotate}deg)` }),
  };
  return (
    <div className="absolute" style={style}>
      {element.type === "text" ? (
        <Words words={element} scale={scale} />
      ) : element.type === "image" ? (
        <Picture element={element} scale={scale} />
      ) : (
        <Shape element={element} scale={scale} />
      )}
    </div>
  );
}

function Picture({
  element: { src, objectFit = "cover", radius = 0, flipH, flipV },
  scale,
}: {
  element: SlideImageElement;
  scale: number;
}) {
  return (
    <img
      src={src}
      alt=""
      draggable={false}
      className="size-full"
      style={{ objectFit, borderRadius: radius * scale, ...flipped({ flipH, flipV }) }}
    />
  );
}

function Shape({ element, scale }: { element: SlideShapeElement; scale: number }) {
  const { viewBox, path, fill, outline, text } = element;
  // Without a kept aspect ratio the path fills the box exactly, and the stroke width scales along
  // with it. The flip is on the svg alone, so the words of a mirrored shape stay readable. Visible
  // overflow keeps the outer half of an outline along the edge.
  return (
    <>
      <svg
        viewBox={`0 0 ${viewBox.join(" ")}`}
        preserveAspectRatio="none"
        className="absolute inset-0 size-full overflow-visible"
        style={flipped(element)}
      >
        <path d={path} fill={fill} stroke={outline?.color} strokeWidth={outline?.width} />
      </svg>
      {text && <Words words={text} scale={scale} />}
    </>
  );
}

const flipped = ({ flipH, flipV }: { flipH?: true | undefined; flipV?: true | undefined }): CSSProperties =>
  flipH || flipV ? { transform: `scale(${flipH ? -1 : 1}, ${flipV ? -1 : 1})` } : {};

/**
 * What a text element and the words inside a shape have in common, so that Words can draw both.
 */
type WordsOf = Pick<
  SlideTextElement,
  "content" | "defaultFontSize" | "defaultColor" | "defaultFontName" | "verticalAlign"
>;

function Words({ words, scale }: { words: WordsOf; scale: number }) {
  // The scaled font size is the base for the em values in content: 32 at a scale of 0.5 gives 16
  // pixels, and a run of 0.750em then shows at 12.
  const { content, defaultFontSize, defaultColor, defaultFontName, verticalAlign } = words;
  return (
    <div
      className="relative flex size-full flex-col [overflow-wrap:anywhere]"
      style={{
        justifyContent: { top: "flex-start", middle: "center", bottom: "flex-end" }[verticalAlign],
        fontSize: defaultFontSize * scale,
        color: defaultColor,
        fontFamily: defaultFontName && `${JSON.stringify(defaultFontName)}, sans-serif`,
      }}
      // oxlint-disable-next-line react/no-danger -- only harmless marks are left in it
      dangerouslySetInnerHTML={{ __html: cleanSlideHtml(content) }}
    />
  );
}

const TAGS =
  "p span div br b i u em strong sub sup h1 h2 h3 h4 h5 h6 ul ol li table tr td th thead tbody img a".split(
    " ",
  );
const ATTRIBUTES = "class style src alt href colspan rowspan".split(" ");

/** Loads nothing from elsewhere, wherever the text comes from. */
export function cleanSlideHtml(html: string): string {
  // Must run before the replacements below: they look for attributes in double quotes, which is
  // how the sanitizer's serialized output writes them.
  const clean = DOMPurify.sanitize(html, { ALLOWED_TAGS: TAGS, ALLOWED_ATTR: ATTRIBUTES });
  // A style that mentions url, image or a backslash is dropped whole, the backslash because CSS
  // escapes can spell the other words. A src stays if it is a blob or image data other than SVG:
  // data:image/png is kept, while data:image/svg+xml and web addresses go.
  return clean
    .replaceAll(/ style="[^"]*(?:url|image|\\)[^"]*"/gi, "")
    .replaceAll(/ src="(?!data:image\/(?!svg)|blob:)[^"]*"/gi, "");
}
