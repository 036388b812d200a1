import { type DocumentNode, EMPTY_DOCUMENT } from "./nodes.ts";

/** Its blocks have no ids yet: `normalizeForEditor` gives them. */
export function markdownToDocument(_markdown: string): DocumentNode {
  return EMPTY_DOCUMENT;
}
