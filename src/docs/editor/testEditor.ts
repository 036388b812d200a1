/*
 * Turns Markdown into a live editor for tests, finds places in it by the words that stand there,
 * and reads the result back as Markdown. Text passes markdownToDocument and normalizeForEditor on
 * its way in and documentToMarkdown on its way out. Selecting and putting the caret both rest on
 * placeOf, which throws when the words are missing.
 */
import { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { normalizeForEditor } from "#protocol/docs/normalize.ts";
import { documentExtensions } from "./extensions.ts";

/** An editor with this text by itself, for tests. */
export function editorWith(markdown: string): Editor {
  return new Editor({
    element: document.createElement("div"),
    extensions: documentExtensions(),
    content: normalizeForEditor(markdownToDocument(markdown)),
  });
}

export const markdownOf = ({ state }: Editor) =>
  documentToMarkdown(state.doc.toJSON() as DocumentNode).trim();

/** The place before these words. */
export function placeOf({ state }: Editor, words: string): number {
  let found = -1;
  state.doc.descendants((node: Node, position) => {
    // The first hit counts, and it has to lie within one text node: words that are half bold
    // aren't found. In a lone paragraph "find me" the text begins at 1, so "me" gives 1 + 5 = 6.
    const offset = node.isText ? node.text!.indexOf(words) : -1;
    if (found < 0 && offset >= 0) found = position + offset;
  });
  if (found < 0) throw new Error(`“${words}” isn’t there`);
  return found;
}

export function select(editor: Editor, from: string, to = from): void {
  editor.commands.setTextSelection({ from: placeOf(editor, from), to: placeOf(editor, to) + to.length });
}

export const putCaret = (editor: Editor, before: string) =>
  editor.commands.setTextSelection(placeOf(editor, before));
