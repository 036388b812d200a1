import type { DocumentNode } from "./nodes.ts";
import type { WriterOptions } from "./toMarkdown.ts";

export function documentToHtml(_document: DocumentNode, _options: WriterOptions = {}): string {
  return "";
}
