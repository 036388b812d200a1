/*
 * Draws a shape as an SVG path with its fill, outline and shadow, and lays its text on top. While
 * the text is being edited, the editor takes the place of the still text; while the shape is
 * merely selected, handles for its keypoints appear. A handle's drag comes back as draft keypoints
 * held here, so the path follows the mouse before the deck is written.
 */
import { useId, useState } from "react";
import { shadowToDropShadow } from "#protocol/slides/appearance.ts";
import { cssColor } from "#protocol/slides/cssColor.ts";
import { isVisible } from "#protocol/slides/inks.ts";
import type { SlideShapeElement, SlideShapeText } from "#protocol/slides/model.ts";
import { getPresetShapePath } from "#protocol/slides/shapes/shapes.ts";
import { useAssetAddress } from "../assets.ts";
import { outlineStroke } from "../strokes.ts";
import { GradientDefinition } from "./gradient.tsx";
import { ShapeAdjustHandles } from "./shapeAdjustHandles.tsx";
import { ShapeText } from "./shapeText.tsx";
import { WritingParts } from "../writingParts.tsx";
import { ShapeTextEditor } from "../writing.ts";

export interface ShapeElementViewProps {
  element: SlideShapeElement;
  isSelected?: boolean;
  isEditing?: boolean;
}

const ACCENT = "#5b9bd5";
/** The look of a text in a shape in which nobody has written yet. */
const newText = ({ fill }: SlideShapeElement): SlideShapeText => ({
  content: "",
  defaultColor: isVisible("#000000", fill) ? "#000000" : "#ffffff",
  defaultFontSize: 18,
  align: "center",
  verticalAlign: "middle",
});

export function ShapeElementView({ element: stored, isSelected, isEditing }: ShapeElementViewProps) {
  const [keypointsOnTheWay, setKeypointsOnTheWay] = useState<number[]>();
  // Everything below, the handles included, uses this merged element, so path and handles stay
  // together during a drag. When the gesture ends the draft is cleared and the stored keypoints
  // count again.
  const element = keypointsOnTheWay ? { ...stored, keypoints: keypointsOnTheWay } : stored;
  const { id, width, height, viewBox, pathFormula, path, keypoints, shadow, gradient, pattern } = element;
  // A shape without text gets a blank one only while it is edited; otherwise no text is drawn at
  // all.
  const text = element.text ?? (isEditing ? newText(element) : undefined);
  // the same deck may be drawn many times, and what is defined in a hidden place would vanish everywhere
  const place = useId();
  const definition = (kind: string) => `${kind}-${id}${place}`;
  const picture = useAssetAddress(pattern);
  // A preset path is computed for the element's real size, so its box is that size. Any other path
  // keeps the coordinates of its own `viewBox` and is stretched: a box of 100 by 100 in a shape of
  // 300 by 150 grows threefold across and by half down.
  const [boxWidth, boxHeight] = pathFormula ? [width, height] : viewBox;
  const outline = getPresetShapePath(pathFormula, path, width, height, keypoints);
  const still = text && <ShapeText element={element} text={text} />;

  return (
    <>
      <svg
        viewBox={`0 0 ${boxWidth} ${boxHeight}`}
        preserveAspectRatio="none"
        aria-hidden
        style={{
          position: "absolute",
          width: "100%",
          height: "100%",
          overflow: "visible",
          filter: shadow && shadowToDropShadow(shadow),
        }}
      >
        <defs>
          {picture ? (
            <pattern id={definition("pat")} width={1} height={1}>
              <image
                href={picture}
                width={boxWidth}
                height={boxHeight}
                preserveAspectRatio="xMidYMid slice"
              />
            </pattern>
          ) : (
            gradient && <GradientDefinition id={definition("grad")} gradient={gradient} />
          )}
        </defs>
        <path
          d={outline}
          fill={
            picture
              ? `url(#${definition("pat")})`
              : gradient
                ? `url(#${definition("grad")})`
                : fillOf(element.fill)
          }
          {...outlineStroke(element.outline)}
        />
      </svg>
      {isEditing && text ? (
        <WritingParts still={still}>
          <ShapeTextEditor element={element} text={text} />
        </WritingParts>
      ) : (
        still
      )}
      {isSelected && !isEditing && <ShapeAdjustHandles element={element} onDraft={setKeypointsOnTheWay} />}
    </>
  );
}

/**
 * Both words for no fill give `none`. A colour for which `cssColor` has no answer falls back to
 * the accent, so the shape stays visible.
 */
const fillOf = (fill: string | undefined) =>
  fill === "transparent" || fill === "none" ? "none" : (cssColor(fill) ?? ACCENT);
