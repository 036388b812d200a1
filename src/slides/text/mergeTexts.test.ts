/*
 * Merges two people's versions of a text and compares the result as HTML. Each case goes through
 * `read()` into documents of one shared schema, through `mergeTexts()`, and back through
 * `write()`. The result is then also applied to one's own document with `turnInto()`, as a change
 * to an open text would be. The last test follows the caret through such a change.
 */
import { createDocument, getSchema } from "@tiptap/core";
import { DOMSerializer, type Node } from "@tiptap/pm/model";
import { EditorState, TextSelection } from "@tiptap/pm/state";
import { expect, it } from "vitest";
import { mergeTexts, turnInto } from "./mergeTexts.ts";
import { buildSlideRichTextExtensions } from "./richTextExtensions.ts";

const schema = getSchema(buildSlideRichTextExtensions());
const read = (html: string): Node => createDocument(html, schema);
function write({ content }: Node): string {
  const holder = document.createElement("div");
  holder.append(DOMSerializer.fromSchema(schema).serializeFragment(content));
  return holder.innerHTML;
}

/**
 * Entries are put in as they are, so "b</p><p>theirs" closes the paragraph early and makes an
 * entry with two.
 */
const LIST = (...entries: string[]) =>
  `<ul>${entries.map((entry) => `<li><p>${entry}</p></li>`).join("")}</ul>`;

// The columns are a name, the common text, theirs, own and the merged one. The order matters,
// since own words come first when both write at one place. With "a cat", "dog" and "cow" both
// replace the third part, giving "cow", "dog", and `apart()` puts a space between them. Where each
// deletes another entry, the list would be left empty, which the schema forbids, so the own
// version stays.
it.each([
  ["both write at the end", "<p>A</p>", "<p>A theirs</p>", "<p>A own</p>", "<p>A own theirs</p>"],
  ["each changes another word", "<p>one two</p>", "<p>1 two</p>", "<p>one 2</p>", "<p>1 2</p>"],
  ["both change the same word", "<p>a cat</p>", "<p>a dog</p>", "<p>a cow</p>", "<p>a cow dog</p>"],
  [
    "one writes behind a word that the other changes",
    "<p>a cat</p>",
    "<p>a cats</p>",
    "<p>a cat ran</p>",
    "<p>a cats ran</p>",
  ],
  ["one deletes the space before a new word", "<p>a b</p>", "<p>a</p>", "<p>a cat</p>", "<p>a cat</p>"],
  ["half a word is bold", "<p>cat</p>", "<p><em>c</em>at a</p>", "<p>cat</p>", "<p><em>c</em>at a</p>"],
  ["words without spaces", "<p>你好</p>", "<p>你们好</p>", "<p>你好吗</p>", "<p>你们好吗</p>"],
  [
    "they delete what is written in",
    "<p>a</p><p>b</p>",
    "<p>a</p>",
    "<p>a</p><p>b own</p>",
    "<p>a</p><p>b own</p>",
  ],
  [
    "they write in what is deleted",
    "<p>a</p><p>b</p>",
    "<p>a</p><p>b theirs</p>",
    "<p>a</p>",
    "<p>a</p><p>b theirs</p>",
  ],
  [
    "both delete the same",
    "<p>a</p><p>b</p><p>c</p>",
    "<p>a</p><p>c</p>",
    "<p>a</p><p>c own</p>",
    "<p>a</p><p>c own</p>",
  ],
  [
    "looks and words",
    "<p>one two</p>",
    "<p><strong>one</strong> two</p>",
    "<p>one two three</p>",
    "<p><strong>one</strong> two three</p>",
  ],
  ["another kind of paragraph", "<p>one</p>", "<h1>one</h1>", "<p>one own</p>", "<h1>one own</h1>"],
  [
    "a list instead",
    "<p>one</p>",
    LIST("one", "theirs"),
    "<p>one own</p>",
    `<p>one own</p>${LIST("one", "theirs")}`,
  ],
  [
    "entries of a list",
    LIST("a", "b"),
    LIST("a", "b", "theirs"),
    LIST("own", "a", "b"),
    LIST("own", "a", "b", "theirs"),
  ],
  [
    "an entry gets a second paragraph where another goes",
    LIST("a", "b"),
    LIST("b</p><p>theirs"),
    LIST("a own", "b"),
    LIST("a own", "b</p><p>theirs"),
  ],
  [
    "one deletes the beginning of an entry, below which the other writes",
    LIST("a</p><p>b"),
    LIST(`a</p>${LIST("theirs")}<p>b`),
    LIST("b"),
    LIST(`a</p>${LIST("theirs")}<p>b`),
  ],
  ["each deletes another entry", LIST("a", "b"), LIST("a"), LIST("b"), LIST("b")],
  ["both begin", "<p></p>", "<p>theirs</p>", "<p>own</p>", "<p>own theirs</p>"],
])("loses no words of two people: %s", (_, common, theirs, own, merged) => {
  const [before, other, mine] = [common, theirs, own].map(read) as [Node, Node, Node];
  const result = mergeTexts(before, other, mine);
  expect(write(result)).toBe(merged);
  // Proves only where `turnInto()` ends, since it replaces the whole content if the small changes
  // don't lead there.
  expect(turnInto(EditorState.create({ doc: mine }).tr, result).doc.eq(result)).toBe(true);
});

it("leaves the caret where it is while the text changes on both sides of it", () => {
  const state = EditorState.create({ doc: read("<p>a</p><p>one two</p><p>b</p>") });
  // The first paragraph takes places 0 to 3 and the second one's words begin at 4, so 7 is right
  // behind "one". Replacing everything would lose that place; here "number " is inserted before it
  // and " three" behind.
  const transaction = state.tr.setSelection(TextSelection.create(state.doc, 7));
  turnInto(transaction, read("<p>new</p><p>a!</p><p>number one two three</p><p>c</p><p>d</p>"));
  const { $from } = transaction.selection;
  expect($from.parent.textBetween(0, $from.parentOffset)).toBe("number one");
});
