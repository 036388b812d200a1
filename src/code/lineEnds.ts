export const normalizeLineEndings = (text: string) => text.replace(/\r\n?/g, "\n");

/** A line end at the end begins no further line. */
export function countTextLines(text: string): number {
  const lines = normalizeLineEndings(text).split("\n");
  return lines.length - (lines.at(-1) === "" ? 1 : 0);
}
