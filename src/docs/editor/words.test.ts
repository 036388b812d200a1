/*
 * Tests what happens to words in the document editor: finding them, turning them into formulas,
 * opening the slash menu, and reading links, colours and typed marks. Most tests build an editor
 * from Markdown with editorWith, act on it by commands or transactions, and compare the Markdown
 * or the plugin state that comes out. Tables of cases hold input and expected result side by side,
 * so a new edge case is one more row.
 */
import { describe, expect, test } from "vitest";
import { findTextMatches } from "./find/findTextMatches.ts";
import { findKey, showFound } from "./find/findPlugin.ts";
import { nearestColor } from "#protocol/docs/colors.ts";
import { colorId } from "./selection/colors.ts";
import { watchContextMenuGestures } from "./selection/contextMenuGestures.ts";
import { normalizeLink } from "./selection/links.ts";
import { findSlashItems, SLASH_ITEMS } from "./slash/slashItems.ts";
import { slashKey } from "./slash/slashPlugin.ts";
import { editorWith, markdownOf, placeOf, putCaret, select } from "./testEditor.ts";

describe("finding words", () => {
  // Hits don't overlap, so "aa" is found once in "aaa". "İ" grows to two code units in lower case,
  // which would shift every later place if they were counted in the lowered text. A hit may run
  // across marks, but not across paragraphs or a formula, and blank queries find nothing.
  test.each([
    ["abab", "ab", ["ab", "ab"]],
    ["aaa", "aa", ["aa"]],
    ["Straße ÄPFEL", " äpfel ", ["ÄPFEL"]],
    ["İzmir and izmir", "and", ["and"]],
    ["👍🏽 fine 你好", "你好", ["你好"]],
    ["one\n\ntwo", "e t", []],
    ["one $x$ two", "e  t", []],
    ["some **bo**ld", "bold", ["bold"]],
    ["text", "  ", []],
  ])("in %j, %j", (markdown, query, expected) => {
    const { doc } = editorWith(markdown).state;
    // Reads the document's own text at the places found, so a place that is off by one fails even
    // where the number of hits is right.
    expect(findTextMatches(doc, query).map(({ from, to }) => doc.textBetween(from, to))).toEqual(expected);
  });

  test("marks stay on their words while somebody types", () => {
    const editor = editorWith("find me");
    const matches = findTextMatches(editor.state.doc, "me");
    editor.view.dispatch(showFound(editor.state.tr, { matches, activeIndex: 0 }));
    // Seven characters go in before the match, so "me" moves from 6 to 13. The matches aren't
    // searched again here; the mark has to be carried along by the plugin.
    editor.commands.insertContentAt(1, "please ");
    const [mark] = findKey.getState(editor.state)!.decorations.find();
    expect(mark!.from).toBe(placeOf(editor, "me"));
  });
});

describe("formulas", () => {
  test("words become one, and one becomes words", () => {
    const editor = editorWith("so x^2 it is");
    select(editor, "x^2");
    editor.commands.setLatex({ latex: "x^2" });
    expect(markdownOf(editor)).toBe("so $x^2$ it is");
    // Nothing is selected in between: setLatex has to leave the selection where unsetLatex still
    // finds the formula.
    expect(editor.commands.unsetLatex()).toBe(true);
    expect(markdownOf(editor)).toBe("so x^2 it is");
    expect(editor.commands.setLatex({ latex: "" })).toBe(false);
    putCaret(editor, "is");
    expect(editor.commands.unsetLatex()).toBe(false);
  });

  test("one in a line of its own leaves a paragraph, also an empty one", () => {
    const editor = editorWith("$$\nx\n$$\n\nend");
    // The formula is the first block, so its node begins at 0.
    editor.commands.setNodeSelection(0);
    editor.commands.unsetLatex();
    expect(markdownOf(editor)).toBe("x\n\nend");
    // An empty formula has no text to leave behind. It must still become a paragraph, which makes
    // three blocks with "x" and "end".
    editor.commands.insertContentAt(0, { type: "mathematicsBlock", attrs: { latex: "" } });
    editor.commands.setNodeSelection(0);
    editor.commands.unsetLatex();
    expect(editor.state.doc.firstChild!.type.name).toBe("paragraph");
    expect(editor.state.doc.childCount).toBe(3);
  });
});

describe("the menu after a sign", () => {
  const write = (before: string, typed: string) => {
    const editor = editorWith(before);
    editor.commands.focus("end");
    // One transaction for each letter, as from a keyboard, because the plugin follows the typing
    // step by step. The result is undefined when the menu is closed.
    for (const letter of typed) editor.view.dispatch(editor.state.tr.insertText(letter));
    return slashKey.getState(editor.state)?.query;
  };

  // The sign opens the menu at the start of a line or after a space, not right after a letter and
  // not in a code block. A space or a second slash after it closes the menu again.
  test.each([
    ["", "/", ""],
    ["", "/todo", "todo"],
    ["", "、", ""],
    ["", "、dai'ban", "dai'ban"],
    ["before ", " /h", "h"],
    ["and", "/or", undefined],
    ["你好", "、", undefined],
    ["", "/ 5", undefined],
    ["", "/usr/bin", undefined],
    ["```\n\n```", "/", undefined],
  ])("%j, then %j", (before, typed, expected) => {
    expect(write(before, typed)).toBe(expected);
  });

  test("doesn't open for what stood there already", () => {
    // The slash comes with the first content, not by a typing transaction, and moving the caret
    // behind it doesn't count as typing.
    const editor = editorWith("/todo");
    editor.commands.focus("end");
    expect(slashKey.getState(editor.state)).toBeNull();
  });

  test.each([
    ["待办", ["todo"]],
    ["dai'ban", ["todo"]],
    ["h2", ["heading2"]],
    ["zzz", []],
  ])("finds %j", (query, expected) => {
    const names: Record<string, string> = { todo: "待办列表" };
    const found = findSlashItems(SLASH_ITEMS, query, ({ id }) => names[id] ?? id);
    expect(found.map(({ id }) => id)).toEqual(expected);
  });
});

// Without a scheme, text becomes an https link, or a mailto link if it is a mail address.
// "localhost:3000/x" is the tricky one, as a URL parser takes "localhost:" for a scheme. Null
// means that it is no link.
test.each([
  ["example.org/a?b=1", "https://example.org/a?b=1"],
  [" https://example.org ", "https://example.org"],
  ["me@example.org", "mailto:me@example.org"],
  ["localhost:3000/x", "https://localhost:3000/x"],
  ["norvane://resource/kivdoc/1", "norvane://resource/kivdoc/1"],
  ["javascript:alert(1)", null],
  ["just words", null],
  ["", null],
])("%j as a link is %j", (typed, expected) => {
  expect(normalizeLink(typed)).toBe(expected);
});

// Undefined means that the words keep the normal text colour: black, a very dark gray and the
// system's own text colour aren't worth a mark.
test.each([
  ["rgb(0, 0, 0)", undefined],
  ["#333", undefined],
  ["windowtext", undefined],
  ["#C00000", "red"],
  ["rgb(0, 112, 192)", "blue"],
  ["orange", "orange"],
  ["#6B6B6B", "gray"],
  ["Navy", "blue"],
])("words that are %s elsewhere are %s here", (color, expected) => {
  expect(colorId("text", nearestColor("text", color))).toBe(expected);
});

test("a colour brings no other style along", () => {
  const editor = editorWith("one");
  const colour = "red; position: fixed; inset: 0";
  editor.chain().selectAll().setHighlight({ color: colour }).setColor(colour).run();
  // The mark has to be there, or the next check would also pass if the highlight had been dropped
  // altogether.
  expect(editor.view.dom.innerHTML).toContain("<mark");
  expect(editor.view.dom.innerHTML).not.toContain("fixed");
});

test("the browser's own menu is not a wish for ours", () => {
  const element = document.createElement("div");
  let isEmpty = true;
  const gestures = watchContextMenuGestures(element, () => isEmpty);
  element.dispatchEvent(new MouseEvent("mousedown", { button: 2 }));
  // Between the two events the selection fills, as when a right click selects the word under it.
  // That selection belongs to the browser's menu; the later Shift and arrow key start one of the
  // user's own.
  isEmpty = false;
  element.dispatchEvent(new MouseEvent("contextmenu"));
  expect(gestures.isByContextMenu()).toBe(true);
  element.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowRight", shiftKey: true }));
  expect(gestures.isByContextMenu()).toBe(false);
});

test.each([
  ["some **bold**", "some **bold**"],
  ["这是**重点**", "这是**重点**"],
  ["an *inner*", "an *inner*"],
  ["2 * 3 *", "2 * 3 *"],
  ["snake_case_name_", "snake_case_name\\_"],
])("typed, %j is %j", (typed, expected) => {
  const editor = editorWith("");
  for (const letter of typed) {
    const { from, to } = editor.state.selection;
    // Asks the handlers first, as ProseMirror does with real typing, so that input rules run. A
    // plain insertText would pass them by. The selection is read anew for every letter, since a
    // rule may have changed the document.
    const isTaken = editor.view.someProp("handleTextInput", (read) =>
      read(editor.view, from, to, letter, () => editor.state.tr.insertText(letter)),
    );
    if (!isTaken) editor.view.dispatch(editor.state.tr.insertText(letter));
  }
  expect(markdownOf(editor)).toBe(expected);
});
