import type { NodeViewRenderer } from "@tiptap/core";
import { ReactNodeViewRenderer, type ReactNodeViewProps } from "@tiptap/react";
import { type ComponentType, createElement } from "react";
import type { NodeName } from "#protocol/docs/nodes.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { CanvasBlockView } from "./canvasBlockView.tsx";
import { HtmlBlockView } from "./html/htmlBlockView.tsx";
import { imageView } from "./images/imageView.ts";
import { KivDataBlockView } from "./tables/kivDataBlockView.tsx";
import { youtubeView } from "./youtubeView.ts";

/** How blocks look that are more than text. Without a view a block shows its name. */
export const blockViews: Partial<Record<NodeName, () => NodeViewRenderer>> = {
  image: imageView,
  youtube: youtubeView,
  // of these a document has few
  htmlBlock: () => drawnBy(HtmlBlockView),
  kivdataBlock: () => drawnBy(KivDataBlockView),
  kivwhiteboard: () => drawnBy(CanvasBlockView),
};

/**
 * Draws a block. One that fails leaves the rest of the document to read and to write, and is drawn again when it has
 * changed.
 */
const drawnBy = (View: ComponentType<ReactNodeViewProps>): NodeViewRenderer =>
  ReactNodeViewRenderer((props: ReactNodeViewProps) =>
    createElement(ErrorBoundary, { resetKeys: [props.node] }, createElement(View, props)),
  );
