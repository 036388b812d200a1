import { Editor, Extension } from "@tiptap/core";
import { ySyncPlugin } from "@tiptap/y-tiptap";
import { Doc } from "yjs";
import { type DocumentNode, SHARED_BODY } from "#protocol/docs/nodes.ts";
import { documentToPlaintext } from "#protocol/docs/plaintext.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import type { CollabProvider } from "#src/realtime/collabProvider.ts";
import { type DocumentScope, giveScope } from "../blocks/documentScope.ts";
import { documentExtensions } from "../editor/extensions.ts";
import { carets } from "./carets.ts";
import { mendBlocks } from "./mendBlocks.ts";
import { fillEmptyLines } from "./emptyLines.ts";
import { exactLetters } from "./exactLetters.ts";
import { linkDocuments } from "./link.ts";
import { narrow, narrowRemote } from "./narrowRemote.ts";
import { type EditorPortals, givePortals } from "./portals.ts";
import type { DocumentDraft } from "./state.ts";
import { steps } from "./steps.ts";

/** A text in this window: its editor, and the document of its own that the editor changes. */
export interface DocumentText {
  editor: Editor;
  portals: EditorPortals;
  /** What either has and the other lacks goes over, now and from now on. */
  linkTo(shared: Doc): void;
  unlink(): void;
  /** Puts another text in its place, as far as they differ. It is nothing that a person could undo. */
  replace(content: DocumentNode): void;
  end(): void;
}

interface TextOptions {
  /** The element for the editor. What the element held before goes. */
  element: HTMLElement;
  scope?: DocumentScope;
  shared?: Doc | undefined;
  people?: CollabProvider | undefined;
  /** Called when the person has changed something, or their agent in this window. */
  onEdited?(): void;
  /** Called when somebody else has deleted a line in which the person was writing; these words stood in it. */
  onLost?(words: string): void;
  /** Called when the text holds something that this version of Norvane doesn't know. It stays, and nobody can write. */
  onUnknownContent?(error: Error): void;
}

export function openText({
  element,
  scope,
  shared,
  people,
  onEdited,
  onLost,
  onUnknownContent,
}: TextOptions): DocumentText {
  // others may write a line anew without knowing what was deleted in it here
  const own = new Doc({ gc: false });
  const link = (to: Doc) =>
    linkDocuments(to, own, element, {
      isOnTheWay: () => people?.hasUnsyncedEdits() ?? false,
      tellLost: onLost,
      mend: (transaction) => !people?.getState().readOnly && mendBlocks(transaction, editor.schema),
    });
  let unlink = shared && link(shared);
  const editor = new Editor({
    element: null,
    extensions: [
      ...documentExtensions(),
      Extension.create({
        name: "sharedBody",
        priority: 1000,
        addProseMirrorPlugins: () => [
          ySyncPlugin(own.getXmlFragment(SHARED_BODY), {
            onInvalidContent: (error) => onUnknownContent?.(error),
          }),
        ],
      }),
      steps,
      narrowRemote,
      exactLetters,
      ...(people ? [carets(people)] : []),
    ],
  });
  fillEmptyLines(own, editor.schema);
  const portals = givePortals(editor);
  if (scope) giveScope(editor, scope);
  element.replaceChildren();
  editor.mount(element);
  let isReplacing = false;
  own.on("update", (_update, _origin, _doc, { local }) => {
    if (local && !isReplacing) onEdited?.();
  });

  return {
    editor,
    portals,
    linkTo(next) {
      unlink?.();
      unlink = link(next);
    },
    unlink() {
      unlink?.();
      unlink = undefined;
    },
    replace(content) {
      const { state, view } = editor;
      const next = state.schema.nodeFromJSON(content);
      const whole = state.tr.replaceWith(0, state.doc.content.size, next.content);
      isReplacing = true;
      view.dispatch(narrow(whole, state).setMeta("addToHistory", false));
      isReplacing = false;
    },
    end() {
      unlink?.();
      editor.destroy();
      own.destroy();
    },
  };
}

/** Worked out at each call, which takes a while in a long document. */
export function draftOf(editor: Editor): DocumentDraft {
  const pmJson = editor.state.doc.toJSON() as DocumentNode;
  return { pmJson, markdown: documentToMarkdown(pmJson), plaintext: documentToPlaintext(pmJson) };
}
