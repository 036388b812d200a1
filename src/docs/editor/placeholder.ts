import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";

/** Says in the empty paragraph in which somebody is about to write what they can do there. */
export const showsHint = Extension.create({
  name: "showsHint",
  addProseMirrorPlugins() {
    const { editor } = this;
    return [
      new Plugin({
        props: {
          decorations({ doc, selection: { $from, empty } }) {
            const { parent, depth } = $from;
            if (!editor.isEditable || !empty || parent.type.name !== "paragraph" || parent.content.size > 0)
              return null;
            // lists, quotes and cells say by themselves what they are
            if (depth !== 1) return null;
            const place = $from.before();
            return DecorationSet.create(doc, [
              Decoration.node(place, place + parent.nodeSize, { class: "kivdoc-hint" }),
            ]);
          },
        },
      }),
    ];
  },
});
