/*
 * Picks the view that draws an element by the element's type, and passes on the mode and the
 * states of selecting and editing to the views that take them. Text and media are decided further
 * here: text by editing and then by mode, media by mode alone. The other kinds get one view each,
 * whatever the mode.
 */
import { memo } from "react";
import type { SlideElement, SlideTextElement } from "#protocol/slides/model.ts";
import { writtenContent } from "#protocol/slides/unwritten.ts";
import { CanvasElementView } from "./canvasElementView.tsx";
import { ChartElementView } from "./charts/chartElementView.tsx";
import { LatexElementView } from "./formulas/latexElementView.tsx";
import type { ElementMode } from "./frame.ts";
import { LineElementView } from "./lines/lineElementView.tsx";
import { AudioElementView, MediaStill, VideoElementView } from "./media/mediaViews.tsx";
import { ImageElementView } from "./pictures/imageElementView.tsx";
import { ShapeElementView } from "./shapes/shapeElementView.tsx";
import { TableElementView } from "./tables/tableElementView.tsx";
import { FittedText } from "./text/fittedText.tsx";
import { TextElementView } from "./text/textElementView.tsx";
import { WritingParts } from "./writingParts.tsx";
import { TextElementEditor } from "./writing.ts";

export interface ElementContentProps {
  /**
   * The memo compares props by identity, so a changed element must come as a new object; one
   * altered in place would not be drawn again.
   */
  element: SlideElement;
  mode: ElementMode;
  /** Whether the element is selected by itself, on the canvas. */
  isSelected?: boolean;
  /** Whether somebody writes in the element, or chooses what shows of it. */
  isEditing?: boolean;
}

/** What stands in an element's frame, in all places alike. A kind that this version doesn't know is drawn as nothing. */
export const ElementContent = memo(function ElementContent({
  element,
  mode,
  isSelected = false,
  isEditing = false,
}: ElementContentProps) {
  switch (element.type) {
    case "text":
      // Editing is asked before the mode, so the editor wins in any mode.
      if (isEditing) return <WrittenText element={element} />;
      if (mode === "edit") return <FittedText element={element} />;
      // The content is replaced in a copy, which leaves the element that came in as it was.
      return <TextElementView element={{ ...element, content: writtenContent(element.content) }} />;
    case "image":
      return <ImageElementView element={element} mode={mode} isEditing={isEditing} />;
    case "shape":
      return <ShapeElementView element={element} isSelected={isSelected} isEditing={isEditing} />;
    case "line":
      return <LineElementView element={element} mode={mode} />;
    case "chart":
      return <ChartElementView element={element} mode={mode} />;
    case "table":
      return <TableElementView element={element} mode={mode} isEditing={isEditing} />;
    case "latex":
      return <LatexElementView element={element} />;
    case "video":
    case "audio":
      // Both kinds share one still picture in small views and in print; the players appear in the
      // remaining modes.
      if (mode === "small" || mode === "print") return <MediaStill element={element} />;
      return element.type === "video" ? (
        <VideoElementView element={element} />
      ) : (
        <AudioElementView element={element} />
      );
    case "canvas":
      return <CanvasElementView element={element} />;
    default:
      return null;
  }
});

/**
 * Gives WritingParts the same text twice, as the editor and as a plain view for `still`. That view
 * takes the content as it is stored, without the writtenContent step that text outside of editing
 * goes through.
 */
const WrittenText = ({ element }: { element: SlideTextElement }) => (
  <WritingParts still={<TextElementView element={element} />}>
    <TextElementEditor element={element} />
  </WritingParts>
);
