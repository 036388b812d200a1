import type { DocumentNode } from "#protocol/docs/nodes.ts";

/** Plain text: each line is a paragraph, whatever signs stand in it. */
export const linesToDocument = (text: string): DocumentNode => ({
  type: "doc",
  content: text
    .split(/\r\n?|\n/)
    .map((line) => ({ type: "paragraph", ...(line && { content: [{ type: "text", text: line }] }) })),
});
