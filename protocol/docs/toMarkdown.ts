import type { DocumentNode } from "./nodes.ts";

export interface WriterOptions {
  /**
   * For readers outside: lists that every program understands, stored pictures by their addresses, all that a table
   * holds. Without it the text has the form in which documents are stored.
   */
  whole?: boolean;
  /** Addresses of stored pictures by file id. */
  assets?: Readonly<Record<string, { url: string }>>;
}

export function documentToMarkdown(_document: DocumentNode, _options: WriterOptions = {}): string {
  return "";
}
