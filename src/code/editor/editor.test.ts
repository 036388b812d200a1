import "fake-indexeddb/auto";
import { Text } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { afterEach, beforeEach, expect, test } from "vitest";
import { resolveCodeLanguage } from "#src/files/codeLanguage.ts";
import { lookAtFile, undoChange } from "../documents/documents.ts";
import { fileDocument } from "../documents/openFiles.ts";
import { FindMatchHighlighter, findMatches, foundIn, pickNearestOccurrence } from "./findMatches.ts";
import { loadLanguage } from "./languages.ts";
import { computeLineChangeMarkers, countChangedLines } from "./lineChanges.ts";
import { placeToolbar } from "./selection.tsx";
import { sharedText } from "./sharedText.ts";
import { indentationOf } from "./textView.tsx";

// A line added right after a changed one counts as modified with it, so c in the first row is not
// "added". A deletion gets one marker however many lines went: on the line that now follows the
// gap, or on the last line where nothing follows, as with 4 and 5, marked at 3. Other line endings
// alone are no change.
test.each([
  ["a\nb", "a\nB\nc", ["2 modified", "3 modified"]],
  ["a\nb\n", "a\nx\nb\n", ["2 added"]],
  ["1\n2\n3\n4\n5\n", "1\n2\n3\n", ["3 deleted"]],
  ["1\n2\n3\n", "1\n3\n", ["2 deleted"]],
  ["a\nb\n", "a\r\nb\r\n", []],
  ["", "a\n", ["1 added"]],
])("since %j, %j has changed in %j", (head, working, expected) => {
  const markers = computeLineChangeMarkers(head, working);
  expect(markers.map(({ lineNumber, kind }) => `${lineNumber} ${kind}`)).toEqual(expected);
});

// Losing only the final line break counts as one line removed and one added, and an empty text
// counts as no lines at all.
test.each([
  ["a\n", "a\nb", 1, 0],
  ["a\n", "a\nb\n", 1, 0],
  ["a\nb\n", "a\n", 0, 1],
  ["a\nb\n", "a\nc\n", 1, 1],
  ["a\n", "a", 1, 1],
  ["a\n", "a\n", 0, 0],
  ["", "a\nb\n", 2, 0],
])("from %j to %j, +%i −%i lines", (before, after, added, removed) => {
  // Splitting leaves an empty last line after a final break: "a\n" becomes two lines of `Text`,
  // "a" one. The counts have to allow for that.
  const [one, other] = [before, after].map((text) => Text.of(text.split("\n")));
  expect(countChangedLines(one!, other!)).toEqual({ added, removed });
});

test("the match next to the one that was looked for is shown, of equally near ones the first", () => {
  const matches = [3, 20, 40].map((column) => ({ line: 10, column }));
  const nearest = (preferred?: object) => pickNearestOccurrence(matches, preferred);
  // Column 25 is 5 away from 20 and 15 from 40. Column 30 is 10 away from both, and the earlier
  // match, index 1, wins.
  expect([nearest({ line: 10, column: 25 }), nearest({ line: 10, column: 30 })]).toEqual([1, 1]);
  expect([nearest({ line: 10 }), nearest({ line: 4, column: 3 }), nearest()]).toEqual([0, 0, 0]);
});

test("what a search has found is shown: by the rule of its capitals, and an expression by the words it found", () => {
  const view = new EditorView({ doc: "Total total\nsubtotal\ntotal", extensions: [findMatches] });
  const highlighter = new FindMatchHighlighter(view);
  const find = (query: string, rest = {}) => {
    // The options are part of the key, so the same word searched under other rules has another
    // key.
    const isDone = highlighter.apply({ query, key: JSON.stringify([query, rest]), ...rest });
    return [isDone, ...foundIn(view.state).map(({ line, column }) => `${line}:${column}`)];
  };
  // A query in small letters ignores case, while one with a capital finds just that spelling.
  expect(find("total")).toEqual([true, "1:1", "1:7", "2:4", "3:1"]);
  expect(find("Total")).toEqual([true, "1:1"]);
  expect(find("total", { wholeWord: true, caseSensitive: true })).toEqual([true, "1:7", "3:1"]);
  // The expression matches nowhere in this text, so 2:4 can only come from the occurrence's own
  // words, "total".
  expect(find("(t+)+x", { isRegex: true, preferOccurrence: { line: 2, column: 4, text: "total" } })).toEqual([
    true,
    "2:4",
  ]);
  expect(find("nothing", { preferOccurrence: { line: 3 } })).toEqual([true]);
  expect(view.state.selection.main.head).toBe(21);
  find("total");
  const isMarked = () => view.dom.querySelector(".norvane-editor-find-match-current") !== null;
  expect(isMarked()).toBe(true);
  // A selection made by pointer takes the mark from the current match, but all four matches stay
  // found.
  view.dispatch({ selection: { anchor: 0 }, userEvent: "select.pointer" });
  expect([isMarked(), foundIn(view.state).length]).toEqual([false, 4]);
  expect(find("  ")).toEqual([true]);
  view.dispatch({ changes: { from: 0, to: view.state.doc.length } });
  // In an empty document the search reports that it isn't done, unlike a blank query, which is
  // done with nothing found.
  expect(find("late")).toEqual([false]);
});

test("the toolbar stands above the selection, within the editor", () => {
  const edges = { left: 100, right: 600 };
  // Centred, the left edge is 350 − 200 / 2 = 250, and the top lies 36 above the selection.
  expect(placeToolbar({ top: 300, bottom: 340, centerX: 350 }, 200, edges)).toEqual({ left: 250, top: 264 });
  // There is no room above a selection at 10, so the toolbar goes 4 below its bottom, 28 + 4.
  // Centred it would start at 0, so it is held 4 inside the left edge, at 104.
  expect(placeToolbar({ top: 10, bottom: 28, centerX: 100 }, 200, edges)).toEqual({ left: 104, top: 32 });
});

// The single space before the stars of a block comment is not taken for an indent, and a text
// without any indent gets two spaces.
test.each([
  ["a {\n\tb\n}", "\t"],
  ["a:\n    b:\n        c", "    "],
  ["/**\n * a\n */\na {\n  b\n}", "  "],
  ["plain", "  "],
])("%j is indented by %j", (text, expected) =>
  expect(indentationOf(Text.of(text.split("\n")))).toBe(expected),
);

test.each([
  ["/work/.env.local", "ini"],
  ["Main.KT", "kotlin"],
  ["notes", "plaintext"],
  ["Dockerfile", "dockerfile"],
  ["a.test.tsx", "typescript"],
])("%s is %s", (name, language) => expect(resolveCodeLanguage(name)).toBe(language));

test("every named language has its colours", async () => {
  const names =
    "a.ts a.tf a.ex a.graphql a.bat a.rst a.toml a.cs a.fs a.m a.cpp a.sh a.env a.proto a.vue".split(" ");
  const loaded = await Promise.all(names.map(loadLanguage));
  // Collects the names for which nothing was loaded, so a language that loses its colours is named
  // in the failure.
  expect(names.filter((_, index) => !loaded[index])).toEqual(["a.env"]);
});

const PATH = "/work/shared.txt";
beforeEach(async () => {
  const readText = async () => ({ success: true, text: "one\ntwo", version: "1", isWritable: true });
  window.Norvane = { fileSystem: { readText } } as never;
  await lookAtFile(PATH);
});
afterEach(() => undoChange(PATH, "undo", null));

test("two views of a file have one text and one way back, and each its own caret", () => {
  const open = () => new EditorView({ doc: fileDocument(PATH)!.state.doc, extensions: [sharedText(PATH)] });
  const [left, right] = [open(), open()];
  right.dispatch({ selection: { anchor: 7 } });
  // This moves the right view's end of text from 7 to 12. Had the change not reached that view,
  // the insert at 12 would be out of range.
  left.dispatch({ changes: { from: 0, insert: "zero " }, selection: { anchor: 5 }, userEvent: "input.type" });
  right.dispatch({ changes: { from: 12, insert: "!" }, selection: { anchor: 13 }, userEvent: "input.type" });
  const texts = () => [left, right].map(({ state }) => state.doc.toString());
  expect(texts()).toEqual(["zero one\ntwo!", "zero one\ntwo!"]);
  expect(left.state.selection.main.head).toBe(5);

  undoChange(PATH, "undo", left);
  expect(texts()).toEqual(["zero one\ntwo", "zero one\ntwo"]);
  // The undo pressed in the left view takes back what was typed in the right one, and the left
  // caret goes to that place.
  expect([left, right].map(({ state }) => state.selection.main.head)).toEqual([12, 12]);
  left.destroy();
  // The history outlives the view that made the change: "zero " was typed in the left one, which
  // is destroyed by now.
  undoChange(PATH, "undo", right);
  expect(right.state.doc.toString()).toBe("one\ntwo");
  right.destroy();
});
