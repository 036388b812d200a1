import type { Editor } from "@tiptap/core";
import { createPictures, type Pictures } from "./images/pictures.ts";

/** What the blocks of a text know of the document around them. */
export interface DocumentScope {
  documentId: string;
  pictures: Pictures;
  /** The editor as it is now: another one may take its place while something is uploaded. */
  editor(): Editor | undefined;
}

export const createScope = (documentId: string, editor: DocumentScope["editor"]): DocumentScope => ({
  documentId,
  pictures: createPictures(documentId),
  editor,
});

const scopes = new WeakMap<Editor, DocumentScope>();

/**
 * Tells the blocks of an editor about their document. Needed before the editor is mounted, since they ask for it then.
 */
export const giveScope = (editor: Editor, scope: DocumentScope) => void scopes.set(editor, scope);

/** The document around a text; nothing for one that belongs to none, as in a test. */
export const scopeOf = (editor: Editor): DocumentScope | undefined => scopes.get(editor);
