import type { NodeViewRenderer } from "@tiptap/core";
import type { NodeName } from "#protocol/docs/nodes.ts";

/** How blocks look that are more than text. Without a view a block shows its name. */
export const blockViews: Partial<Record<NodeName, () => NodeViewRenderer>> = {};
