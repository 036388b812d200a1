/*
 * Runs the open-file documents against one in-memory disk and a fake IndexedDB, from typing and
 * saving to merging, moving and bringing back drafts. The tests steer through the shared `disk`,
 * `refusal` and `unreadable`, which the fake host consults at each read or write. No test holds
 * the document, so a change to `disk` reaches it only through `lookAtFile`, or through a save that
 * meets an unexpected version. The hooks open the same file before each test and empty the store
 * after it.
 */
import "fake-indexeddb/auto";
import { Text } from "@codemirror/state";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TextToWrite } from "#protocol/host/files.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { endAccountWatches } from "#src/services/watchAccount.ts";
import { listUnsavedResources } from "#src/shell/unsavedResources.ts";
import {
  changeText,
  discardChanges,
  hearChanges,
  lookAtFile,
  meetFile,
  saveDocument,
  settleChanged,
  undoChange,
} from "./documents.ts";
import { changesBeside, textOf } from "./fileText.ts";
import { fileDocument } from "./openFiles.ts";
import { moveOpenFiles } from "../folder/moveOpenFiles.ts";

const PATH = "/work/notes.txt";
const FORM = { encoding: "utf-8", lineEnd: "\n" as const, hasBom: false };

/** The file on the disk; null while there is none. */
let disk: { text: string; version: string } | null;
const written = () => disk?.text;
let refusal: string | undefined;
/** Why what lies there can't be read. */
let unreadable: string | undefined;
let writes = 0;

/**
 * Each write draws a new version, even for the same text, and saves draw from the same count. A
 * document thus tells a foreign write by its version alone.
 */
function writeElsewhere(text: string) {
  disk = { text, version: `v${++writes}` };
}

const fileSystem = {
  readText: async () =>
    unreadable
      ? { success: false, code: unreadable, error: "" }
      : disk
        ? { success: true, ...FORM, ...disk, isWritable: true }
        : { success: false, code: "ENOENT", error: "" },
  async writeText(_path: string, { text, version }: TextToWrite) {
    if (refusal) return { success: false, code: refusal, error: refusal };
    // A save with version null passes only while there is no file, so it can make a missing one
    // but never overwrites one that has come back.
    if (version !== (disk?.version ?? null)) return { success: false, code: "CHANGED", error: "changed" };
    writeElsewhere(text);
    return { success: true, version: disk!.version };
  },
};

const shown = () => fileDocument(PATH)!.state.doc.toString();
/**
 * Leaves out the view it comes from, so listeners take the change for somebody else's.
 */
const type = (insert: string, at = 0) =>
  changeText(PATH, { changes: { from: at, insert }, userEvent: "input.type" });

beforeEach(async () => {
  window.Norvane = { fileSystem } as never;
  refusal = undefined;
  unreadable = undefined;
  writeElsewhere("one\ntwo\n");
  await lookAtFile(PATH);
});
afterEach(async () => {
  // Must come before the reset, which keeps unsaved words as drafts: the next test opens the same
  // path and would get them back.
  await discardChanges(PATH);
  await runAllResetActions("logout");
  vi.useRealTimers();
});

test("what is typed is unsaved until the file has it, and undoing it all leaves nothing to save", async () => {
  type("zero ");
  expect(listUnsavedResources()).toMatchObject([
    { type: "file", id: PATH, title: "notes.txt", status: "dirty" },
  ]);
  undoChange(PATH, "undo", null);
  expect([shown(), listUnsavedResources()]).toEqual(["one\ntwo\n", []]);

  type("zero ");
  const saving = saveDocument(PATH);
  // Lets the queued save begin and copy the text before more is typed. When the write succeeds,
  // `saved` becomes that copy and not the current text, so "and " stays unsaved.
  await Promise.resolve();
  type("and ");
  await saving;
  expect([disk?.text, shown(), fileDocument(PATH)?.isUnsaved]).toEqual([
    "zero one\ntwo\n",
    "and zero one\ntwo\n",
    true,
  ]);
});

test("somebody else's words come into a saved text, and leave the caret and what can be undone", async () => {
  type("zero ");
  await saveDocument(PATH);
  changeText(PATH, { selection: { anchor: 9 } });
  const heard = vi.fn();
  const leave = hearChanges(PATH, heard);
  writeElsewhere("# Title\nzero one\ntwo\nthree\n");
  await lookAtFile(PATH);
  leave();
  expect(heard).toHaveBeenCalledOnce();
  const { state, isUnsaved } = fileDocument(PATH)!;
  // The caret stood at 9, before "two"; "# Title\n" puts 8 characters in front of it, hence 17.
  // The foreign change isn't added to the history, so the undo below passes over it and takes back
  // only "zero ".
  expect([shown(), state.selection.main.head, isUnsaved]).toEqual([disk!.text, 17, false]);
  undoChange(PATH, "undo", null);
  expect(shown()).toBe("# Title\none\ntwo\nthree\n");
});

test("unsaved words are never replaced, nor do they replace anybody's, until the person has chosen", async () => {
  type("mine ");
  writeElsewhere("theirs\n");
  await expect(saveDocument(PATH)).rejects.toThrow();
  expect([disk?.text, shown(), fileDocument(PATH)?.trouble]).toMatchObject([
    "theirs\n",
    "mine one\ntwo\n",
    { kind: "changed", isSaving: true },
  ]);
  // it was to be saved
  await settleChanged(PATH, "mine");
  expect([disk?.text, fileDocument(PATH)?.trouble]).toEqual(["mine one\ntwo\n", undefined]);

  type("again ");
  writeElsewhere("theirs\n");
  await lookAtFile(PATH);
  await settleChanged(PATH, "theirs");
  expect([shown(), fileDocument(PATH)?.isUnsaved]).toEqual(["theirs\n", false]);
  // Taking their text is a step of its own in the history, so one undo brings back all the
  // replaced words and leaves "again " in place.
  undoChange(PATH, "undo", null);
  expect(shown()).toBe("again mine one\ntwo\n");
});

test("whoever takes back their unsaved words sees what somebody else has written meanwhile, and can bring them again", async () => {
  type("zero ");
  writeElsewhere("one more\ntwo\n");
  await lookAtFile(PATH);
  const heard: string[] = [];
  const leave = hearChanges(PATH, ({ transaction }) => heard.push(transaction.newDoc.toString()));
  undoChange(PATH, "undo", null);
  leave();
  // Both touched the first line, so the document was waiting for a choice. The undo makes the text
  // equal to `saved`; listeners hear that first, and only then is the waiting text taken. As that
  // stays out of the history, the redo survives.
  expect(heard).toEqual(["one\ntwo\n", "one more\ntwo\n"]);
  expect([shown(), fileDocument(PATH)?.trouble]).toEqual(["one more\ntwo\n", undefined]);
  undoChange(PATH, "redo", null);
  expect([shown(), fileDocument(PATH)?.isUnsaved]).toEqual(["zero one more\ntwo\n", true]);
});

test("what somebody else writes in other lines comes beside unsaved words, and both are saved", async () => {
  type("zero ");
  writeElsewhere("one\ntwo\nthree\n");
  await lookAtFile(PATH);
  expect([shown(), fileDocument(PATH)]).toMatchObject(["zero one\ntwo\nthree\n", { isUnsaved: true }]);
  undoChange(PATH, "undo", null);
  expect([shown(), fileDocument(PATH)?.isUnsaved]).toEqual(["one\ntwo\nthree\n", false]);

  undoChange(PATH, "redo", null);
  writeElsewhere("one\ntwo\nthree\nfour\n");
  // The first write fails with CHANGED. The save then reads the file, merges "four" beside the
  // unsaved words and writes again with the new version, all within this one call.
  await saveDocument(PATH);
  expect(written()).toBe("zero one\ntwo\nthree\nfour\n");
});

test.each([
  ["other lines", "A\nb\nc\nd\ne", "a\nb\nC\nd\ne", "A\nb\nC\nd\ne"],
  [
    "lines before and behind",
    "a\nb\nnew\nc\nd\ne",
    "top\na\nb\nc\nd\ne\nend",
    "top\na\nb\nnew\nc\nd\ne\nend",
  ],
  ["the same line", "A\nb\nc\nd\ne", "a!\nb\nc\nd\ne", undefined],
  ["the next line", "A\nb\nc\nd\ne", "a\nB\nc\nd\ne", undefined],
  ["a line that has gone", "a\nb\nC\nd\ne", "a\ne", undefined],
  ["the same end", "a\nb\nc\nd\ne\nmine", "a\nb\nc\nd\ne\ntheirs", undefined],
])("of two who write in %s", (_what, here, elsewhere, expected) => {
  const [before, own, others] = ["a\nb\nc\nd\ne", here, elsewhere].map(textOf) as [Text, Text, Text];
  // The changes apply to `own`, not to `before`. Where both touched the same or neighbouring lines
  // there are none, and the chain ends in undefined.
  expect(changesBeside(before, own, others)?.apply(own).toString()).toBe(expected);
});

test("words saved while the file's drive was away stay when it returns with the older file", async () => {
  const older = disk;
  disk = null;
  await lookAtFile(PATH);
  type("zero ");
  await saveDocument(PATH);
  disk = older;
  // The document remembers the version that vanished. Without that, a text equal to `saved` would
  // count as untouched, and the older file would replace it.
  await lookAtFile(PATH);
  expect([shown(), fileDocument(PATH)?.isUnsaved]).toEqual(["zero one\ntwo\n", true]);
  await saveDocument(PATH);
  expect(written()).toBe("zero one\ntwo\n");
});

test("what was read for the last person shows to nobody after them", async () => {
  const path = "/work/private.txt";
  vi.spyOn(fileSystem, "readText").mockImplementationOnce(async () => {
    // The account ends while the read is under way, so its answer is dropped before a document is
    // opened.
    endAccountWatches();
    return { success: true, ...FORM, text: "secret", version: "v", isWritable: true };
  });
  await lookAtFile(path);
  expect(fileDocument(path)).toBeUndefined();
});

test("a file that has gone keeps its text, saving makes it anew, and a refusal loses nothing", async () => {
  disk = null;
  await lookAtFile(PATH);
  expect([shown(), fileDocument(PATH)?.trouble]).toEqual(["one\ntwo\n", { kind: "gone" }]);
  refusal = "DISK_FULL";
  await expect(saveDocument(PATH)).rejects.toThrow();
  expect(fileDocument(PATH)).toMatchObject({
    trouble: { kind: "unsaveable", code: "DISK_FULL" },
    step: "idle",
  });
  refusal = undefined;
  // Nothing was typed, but a file without a version can be saved all the same. The refusal left
  // the version null, so this second try still makes the file.
  await saveDocument(PATH);
  expect([written(), fileDocument(PATH)?.trouble]).toEqual(["one\ntwo\n", undefined]);
});

test("where something else has come that is no text, unsaved words stay and say so, and no old ones show", async () => {
  type("mine ");
  writeElsewhere("\0");
  unreadable = "EACCES";
  await expect(saveDocument(PATH)).rejects.toThrow();
  expect(fileDocument(PATH)?.trouble).toMatchObject({ kind: "unsaveable", code: "EACCES" });
  unreadable = "BINARY";
  // The write meets a foreign version both times, and the read that follows decides the trouble:
  // EACCES is passed on as a reason, while BINARY marks the document as replaced.
  await expect(saveDocument(PATH)).rejects.toThrow();
  expect([written(), shown(), fileDocument(PATH)?.trouble]).toEqual([
    "\0",
    "mine one\ntwo\n",
    { kind: "replaced" },
  ]);
  undoChange(PATH, "undo", null);
  // With no unsaved words left, the document gives way to a failure, so the next readable text
  // opens as a new document.
  await lookAtFile(PATH);
  expect(fileDocument(PATH)).toBeUndefined();
  unreadable = undefined;
  writeElsewhere("a text again");
  await lookAtFile(PATH);
  expect(shown()).toBe("a text again");
});

test("unsaved words go along to where their folder lies now, though another program moved it", async () => {
  const NEW_PATH = "/shop/notes.txt";
  type("mine ");
  const forgetOld = moveOpenFiles("/work", "/shop");
  await forgetOld();
  expect(listUnsavedResources()).toMatchObject([{ id: NEW_PATH }]);
  // The fake disk ignores paths, so the file found here has the version the moved document already
  // knows.
  await lookAtFile(NEW_PATH);
  await saveDocument(NEW_PATH);
  expect(written()).toBe("mine one\ntwo\n");
});

test("what a window left unsaved comes back unsaved, also beside what others have written since", async () => {
  type("draft ");
  // the account ends, and its words wait here
  await runAllResetActions("logout");
  expect(fileDocument(PATH)).toBeUndefined();
  await lookAtFile(PATH);
  expect([shown(), fileDocument(PATH)?.isUnsaved]).toEqual(["draft one\ntwo\n", true]);

  await runAllResetActions("logout");
  writeElsewhere("theirs\n");
  await lookAtFile(PATH);
  // The draft began from an older version than the one found, so the words come back with a choice
  // to make instead of being merged.
  expect([shown(), fileDocument(PATH)?.trouble?.kind]).toEqual(["draft one\ntwo\n", "changed"]);

  await discardChanges(PATH);
  await runAllResetActions("logout");
  await lookAtFile(PATH);
  expect([shown(), fileDocument(PATH)?.isUnsaved]).toEqual(["theirs\n", false]);
});

test("words from before a start take back nothing that others have written since, whatever these write next", async () => {
  writeElsewhere("a\nb\nc\nd\ne");
  await lookAtFile(PATH);
  // Position 9 is the end of the five lines, so only the last one changes.
  type(" mine", 9);
  await runAllResetActions("logout");
  for (const text of ["A\nb\nc\nd\ne", "A\nb\nC\nd\ne"]) {
    writeElsewhere(text);
    await lookAtFile(PATH);
    // In the second round `saved` holds "A" and the draft still "a". A merge would take that for
    // the person's own change and undo the foreign "A", so a document that already waits for a
    // choice isn't merged.
    expect(fileDocument(PATH)?.trouble).toMatchObject({ kind: "changed" });
  }
});

test("words that the file has got meanwhile don't come back beside what others write later", async () => {
  type("draft ");
  await runAllResetActions("logout");
  writeElsewhere("draft one\ntwo\n");
  // The draft equals what the file now holds, so it is dropped here and can't return after the
  // next reset.
  await lookAtFile(PATH);
  await runAllResetActions("logout");
  writeElsewhere("theirs\n");
  await lookAtFile(PATH);
  expect([shown(), fileDocument(PATH)?.isUnsaved]).toEqual(["theirs\n", false]);
});

test.each([
  ["a", "a", "b", "take"],
  ["mine", "a", "b", "ask"],
  ["mine", "a", "a", "keep"],
  ["same", "a", "same", "keep"],
])("%s, read as %s, meets %s: %s", (doc, saved, found, expected) => {
  const [state, before, now] = [doc, saved, found].map((text) => Text.of([text]));
  // Equality with the found text is tested first: in the last row both sides came to "same", which
  // needs no question though the text differs from `saved`.
  expect(meetFile({ state: { doc: state } as never, saved: before! }, now!)).toBe(expected);
});
