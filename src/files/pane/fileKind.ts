import { endingOf, mediaTypeOf } from "#protocol/mediaTypes.ts";

export type FileKind = "text" | "markdown" | "picture" | "pdf" | "video" | "audio";

/** The kind of a file by its name; whether something else is text after all, its content tells. */
export function kindOfName(name: string): FileKind {
  const type = mediaTypeOf(name);
  if (type === "application/pdf") return "pdf";
  if (type.startsWith("image/")) return "picture";
  if (type) return type.startsWith("video/") ? "video" : "audio";
  return ["md", "markdown", "mdx"].includes(endingOf(name)) ? "markdown" : "text";
}

/** No text has zeros, and hardly any has letters that can't be read. */
export function isBinary(content: string): boolean {
  const start = content.slice(0, 8_000);
  return start.includes("\0") || start.split("\uFFFD").length - 1 > start.length / 50;
}
