import { Extension } from "@tiptap/core";
import { isChangeOrigin } from "@tiptap/extension-collaboration";
import type { Node } from "@tiptap/pm/model";
import { type EditorState, Plugin, type Transaction } from "@tiptap/pm/state";
import { newId } from "#protocol/ids.ts";
import { blocksBetween, changedBlocks } from "./changedBlocks.ts";

/**
 * Each block at the top, and each picture, has an id of its own, by which comments and links name it. What a person adds
 * gets one here; what others add brings its own.
 */
export const givesBlockIds = Extension.create({
  name: "givesBlockIds",
  addProseMirrorPlugins() {
    const { editor } = this;
    return [
      new Plugin({
        appendTransaction(transactions, before, after) {
          const isOwn = transactions.some((tr) => tr.docChanged && !isChangeOrigin(tr));
          // a word that is being composed would be torn; its block gets its id afterwards
          return isOwn && !editor.view.composing ? giveIds(before.doc, after) : null;
        },
        props: {
          handleDOMEvents: {
            compositionend(view) {
              setTimeout(() => {
                if (view.isDestroyed || view.composing) return;
                const given = giveIds(undefined, view.state);
                if (given) view.dispatch(given);
              }, AFTER_COMPOSITION_MS);
            },
          },
        },
      }),
    ];
  },
});

/** How long after composing a word this stands in the document. */
const AFTER_COMPOSITION_MS = 60;

/**
 * Gives blocks their ids; nothing when all are as they should be. Without the document as it was, all blocks are looked
 * at.
 */
function giveIds(before: Node | undefined, { doc, tr }: EditorState): Transaction | null {
  const { from, toBefore, toAfter } = before
    ? changedBlocks(before, doc)
    : { from: 0, toBefore: 0, toAfter: doc.childCount };
  const changed = namedIn(doc, from, toAfter);
  // as with nearly every letter that somebody types
  const had = before ? namedIn(before, from, toBefore) : [];
  if (changed.length === had.length && changed.every(({ id }, at) => id && id === had[at]!.id)) return null;

  // of two with the same id the one that stood there before keeps it
  const taken = new Set(
    [...namedIn(doc, 0, from), ...namedIn(doc, toAfter, doc.childCount)].map(({ id }) => id),
  );
  const present = new Set([...taken, ...changed.map(({ id }) => id)]);
  const lost = had.filter(({ id, node }) => node.isBlock && id && !present.has(id));
  for (const { id, node, position } of changed) {
    if (id && !taken.has(id)) {
      taken.add(id);
      continue;
    }
    // a paragraph that becomes a heading or a list is still the same to whoever has commented on it
    const same = lost.findIndex((old) => node.isBlock && old.node.textContent === node.textContent);
    tr.setNodeAttribute(position, "blockId", same < 0 ? newId() : lost.splice(same, 1)[0]!.id);
  }
  // the editor makes an empty text that is all selected plain again, after which its blocks want new ids
  return tr.docChanged ? tr.setMeta("preventClearDocument", true) : null;
}

interface Named {
  id: unknown;
  node: Node;
  position: number;
}

/** The blocks that have ids: those at the top, and the pictures in them. */
function namedIn(doc: Node, from: number, to: number): Named[] {
  const named: Named[] = [];
  const add = (node: Node, position: number) => named.push({ id: node.attrs.blockId, node, position });
  for (const { block, position } of blocksBetween(doc, from, to)) {
    add(block, position);
    block.descendants((node, offset) => {
      if (node.type.name === "image") add(node, position + 1 + offset);
      return !node.isLeaf;
    });
  }
  return named;
}
