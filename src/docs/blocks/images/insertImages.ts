import type { EditorState, Transaction } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";

export interface ImageAttributes {
  src?: string | null;
  fileId?: string | null;
  alt?: string;
  width?: number;
}

/**
 * Puts a picture into the text, and answers the place behind it, which stays where it was in a text that takes no
 * pictures.
 */
export function insertUploadedImage(
  view: EditorView,
  position: number,
  attributes: ImageAttributes | readonly ImageAttributes[],
): number {
  const { state } = view;
  const images = [attributes].flat();
  const tr = state.tr;
  const end = addImages(tr, state, position, images);
  if (tr.docChanged) view.dispatch(tr.scrollIntoView());
  return end;
}

/** Adds pictures, one behind the other. They take the place of what is selected there. */
function addImages(
  tr: Transaction,
  { schema, selection }: EditorState,
  wanted: number,
  images: readonly ImageAttributes[],
): number {
  const type = schema.nodes["image"];
  let position = Math.min(Math.max(wanted, 0), tr.doc.content.size);
  if (!type) return position;
  if (!selection.empty && position >= selection.from && position <= selection.to) {
    tr.deleteSelection();
    position = tr.mapping.map(selection.from);
  }
  const nodes = images.map((attributes) => type.create(attributes));
  const { parent } = tr.doc.resolve(position);
  const content = parent.inlineContent ? nodes : [schema.nodes["paragraph"]!.create(null, nodes)];
  const { size } = tr.doc.content;
  tr.insert(position, content);
  return position + tr.doc.content.size - size;
}
