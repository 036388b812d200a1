export type FileKind = "text" | "markdown" | "picture";

const PICTURES: Partial<Record<string, string>> = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  avif: "image/avif",
  bmp: "image/bmp",
  ico: "image/x-icon",
  svg: "image/svg+xml",
};

export const endingOf = (name: string): string => /\.(\w+)$/.exec(name)?.[1]?.toLowerCase() ?? "";

/** By its name; whether something else is text after all, its content tells. */
export function kindOfName(name: string): FileKind {
  const ending = endingOf(name);
  if (PICTURES[ending]) return "picture";
  return ["md", "markdown", "mdx"].includes(ending) ? "markdown" : "text";
}

export const pictureTypeOf = (name: string): string => PICTURES[endingOf(name)] ?? "";

/** No text has zeros, and hardly any has letters that can't be read. */
export function isBinary(content: string): boolean {
  const start = content.slice(0, 8_000);
  return start.includes("\0") || start.split("\uFFFD").length - 1 > start.length / 50;
}
