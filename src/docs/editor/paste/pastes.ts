import { Extension } from "@tiptap/core";
import type { Fragment, Slice } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import { CellSelection } from "@tiptap/pm/tables";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { countMarkdownSignals } from "#protocol/docs/paste.ts";
import { documentToPlaintext } from "#protocol/docs/plaintext.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { paneAction } from "../paneActions.ts";
import { cleanPastedHtml } from "./cleanHtml.ts";
import { createPasteHandler, markdownSlice } from "./pasteHandler.ts";

/** What comes from the clipboard becomes what it was where it was copied, and goes there so that others can read it. */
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
          clipboardTextSerializer: (slice, { state: { selection } }) =>
            textOf(slice, selection instanceof CellSelection),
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

/**
 * A piece as text for programs that take only that: words as they are, cells as spreadsheets read them, the rest as
 * Markdown.
 */
function textOf({ content }: Slice, isCells: boolean): string {
  const document: DocumentNode = { type: "doc", content: content.toJSON() as DocumentNode[] };
  let only: Fragment = content;
  while (only.childCount === 1 && !only.firstChild!.isTextblock) only = only.firstChild!.content;
  return isCells || only.childCount === 1
    ? documentToPlaintext(document)
    : documentToMarkdown(document, { whole: true });
}
