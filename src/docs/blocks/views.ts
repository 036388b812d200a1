import type { NodeViewRenderer } from "@tiptap/core";
import { ReactNodeViewRenderer } from "@tiptap/react";
import type { NodeName } from "#protocol/docs/nodes.ts";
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
  htmlBlock: () => ReactNodeViewRenderer(HtmlBlockView),
  kivdataBlock: () => ReactNodeViewRenderer(KivDataBlockView),
  kivwhiteboard: () => ReactNodeViewRenderer(CanvasBlockView),
};
