import type { DocumentNode } from "./nodes.ts";

/** What people read, a line for each block. For lists, search and the history. */
export function documentToPlaintext(_document: DocumentNode): string {
  return "";
}

export function plaintextFromMarkdown(_markdown: string): string {
  return "";
}
