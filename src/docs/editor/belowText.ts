import { Extension } from "@tiptap/core";
import { Plugin, TextSelection } from "@tiptap/pm/state";

/** A press below the last block means: go on writing here. After a table or a picture there is no other place for it. */
export const writesBelow = Extension.create({
  name: "writesBelow",
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          mousedown(view, event) {
            const last = view.dom.lastElementChild;
            const isBelow = last !== null && event.clientY > last.getBoundingClientRect().bottom;
            if (!view.editable || event.button !== 0 || event.target !== view.dom || !isBelow) return false;
            const { doc, tr, schema } = view.state;
            if (doc.lastChild?.type.name === "paragraph") return false;
            event.preventDefault();
            tr.insert(doc.content.size, schema.nodes.paragraph!.create());
            view.dispatch(tr.setSelection(TextSelection.atEnd(tr.doc)));
            view.focus();
            return true;
          },
        },
      },
    }),
  ],
});
