/*
 * Lays a temporary mark over a passage without changing the document or the selection.
 * `markRevealed` sends the passage to the plugin as metadata on a transaction, and a timer later
 * sends null to clear it.
 */
import { type Editor, Extension } from "@tiptap/core";
import { Plugin, PluginKey } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";

const key = new PluginKey<DecorationSet>("kivdocRevealed");

/** A passage to which somebody was led bears a mark for a while. It isn't selected: the next letter would replace it. */
export const marksRevealed = Extension.create({
  name: "kivdocRevealed",
  addProseMirrorPlugins: () => [
    new Plugin<DecorationSet>({
      key,
      state: {
        init: () => DecorationSet.empty,
        apply(tr, marks) {
          const place = tr.getMeta(key) as { from: number; to: number } | null | undefined;
          // Without metadata the mark follows the text: with three letters typed at 4, a mark on
          // 10 to 15 moves to 13 to 18. Null must stay distinct from undefined, as it means
          // clearing.
          if (place === undefined) return marks.map(tr.mapping, tr.doc);
          if (!place) return DecorationSet.empty;
          return DecorationSet.create(tr.doc, [
            Decoration.inline(place.from, place.to, { class: "kivdoc-revealed" }),
          ]);
        },
      },
      props: { decorations: (state) => key.getState(state) },
    }),
  ],
});

const SHOWN_MS = 4_000;

export function markRevealed(editor: Editor, place: { from: number; to: number }): void {
  const show = (next: typeof place | null) =>
    editor.view.dispatch(editor.state.tr.setMeta(key, next).setMeta("addToHistory", false));
  show(place);
  // The editor may be gone when the time is up, and a destroyed one must not get a transaction.
  setTimeout(() => editor.isDestroyed || show(null), SHOWN_MS);
}
