/*
 * Defines the document nodes for tables, whiteboards and HTML pages on top of ownNode. Tables and
 * pages share writtenAs, where one type string serves both reading and writing, so a copied block
 * is recognized when pasted. HtmlBlock replaces the writing by a frame and keeps the parse rule.
 */
import { mergeAttributes, type Node } from "@tiptap/core";
import { normalizeHtmlBlockHeight } from "#protocol/docs/directives.ts";
import { DEFAULT_HTML_TITLE } from "#protocol/docs/nodes.ts";
import { ownNode } from "../editor/ownNode.ts";
import { sanitizeHtmlBlockSrc } from "./html/htmlBlock.ts";

/** Blocks that show something else. In HTML they look as exports and public pages write them, so that both can be pasted. */

export const TableBlock = writtenAs("kivdataBlock", "kivdata-block");

export const WhiteboardBlock = ownNode("kivwhiteboard").extend({ draggable: true });

export const HtmlBlock = writtenAs("htmlBlock", "html-block").extend({
  renderHTML({ node: { attrs }, HTMLAttributes }) {
    const src = sanitizeHtmlBlockSrc(attrs["src"]);
    // Scripts run, but without allow-same-origin the page has an opaque origin and can't reach the
    // document around it. An address that was turned down leaves the frame without a src
    // attribute.
    const frame = {
      sandbox: "allow-scripts allow-popups",
      loading: "lazy",
      title: String(attrs["title"] ?? "").trim() || DEFAULT_HTML_TITLE,
      style: `width:100%;height:${normalizeHtmlBlockHeight(attrs["height"])}px;border:0`,
      ...(src && { src }),
    };
    const data = { "data-type": "html-block", class: "html-block" };
    return ["div", mergeAttributes(HTMLAttributes, data), ["iframe", frame]];
  },
});

function writtenAs(name: "kivdataBlock" | "htmlBlock", type: string): Node {
  return ownNode(name).extend({
    draggable: true,
    parseHTML: () => [{ tag: `div[data-type="${type}"]` }],
    renderHTML: ({ node, HTMLAttributes }) => [
      "div",
      mergeAttributes(HTMLAttributes, { "data-type": type }),
      String(node.attrs["title"] ?? ""),
    ],
  });
}
