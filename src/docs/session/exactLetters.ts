import { Extension } from "@tiptap/core";
import { isChangeOrigin } from "@tiptap/extension-collaboration";
import { Mark, type Node, type ResolvedPos } from "@tiptap/pm/model";
import { type EditorState, Plugin, PluginKey, type Transaction } from "@tiptap/pm/state";
import { ReplaceStep } from "@tiptap/pm/transform";
import { ySyncPluginKey } from "@tiptap/y-tiptap";
import { XmlElement, type XmlFragment, XmlText } from "yjs";
import { wordsIn } from "./letters.ts";

/**
 * The binding compares a line with what it was, and takes "the " that is typed before "tree" for "he t" behind its first
 * letter. What somebody else writes there at the same moment would tear both words. So such letters get to where they were
 * typed before the binding looks.
 */
export const exactLetters = Extension.create({
  name: "exactLetters",
  // that of the binding is 1000
  priority: 1001,
  addProseMirrorPlugins: () => [
    new Plugin<Transaction | null>({
      key,
      state: {
        init: () => null,
        apply: (transaction, last) => (transaction.docChanged ? transaction : last),
      },
      view: () => ({
        update({ state }, before) {
          const last = key.getState(state);
          if (last?.before === before.doc && last.doc === state.doc && !isChangeOrigin(last))
            writeExactly(last, state);
        },
      }),
    }),
  ],
});

const key = new PluginKey<Transaction | null>("exactLetters");

function writeExactly(transaction: Transaction, state: EditorState): void {
  const { before, doc, steps } = transaction;
  const [step, ...others] = steps;
  if (!(step instanceof ReplaceStep) || others.length > 0 || step.slice.openStart > 0) return;
  const { from, to, slice } = step;
  const start = before.resolve(from);
  const [line, next] = [start.parent, doc.resolve(from).parent];
  if (!isPlainLine(line) || !isPlainLine(next) || !start.sameParent(before.resolve(to))) return;
  // in the shared document new letters look as the one before them
  const [letters, ...more] = slice.content.content;
  if (more.length > 0 || (letters && !Mark.sameSet(letters.marks, start.nodeBefore?.marks ?? []))) return;
  const place = start.parentOffset;
  // where the letters differ, the binding finds the place
  if (line.textContent[place] !== next.textContent[place]) return;

  const { binding } = ySyncPluginKey.getState(state) ?? {};
  if (!binding || binding.invalidContentError) return;
  const way = wayTo(binding.type, start);
  const text = way.at(-1);
  if (!(text instanceof XmlText) || wordsIn(text) !== line.textContent) return;
  binding.mux(() =>
    binding.doc.transact(() => {
      text.delete(place, to - from);
      text.insert(place, slice.content.textBetween(0, slice.content.size));
      // it finds carets by the size of all that lies around their letters
      const around = doc.resolve(from);
      way.forEach((part, level) => {
        binding.mapping.set(part, part === text ? [...next.children] : around.node(level + 1));
      });
    }, ySyncPluginKey),
  );
}

const isPlainLine = (node: Node) => node.isTextblock && node.textContent.length === node.content.size;

/** All that lies around the letters of a line, down to their text: without anything else in it, a line has one. */
function wayTo(body: XmlFragment, place: ResolvedPos): (XmlElement | XmlText)[] {
  const way: (XmlElement | XmlText)[] = [];
  for (let level = 0, part = body; level <= place.depth; level++) {
    const next = part.get(level < place.depth ? place.index(level) : 0);
    if (next) way.push(next as XmlElement | XmlText);
    if (!(next instanceof XmlElement)) break;
    part = next;
  }
  return way;
}
