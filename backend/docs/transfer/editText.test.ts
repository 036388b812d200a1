/*
 * Runs edits on small documents and compares the resulting nodes. Two things are checked: that the
 * words change as asked, and that whatever an edit doesn't concern survives. For the latter, toBe
 * asks for the very same object, which is stricter than equal content.
 */
import { expect, it } from "vitest";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { editText } from "./editText.ts";

const text = (words: string, ...marks: string[]): DocumentNode => ({
  type: "text",
  text: words,
  ...(marks.length > 0 && { marks: marks.map((type) => ({ type })) }),
});
const paragraph = (blockId: string, ...content: DocumentNode[]): DocumentNode => ({
  type: "paragraph",
  attrs: { blockId },
  content,
});
const doc = (...content: DocumentNode[]): DocumentNode => ({ type: "doc", content });
const cell = (...content: DocumentNode[]): DocumentNode => ({
  type: "tableCell",
  attrs: { colwidth: [120] },
  content,
});

it("what Markdown can't tell stays on the words that stay", () => {
  // Neither the width nor the underlines may get lost, though the block that holds them is read
  // anew from its text.
  const picture = { type: "image", attrs: { fileId: "f", width: 120, blockId: "p" } };
  const now = doc(
    paragraph(
      "a",
      text("Red", "underline"),
      text(" is the old "),
      text("rose 🌹", "bold", "underline"),
      picture,
    ),
    paragraph("b", text("Else", "underline")),
  );
  const next = editText(now, { edits: [{ old_text: "old", new_text: "new" }] });
  expect(next).toEqual(
    doc(
      paragraph(
        "a",
        text("Red", "underline"),
        text(" is the new "),
        text("rose 🌹", "bold", "underline"),
        picture,
      ),
      now.content![1]!,
    ),
  );
  expect(next.content![1]).toBe(now.content![1]);
});

it("a table keeps its other cells as they are", () => {
  // Two paragraphs and an underline in one cell: reading the table back from its text alone
  // wouldn't give this cell again.
  const other = cell(paragraph("", text("one", "underline")), paragraph("", text("two")));
  const table = (word: string) => ({
    type: "table",
    attrs: { blockId: "t" },
    content: [{ type: "tableRow", content: [cell(paragraph("", text(word))), other] }],
  });
  const { content } = editText(doc(table("old")), { edits: [{ old_text: "old", new_text: "new" }] });
  const [first, second] = content![0]!.content![0]!.content!;
  expect(second).toBe(other);
  expect(first!.attrs!.colwidth).toEqual([120]);
  expect(first!.content![0]!.content).toEqual([text("new")]);
});

it.each([
  ["over the end of a block", "one\n\ntwo", "one and two", ["one and two", "three"]],
  ["into several blocks", "two", "two\n\nand a half", ["one", "two", "and a half", "three"]],
  ["into nothing", "two\n\n", "", ["one", "three"]],
])("an edit reaches %s", (_, old_text, new_text, expected) => {
  const now = doc(...["one", "two", "three"].map((word) => paragraph(word, text(word))));
  const { content } = editText(now, { edits: [{ old_text, new_text }] });
  expect(content!.map((block) => block.content![0]!.text)).toEqual(expected);
  // In the last case the text is "one", "two" and "three" with two line ends between each. The hit
  // goes from 5 to 10 while "two" ends at 8, so "three" is read anew as well and still has to come
  // back as the same node.
  expect(content!.at(-1)).toBe(now.content![2]);
});

it("all places in one block are changed together", () => {
  const now = doc(paragraph("a", text("a b a b a")), paragraph("b", text("c")), paragraph("c", text("a")));
  // The new text contains the old one, so places must be found before anything is replaced. Here
  // they are 0, 4 and 8 in the first block and 14 in the last.
  const { content } = editText(now, { edits: [{ old_text: "a", new_text: "aa", replace_all: true }] });
  expect(content!.map((block) => block.content![0]!.text)).toEqual(["aa b aa b aa", "c", "aa"]);
});
