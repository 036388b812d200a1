/*
 * Checks both ways of the clipboard on a real editor. Most tests send a made-up paste event to the
 * editor's DOM and read the document back as Markdown or as the text of its blocks; the one about
 * pictures calls the paste handler directly, to see what it hands on. The last group selects
 * something and reads the plain text that a copy would offer.
 */
import type { Editor } from "@tiptap/core";
import { describe, expect, test, vi } from "vitest";
import { editorWith, markdownOf, putCaret, select } from "../testEditor.ts";
import { createPasteHandler } from "./pasteHandler.ts";

/**
 * An item as an office program writes it: a paragraph whose style names list and level, with its
 * sign as text in an "Ignore" span. Another `list` name begins a new list even where the
 * paragraphs touch, as with "l1" in the first case.
 */
const ITEM = (level: number, sign: string, text: string, list = "l0") =>
  `<p class=MsoListParagraph style='text-indent:-18pt;mso-list:${list} level${level} lfo1'><span><span style='mso-list:Ignore'>${sign}<span>&nbsp;</span></span></span>${text}<o:p></o:p></p>`;

/**
 * In the case with a remark, the second clause no longer directly follows the list, so a new one
 * is opened; its sign "2." makes that start at 2.
 */
const CASES: [what: string, data: Record<string, string>, markdown: string][] = [
  [
    "lists of an office program",
    {
      "text/html": `<p class=MsoNormal>Before</p>${ITEM(1, "·", "one")}${ITEM(2, "o", "inner")}${ITEM(1, "·", "two")}${ITEM(1, "1.", "first", "l1")}`,
    },
    "Before\n\n- one\n    - inner\n- two\n\n1. first",
  ],
  [
    "clauses with a remark between them, and numbers above the line",
    {
      "text/html": `${ITEM(1, "1.", "10<sup>6</sup> euros", "l1")}<p>Remark<sup>[1]</sup></p>${ITEM(1, "2.", "H<sub>2</sub>O", "l1")}`,
    },
    "1. 10⁶ euros\n\nRemark[1]\n\n2. H₂O",
  ],
  [
    "to-dos of a web page",
    {
      "text/html": `<ul><li><input type=checkbox checked> done</li><li><input type=checkbox> open</li></ul>`,
    },
    "- [x] done\n- [ ] open",
  ],
  [
    "to-dos with pictures of their boxes",
    {
      "text/html": `<ul><li role=checkbox aria-checked=true><img src="data:image/png;base64,AA=="><p>done</p></li><li role=checkbox aria-checked=false><img src="data:image/png;base64,AA=="><p>open</p></li></ul>`,
    },
    "- [x] done\n- [ ] open",
  ],
  [
    "to-dos with written boxes",
    { "text/html": "<ul><li>[x]  done</li><li><p>[ ] open</p></li></ul>" },
    "- [x] done\n- [ ] open",
  ],
  [
    "a drawn formula",
    {
      "text/html": `<p>So <span class=katex><math><semantics><mi>x</mi><annotation encoding="application/x-tex">x^2</annotation></semantics></math><span>x2</span></span>.</p>`,
    },
    "So $x^2$.",
  ],
  [
    "Markdown out of a code editor",
    { "text/plain": "# Hi", "vscode-editor-data": '{"mode":"markdown"}' },
    "# Hi",
  ],
  ["Markdown out of a plain text", { "text/plain": "# Hi\n\nsome **bold**" }, "# Hi\n\nsome **bold**"],
  [
    "an answer of the chat",
    { "text/plain": "$a_b$", "text/html": "<div data-markdown><p>$a<em>b$</em></p></div>" },
    "$a_b$",
  ],
  ["plain lines that look like code", { "text/plain": "a\n\nb", "text/html": "<pre>a\n\nb</pre>" }, "a\n\nb"],
  ["plain words", { "text/plain": "2 * 3 * 4" }, "2 * 3 * 4"],
];

describe("what is pasted", () => {
  test.each(CASES)("%s", (_what, data, markdown) => {
    const editor = editorWith("");
    // Goes through the editor's own event handling, so cleaning, the choice between HTML and plain
    // text, and parsing are tested together.
    editor.view.dom.dispatchEvent(pasted(data));
    expect(markdownOf(editor)).toBe(markdown);
  });

  test.each([
    ["between boxes", "<div>a</div><div><br></div><div>b</div>", ["a", "", "b"]],
    ["between paragraphs", "<p>a</p><br><p>b</p>", ["a", "", "b"]],
    ["behind the last one", "<p>a</p><p>b</p><br>", ["a", "b"]],
    ["behind words", "<p>a</p>b<br>c", ["a", "bc"]],
  ])("a blank line %s", (_where, html, lines) => {
    const editor = editorWith("");
    editor.view.dom.dispatchEvent(pasted({ "text/html": html }));
    // An empty string is an empty paragraph. A break between words belongs to their block and has
    // no text of its own, so "b" and "c" read as "bc".
    expect(editor.state.doc.children.map(({ textContent }) => textContent)).toEqual(lines);
  });

  // The data calls itself Markdown, yet inside a code block its signs have to arrive as plain
  // characters, in front of the "x" where the caret is.
  test("stays as it is in code", () => {
    const editor = editorWith("```\nx\n```");
    putCaret(editor, "x");
    editor.view.dom.dispatchEvent(
      pasted({ "text/plain": "# a\n**b**", "vscode-editor-data": '{"mode":"md"}' }),
    );
    expect(editor.state.doc.textContent).toBe("# a\n**b**x");
  });

  test.each([
    ["pictures alone", {}, true],
    ["a picture of a web page", { "text/html": "<img src=x>" }, true],
    [
      "cells, of which an office program adds a picture",
      { "text/plain": "a\tb", "text/html": "<table><tr><td>a</td></tr></table>" },
      false,
    ],
  ])("%s", (_what, data, isUploaded) => {
    const editor = editorWith("");
    const addImages = vi.fn();
    const file = new File(["x"], "x.png", { type: "image/png" });
    const handler = createPasteHandler({ getEditorInstance: () => editor, addImages });
    // The text file goes along to show that only the picture is handed on. Position 1 is the
    // inside of the empty first paragraph, where the caret stands.
    handler(editor.view, pasted(data, [file, new File(["y"], "y.txt", { type: "text/plain" })]));
    // Each call is a list of its arguments, so the expected value is one call with `[file]` and 1,
    // or no call.
    expect(addImages.mock.calls).toEqual(isUploaded ? [[[file], 1]] : []);
  });
});

test.each([
  ["words of a list", "one", "one", "one"],
  ["a line of code", "const", "const", "const"],
  ["several blocks", "one", "const", "- one\n- two\n\n```\nconst\n```"],
  ["the cells of a table", "A", "2", "A\tB\n1\t2"],
])("%s are plain text for programs that take no more", (_what, from, to, text) => {
  // One document holds all the kinds, so that a selection can also run from the list into the
  // code; that one is expected as Markdown, while words within a single block come without signs.
  const editor = editorWith("- one\n- two\n\n```\nconst a\n```\n\n| A | B |\n| --- | --- |\n| 1 | 2 |");
  select(editor, from, to);
  // Dragging over cells gives a cell selection, not one of text, so it replaces the one just made.
  // From the first cell to the last it covers the whole table: tabs part the cells, line breaks
  // the rows.
  if (from === "A") editor.commands.setCellSelection(cellsOf(editor));
  expect(editor.view.serializeForClipboard(editor.state.selection.content()).text).toBe(text);
});

/** The first and the last one. */
function cellsOf({ state }: Editor) {
  const cells: number[] = [];
  // `void` matters: a callback that returns false keeps `descendants` out of the node's children,
  // and the table itself fails the test of names, so no cell would be found.
  state.doc.descendants(
    ({ type }, position) => void (/^table(Cell|Header)$/.test(type.name) && cells.push(position)),
  );
  return { anchorCell: cells[0]!, headCell: cells.at(-1)! };
}

function pasted(data: Record<string, string>, files: File[] = []): ClipboardEvent {
  // A plain event with the clipboard's data attached, of which only what the handlers read is
  // there. Like a browser's, `getData` gives an empty string for a type that is not present. It
  // has to be cancelable for `preventDefault` to have an effect.
  const event = new Event("paste", { bubbles: true, cancelable: true });
  const clipboardData = { getData: (type: string) => data[type] ?? "", files, types: Object.keys(data) };
  return Object.assign(event, { clipboardData }) as unknown as ClipboardEvent;
}
