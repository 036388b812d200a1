/*
 * Checks how lines with positions on a page become paragraphs, headings and lists. Most tests draw
 * the page as plain text, which a helper turns into lines with coordinates; the one about columns
 * sets them itself. The results are mostly compared as Markdown.
 */
import { expect, it } from "vitest";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { blocksOfLines, type Line } from "./pdfBlocks.ts";

/** Lines below each other; blanks in front of one move it to the right, and a "#" makes it larger. */
function pageOf(text: string): Line[] {
  // Empty lines give no line but still count for the height, so the gap over one is 28 instead of
  // 14 and begins a new paragraph.
  return text.split("\n").flatMap((line, index) => {
    const words = line.trim().replace(/^# /, "");
    // Three blanks move a line by 18, well beyond the 4 within which points belong to the same
    // list.
    const start = (line.length - line.trimStart().length) * 6;
    // A height of 18 against the usual 10 is 1.8 times as large, enough for a heading of the first
    // level.
    const height = line.trim().startsWith("# ") ? 18 : 10;
    return words ? [{ text: words, start, end: start + words.length * 6, y: 700 - index * 14, height }] : [];
  });
}

const LONG = "This line is as long as the page is wide, so that the sentence goes on in the";

// "12." doesn't follow any number and so stays in its sentence, while "4." goes on from "3." even
// behind a paragraph.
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

it("a sentence goes on within each of two columns, and lines of an address stand for themselves", () => {
  const column = (start: number, ...lines: string[]): Line[] =>
    lines.map((text, row) => ({ text, start, end: start + text.length * 5, y: 700 - row * 12, height: 10 }));
  // At 5 for each letter these lines are 225 wide, above the 150 that a paragraph needs at a
  // height of 10. The address is only 55 wide, so each of its lines ends a block.
  const words = "a line of a column with forty-five letters in";
  const { content } = blocksOfLines([
    [
      ...column(50, words, words, "it."),
      ...column(320, words, words, "it."),
      ...column(50, "Ada Birkner", "Hafenweg 3"),
    ],
  ]);
  expect(content.map((block) => block.content![0]!.text)).toEqual([
    `${words} ${words} it.`,
    `${words} ${words} it.`,
    "Ada Birkner",
    "Hafenweg 3",
  ]);
});

// The line "house, and so it" is short, but ends in a letter and is followed by a small one, so
// the sentence goes on. The full stop behind "ends" closes it.
it("a sentence goes on below a picture beside which its lines were short", () => {
  const { content } = blocksOfLines([pageOf(`${LONG}\nhouse, and so it\nends.\n${LONG}`)]);
  expect(documentToMarkdown({ type: "doc", content })).toBe(`${LONG} house, and so it ends.\n\n${LONG}`);
});

it("what stands between two dashes is no point of a list", () => {
  const { content } = blocksOfLines([
    pageOf("Ada Birkner\n– hereinafter called the tenant –\n– rent\n– deposit"),
  ]);
  const words = "Ada Birkner\n\n– hereinafter called the tenant –\n\n- rent\n- deposit";
  expect(documentToMarkdown({ type: "doc", content })).toBe(words);
});
