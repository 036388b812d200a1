import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";
import { countMarkdownSignals } from "#protocol/docs/paste.ts";
import { paneAction } from "../paneActions.ts";
import { cleanPastedHtml } from "./cleanHtml.ts";
import { createPasteHandler, markdownSlice } from "./pasteHandler.ts";

/** What comes from the clipboard becomes what it was where it was copied. */
export const pastes = Extension.create({
  name: "kivdocPaste",
  // before links, which would take an address out of a longer text
  priority: 1_100,
  transformPastedHTML: (html) => cleanPastedHtml(html),
  addProseMirrorPlugins() {
    const { editor } = this;
    return [
      new Plugin({
        props: {
          handlePaste: (view, event) =>
            createPasteHandler({
              getEditorInstance: () => editor,
              addImages: paneAction(editor, "addImages"),
            })(view, event),
          // null leaves it to the editor; Shift asks for the plain text
          clipboardTextParser: (text, $context, isPlain, view) =>
            isPlain || $context.parent.type.spec.code || countMarkdownSignals(text) < 2
              ? (null as never)
              : markdownSlice(text, view),
        },
      }),
    ];
  },
});
