/*
 * Checks how editing commands change a document's blocks. Each test builds an editor of its own
 * from Markdown, puts the caret or a selection at some words, runs a command, a transaction or a
 * key, and compares what comes out as Markdown, text, ids or selection. No editor is shared
 * between tests, but steps within one test build on each other. Plugins run along with each
 * dispatch, which is how new blocks come by their ids here.
 */
import { NodeSelection } from "@tiptap/pm/state";
import { describe, expect, test } from "vitest";
import { moveBlocks, moveSelectedBlocks, selectedBlocks } from "./blocks/moveBlocks.ts";
import { indentCodeBlockLines } from "./code.ts";
import { isRefused } from "./keys.ts";
import { BLOCK_KINDS } from "./selection/blockKinds.ts";
import { splitHardBreaksIntoBlocks } from "./splitLines.ts";
import { editorWith, markdownOf, placeOf, putCaret, select } from "./testEditor.ts";

const kind = (id: (typeof BLOCK_KINDS)[number]["id"]) => BLOCK_KINDS.find((entry) => entry.id === id)!;

describe("ids of blocks", () => {
  const idsOf = (editor: ReturnType<typeof editorWith>) =>
    editor.state.doc.children.map(({ attrs }) => attrs.blockId as string | null);

  test("a new block gets one, and a copy another than what was copied, wherever it lands", () => {
    const editor = editorWith("one\n\ntwo");
    const [one, two] = idsOf(editor);
    // The caret goes before "wo", so the split leaves "t" and "wo". The first half keeps the id of
    // "two" and the second gets a new one.
    putCaret(editor, "wo");
    editor.commands.splitBlock();
    expect(idsOf(editor).slice(0, 2)).toEqual([one, two]);

    const copied = editor.state.doc.firstChild!;
    // The copy carries its original's id and lands above it. The original must keep the id though
    // it now comes second, or comments on it would pass to the copy.
    editor.view.dispatch(editor.state.tr.insert(0, copied.type.create(copied.attrs, copied.content)));
    const ids = idsOf(editor);
    expect(ids[1]).toBe(one);
    expect(new Set(ids).size).toBe(4);
    expect(ids).not.toContain(null);
  });

  test("words keep theirs when somebody presses Enter before them", () => {
    const editor = editorWith("one\n\ntwo");
    const [one, two] = idsOf(editor);
    editor.commands.setTextSelection(placeOf(editor, "two"));
    editor.commands.keyboardShortcut("Enter");
    const ids = idsOf(editor);
    expect(editor.getText({ blockSeparator: "|" })).toBe("one||two");
    expect(editor.state.selection.from).toBe(placeOf(editor, "two"));
    // The empty block that Enter makes stands at index 1 and takes the new id; the words have
    // moved on to index 2 with their old one.
    expect([ids[0], ids[2]]).toEqual([one, two]);
    expect(new Set(ids).size).toBe(3);
  });

  test("a paragraph keeps its own when it becomes a heading, a list, a quote or code", () => {
    const editor = editorWith("one\n\ntwo");
    const before = idsOf(editor);
    // The kinds follow one another in the same editor, so each starts from what the last one made
    // and the id has to outlive the whole chain. Where a change drops it, giveIds finds it again
    // by the equal text: a list around "two" still reads "two".
    for (const id of ["heading1", "bulletList", "quote", "code", "text"] as const) {
      select(editor, "two");
      kind(id).command(editor);
      expect(idsOf(editor), id).toEqual(before);
    }
  });
});

describe("turning blocks into others", () => {
  // Lines parted by hard breaks count as blocks of their own, so one paragraph of three lines
  // gives three to-dos. Lists keep their depth when they become other lists and lose it as text.
  // Code joins neighbours into one block, but a formula block stays as it is and parts the code
  // before it from the code after it.
  test.each([
    ["one  \ntwo  \nthree", "todo", "- [ ] one\n- [ ] two\n- [ ] three"],
    ["- one\n- two", "numberedList", "1. one\n2. two"],
    ["- one\n- two", "text", "one\n\ntwo"],
    ["# one\n\n- two\n\nthree", "code", "```\none\ntwo\nthree\n```"],
    ["1. a\n    - b\n2. c", "text", "a\n\nb\n\nc"],
    ["- a\n  - b\n- c", "numberedList", "1. a\n    1. b\n2. c"],
    ["- a\n  - b\n- c", "todo", "- [ ] a\n    - [ ] b\n- [ ] c"],
    ["So $x^2$ it is", "code", "```\nSo x^2 it is\n```"],
    ["one\n\n$$\na+b\n$$\n\nthree", "code", "```\none\n```\n\n$$\na+b\n$$\n\n```\nthree\n```"],
  ] as const)("%j as %s", (markdown, id, expected) => {
    const editor = editorWith(markdown);
    editor.commands.selectAll();
    kind(id).command(editor);
    expect(markdownOf(editor)).toBe(expected);
  });

  // As text, heading or code, "b" leaves the list and cuts it in two, and its child "c" moves up
  // to begin the second half. As a list item it stays where it is, with "c" still below it.
  test.each([
    ["text", "- a\n\nb\n\n- c\n- d"],
    ["heading2", "- a\n\n## b\n\n- c\n- d"],
    ["code", "- a\n\n```\nb\n```\n\n- c\n- d"],
    ["bulletList", "- a\n    - b\n          - c\n- d"],
    ["numberedList", "- a\n    1. b\n          - c\n- d"],
  ] as const)("a point between others as %s", (id, expected) => {
    const editor = editorWith("- a\n  - b\n    - c\n- d");
    putCaret(editor, "b");
    kind(id).command(editor);
    expect(markdownOf(editor)).toBe(expected);
  });

  test("lines around the caret become blocks, which are selected", () => {
    const editor = editorWith("one  \ntwo  \nthree\n\nfour");
    putCaret(editor, "wo");
    editor.view.dispatch(splitted(editor));
    expect(markdownOf(editor)).toBe("one\n\ntwo\n\nthree\n\nfour");
    const { from, to } = editor.state.selection;
    expect(editor.state.doc.textBetween(from, to, "|")).toBe("one|two|three");
  });

  // Each reading of state.tr makes a new transaction, so it is taken once, changed in place and
  // handed back.
  function splitted({ state: { tr } }: ReturnType<typeof editorWith>) {
    splitHardBreaksIntoBlocks(tr);
    return tr;
  }
});

describe("moving blocks", () => {
  const LIST = "intro\n\n1. one\n2. two\n3. three\n\nend";

  // In the second row "two" lands before a paragraph, outside its list, so it gets a list of its
  // own that counts from 1 again.
  test.each([
    ["an item within its list", "three", "one", "intro\n\n1. three\n2. one\n3. two\n\nend"],
    ["an item out of its list", "two", "end", "intro\n\n1. one\n2. three\n\n1. two\n\nend"],
    ["the last block to the top", "end", "intro", "end\n\nintro\n\n1. one\n2. two\n3. three"],
  ])("%s", (_what, moved, before, expected) => {
    const editor = editorWith(LIST);
    putCaret(editor, before);
    // The target is read before the caret goes to the block to be moved. It stays valid because
    // moving a caret changes no positions in the document.
    const target = selectedBlocks(editor.state.selection)!.from;
    putCaret(editor, moved);
    editor.view.dispatch(moveBlocks(editor.state.tr, selectedBlocks(editor.state.selection)!, target));
    expect(markdownOf(editor)).toBe(expected);
    const { from, to } = editor.state.selection;
    expect(editor.state.doc.textBetween(from, to)).toBe(moved);
  });

  test("by keys, with the caret, up to the end", () => {
    const editor = editorWith("one\n\ntwo\n\nthree");
    putCaret(editor, "wo");
    moveSelectedBlocks(editor, -1);
    // The first move has already brought "two" to the top; this one finds nothing above it and
    // must change nothing.
    moveSelectedBlocks(editor, -1);
    expect(markdownOf(editor)).toBe("two\n\none\n\nthree");
    expect(editor.state.selection.from).toBe(placeOf(editor, "wo"));
  });
});

describe("code", () => {
  const CODE = "```\none\ntwo\nthree\nfour\n```";
  // The second row takes in the line break after "one" but no letter of "two", so that line isn't
  // indented.
  test.each([
    ["two", "three", "one\n\ttwo\n\tthree\nfour"],
    ["one", "one\n", "\tone\ntwo\nthree\nfour"],
  ])("Tab indents the lines that are selected from %j to %j", (from, to, expected) => {
    const editor = editorWith(CODE);
    select(editor, from, to);
    expect(indentCodeBlockLines(editor)).toBe(true);
    expect(editor.state.doc.textContent).toBe(expected);
  });

  test("Tab writes itself at a caret, and means something else elsewhere", () => {
    const editor = editorWith(`${CODE}\n\ntext`);
    putCaret(editor, "wo\n");
    expect(indentCodeBlockLines(editor)).toBe(true);
    // Read this as "t", a tab, then "wo": at a caret the tab goes into the word, not to the start
    // of the line.
    expect(editor.state.doc.textContent).toContain("t\two\n");
    putCaret(editor, "text");
    expect(indentCodeBlockLines(editor)).toBe(false);
  });
});

test("a letter doesn't replace a whole block that is chosen", () => {
  const editor = editorWith("$$\nx\n$$\n\ntext");
  // Position 0 lies right before the formula, so the formula itself is selected and typed text
  // would take its place. Delete and Ctrl+C are let through, as they act on the block.
  editor.view.dispatch(editor.state.tr.setSelection(NodeSelection.create(editor.state.doc, 0)));
  const key = { ctrlKey: false, metaKey: false, altKey: false };
  expect(isRefused(editor.state, true, { ...key, key: "a" })).toBe(true);
  expect(isRefused(editor.state, true, { ...key, key: "Delete" })).toBe(false);
  expect(isRefused(editor.state, true, { ...key, key: "c", ctrlKey: true })).toBe(false);
  putCaret(editor, "text");
  expect(isRefused(editor.state, true, { ...key, key: "a" })).toBe(false);
});

test("at the box of a to-do, Tab leads on and changes no text", () => {
  const editor = editorWith("- [ ] one\n- [ ] two");
  putCaret(editor, "two");
  const before = editor.getJSON();
  // Without bubbles the key would never get from the box to the editor, and without cancelable
  // defaultPrevented would be false whatever the editor did.
  const tab = new KeyboardEvent("keydown", { key: "Tab", bubbles: true, cancelable: true });
  editor.view.dom.querySelectorAll("input")[1]!.dispatchEvent(tab);
  expect(tab.defaultPrevented).toBe(false);
  expect(editor.getJSON()).toEqual(before);
});

test("Enter makes a new line of what is left beside several lines that are chosen", () => {
  const editor = editorWith("## Harbour\n\n- Two boats");
  editor.commands.setTextSelection({ from: 1, to: placeOf(editor, "boats") });
  editor.view.dom.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  // Only "boats" lies outside the selection. At least one separator must stand before it, which
  // puts it on a line of its own; how many there are is left open.
  expect(editor.getText({ blockSeparator: "|" })).toMatch(/^\|+boats$/);
});
