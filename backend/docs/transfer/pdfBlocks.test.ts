import { expect, it } from "vitest";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { blocksOfLines, type Line } from "./pdfBlocks.ts";

/** Lines below each other; blanks in front of one move it to the right, and a "#" makes it larger. */
function pageOf(text: string): Line[] {
  return text.split("\n").flatMap((line, index) => {
    const words = line.trim().replace(/^# /, "");
    const start = (line.length - line.trimStart().length) * 6;
    const height = line.trim().startsWith("# ") ? 18 : 10;
    return words ? [{ text: words, start, end: start + words.length * 6, y: 700 - index * 14, height }] : [];
  });
}

const LONG = "This line is as long as the page is wide, so that the sentence goes on in the";

it("makes lists of the points on a page, one within the other, and no point of a date", () => {
  const { content, title } = blocksOfLines([
    pageOf(`# Rules
${LONG}
12. June of the year.
1. ${LONG}
   second line.
2. Second
   a) inner
   b) other
      • dot
3. Third

Between.
4. Fourth`),
  ]);
  expect(title).toBe("Rules");
  expect(documentToMarkdown({ type: "doc", content }, { whole: true })).toBe(`# Rules

${LONG} 12. June of the year.

1. ${LONG} second line.
2. Second
   1. inner
   2. other
      - dot
3. Third

Between.

4. Fourth`);
});
