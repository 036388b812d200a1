/*
 * Checks that a comment keeps hold of its words while another person edits the same text. Two
 * editors on linked documents get the same thread, the second one makes an edit, and then the
 * marked words are read in three places: in both open editors, and in a third one that is opened
 * afterwards and has only the stored anchor to go by.
 */
import { expect, test } from "vitest";
import { Doc, applyUpdate } from "yjs";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import { normalizeForEditor } from "#protocol/docs/normalize.ts";
import { moveSelectedBlocks } from "../editor/blocks/moveBlocks.ts";
import { placeOf, putCaret, select } from "../editor/testEditor.ts";
import { openText } from "../session/text.ts";
import { buildCommentAnchorFromSelection } from "./buildAnchor.ts";
import { placeOfThread, setCommentDecorationThreads } from "./commentMarks.ts";
import { resolveCommentAnchor } from "./resolveAnchor.ts";

/** Two people in one document, of whom the first has commented on what `choose` selects. */
function commentOn(markdown: string, choose: (editor: Editor) => void) {
  const shared = [new Doc(), new Doc()] as const;
  for (const from of shared)
    from.on("update", (update: Uint8Array, origin: unknown) => {
      // Updates that came from the other side carry the origin "wire" and aren't passed on again.
      for (const to of shared) if (to !== from && origin !== "wire") applyUpdate(to, update, "wire");
    });
  const [ann, rob] = shared.map((one) => openText({ element: document.createElement("div"), shared: one }));
  // The text goes in after the two documents are linked, so the second one receives it as updates
  // and doesn't write a copy of its own.
  ann!.replace(normalizeForEditor(markdownToDocument(markdown)));
  choose(ann!.editor);
  const place = buildCommentAnchorFromSelection(ann!.editor.state)!;
  const thread = { id: "thread", status: "open" as const, ...place };
  for (const { editor } of [ann!, rob!]) setCommentDecorationThreads(editor, [thread], null);
  return { ann: ann!.editor, rob: rob!.editor, place, shared };
}

type Editor = ReturnType<typeof openText>["editor"];

const marked = ({ state }: Editor) => {
  // Reads the place that the open editor has kept up to date through the edits. A "|" in the
  // result shows where a new block begins.
  const range = placeOfThread(state, "thread");
  return range ? state.doc.textBetween(range.from, range.to, "|") : null;
};

/** The words that a comment finds, for somebody who opens the document later. */
function found({ shared, place }: Pick<ReturnType<typeof commentOn>, "shared" | "place">) {
  // This editor opens on the first person's document, which by now holds the edit, and gets no
  // threads: the range comes from the anchor alone.
  const { editor } = openText({ element: document.createElement("div"), shared: shared[0] });
  const range = resolveCommentAnchor(editor.state.doc, place.anchor, editor.state);
  return range && editor.state.doc.textBetween(range.from, range.to, "|");
}

/**
 * In lower case "one step" stands only in the second paragraph. The paragraph above it is what
 * joining and moving up need.
 */
const TEXT = "One step, then rest.\n\nThe form asks one step at a time.\n\nThe end.";
const replace = (editor: Editor, from: string, to: string, text: string) => {
  select(editor, from, to);
  editor.commands.insertContent(text);
};

// Both open editors must show "live", with null where nothing is left to mark. The later editor
// must show the same unless "later" is given, as for the split within the words.
test.for<{ what: string; edit: (editor: Editor) => void; live: string | null; later?: string }>([
  {
    what: "writes right before and behind the words",
    // The sentence becomes "The form asks for one steps at a time.", yet the mark covers neither
    // addition: what is written at its edges stays outside.
    edit(editor) {
      editor.commands.insertContentAt(placeOf(editor, "one step"), "for ");
      editor.commands.insertContentAt(placeOf(editor, " at a time"), "s");
    },
    live: "one step",
  },
  {
    what: "writes within them",
    // Unlike text at the edges, text written inside becomes part of the commented words.
    edit: (editor) => editor.commands.insertContentAt(placeOf(editor, "step at"), "small "),
    live: "one small step",
  },
  {
    what: "splits the paragraph before them",
    edit(editor) {
      putCaret(editor, "one step");
      editor.commands.splitBlock();
    },
    live: "one step",
  },
  {
    what: "splits it within them",
    // The words end up in two paragraphs, "one " and "step", and the mark spans both.
    edit(editor) {
      putCaret(editor, "step at");
      editor.commands.splitBlock();
    },
    live: "one |step",
    // for windows that open later, until the one who wrote tells where they are now
    later: "one ",
  },
  {
    what: "joins the paragraph with the one above",
    edit(editor) {
      putCaret(editor, "The form");
      editor.commands.joinBackward();
    },
    live: "one step",
  },
  {
    what: "makes a heading of it",
    edit(editor) {
      putCaret(editor, "The form");
      editor.commands.setHeading({ level: 2 });
    },
    live: "one step",
  },
  {
    what: "moves it to the top",
    edit(editor) {
      putCaret(editor, "The form");
      moveSelectedBlocks(editor, -1);
    },
    live: "one step",
  },
  { what: "deletes them", edit: (editor) => replace(editor, "one step", "one step", ""), live: null },
  { what: "deletes the paragraph", edit: (editor) => replace(editor, "The form", "time.", ""), live: null },
])("commented words stay marked while somebody else $what", ({ edit, live, later = live }) => {
  const both = commentOn(TEXT, (editor) => select(editor, "one step"));
  // The edit is made by the one who didn't comment, so the commenter's editor learns of it only as
  // a remote update.
  edit(both.rob);
  expect([marked(both.ann), marked(both.rob), found(both)]).toEqual([live, live, later]);
});
