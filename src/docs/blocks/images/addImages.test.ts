/*
 * Tests how pictures get into a document, with real editors and uploads that end when a test says
 * so. The open helper ties a text to its scope and keeps each upload as a promise under its file
 * name; store and refuse settle them. Its read helper reduces the text to words and picture files,
 * where "local" is a picture still waiting and "stored" one that the upload has answered for.
 */
import { closeHistory } from "@tiptap/pm/history";
import { expect, onTestFinished, test, vi } from "vitest";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { STORAGE } from "#protocol/api/storage.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { StorageQuotaExceededError } from "#src/services/directUpload.ts";
import { openText } from "../../session/text.ts";
import { createScope } from "../documentScope.ts";
import { addPictures, reuploadOfflineImages } from "./addImages.ts";
import { kivdocImageUpload } from "./upload.ts";
import { keepPicture, readWaitingPicture } from "./waitingPictures.ts";

// Vitest hoists this above the imports, so the tested modules get this store as well: it finds
// nothing and drops every change.
vi.mock("../../session/offlineStore.ts", () => ({
  changeKept: async () => undefined,
  readKept: async () => undefined,
}));

/**
 * The default of 3 bytes comes back in names such as "stored image/png 3".
 */
const picture = (name: string, size = 3) => new File([new Uint8Array(size)], name, { type: "image/png" });

/** A text, and uploads that end when the test says so. */
function open(...content: DocumentNode[]) {
  // The getter refers to text, which is declared on the next line; calling it before openText has
  // returned would throw.
  const scope = createScope("letter", () => text.editor);
  const text = openText({ element: document.createElement("div"), scope });
  text.replace({ type: "doc", content });
  // A second try with the same name replaces the first, so store then settles the newer one.
  const uploads = new Map<string, PromiseWithResolvers<{ url: string; fileId: string }>>();
  vi.spyOn(kivdocImageUpload, "upload").mockImplementation((file) => {
    const upload = Promise.withResolvers<{ url: string; fileId: string }>();
    uploads.set(file.name, upload);
    return upload.promise;
  });
  // Throws when no upload of that name has begun, so a test that gets past it also shows that the
  // sending had started.
  const store = (name: string) => uploads.get(name)!.resolve({ url: "/x", fileId: `stored ${name}` });
  const refuse = (name: string, error: Error) => uploads.get(name)!.reject(error);
  /** What the text is made of: words, and the files of pictures. */
  const read = () => {
    // Each fileId that starts with "local:" is cut to that word, so tests needn't know the rest; a
    // picture without a fileId shows by its src.
    const parts: string[] = [];
    text.editor.state.doc.descendants(({ text: words, type, attrs }) => {
      if (words) parts.push(words);
      if (type.name === "image") parts.push(attrs["fileId"]?.replace(/^local:.*/, "local") ?? attrs["src"]);
    });
    return parts;
  };
  return { scope, editor: text.editor, store, refuse, read };
}
const line = (text: string): DocumentNode => ({ type: "paragraph", content: [{ type: "text", text }] });

test("pictures take the place of the selected word, in their order, whichever is stored first", async () => {
  const { scope, editor, store, refuse, read } = open(line("Our new boat sails"));
  // Words start at position 1, so "boat", behind 8 characters, stands from 9 to 13.
  editor.commands.setTextSelection({ from: 9, to: 13 });
  addPictures(
    scope,
    ["1.png", "2.png", "3.png"].map((name) => picture(name)),
    9,
  );
  // Nothing is awaited before this: the pictures stand in the text before any upload has ended.
  expect(read()).toEqual(["Our new ", "local", "local", "local", " sails"]);
  // others write meanwhile
  editor.commands.insertContentAt(1, "See: ");
  // The insertion has moved everything by 5 characters, so each answer must find its own picture.
  // The one refused with 413 leaves the text.
  store("3.png");
  refuse("2.png", new ApiError("too large", 413));
  await vi.waitFor(() => expect(read()).toEqual(["See: Our new ", "local", "stored 3.png", " sails"]));
  store("1.png");
  await vi.waitFor(() => expect(read()).toEqual(["See: Our new ", "stored 1.png", "stored 3.png", " sails"]));
});

test("what can't be uploaded now stays in the text and goes later, as do pictures with all their bytes", async () => {
  const image = { type: "image", attrs: { src: "data:image/png;base64,AAAA" } };
  const { scope, read } = open(line("Hi"), { type: "paragraph", content: [image, image] });
  // Only the first call fails. Status 0 leaves the picture waiting, unlike the 413 above.
  const upload = vi.spyOn(kivdocImageUpload, "upload").mockRejectedValueOnce(new ApiError("offline", 0));
  addPictures(scope, [picture("1.png")], 1);
  await vi.waitFor(() => expect(upload).toHaveBeenCalledOnce());
  expect(read()).toEqual(["local", "Hi", image.attrs.src, image.attrs.src]);

  upload.mockImplementation(async ({ type, size }) => ({ url: "/x", fileId: `stored ${type} ${size}` }));
  // Three pictures go in two uploads, because the two with the same data address share one. With
  // the failed first try that makes 3 calls.
  expect(await reuploadOfflineImages(scope)).toBe(2);
  expect(upload).toHaveBeenCalledTimes(3);
  expect(read()).toEqual(["stored image/png 3", "Hi", "stored image/png 3", "stored image/png 3"]);
});

test("a picture stays where it is while the storage is full", async () => {
  const { scope, store, refuse, read } = open(line("Hi"));
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  addPictures(scope, [picture("1.png")], 1);
  refuse("1.png", new StorageQuotaExceededError("full", 413));
  // Advancing by 0 lets the promise callbacks run while the clock stands still.
  await vi.advanceTimersByTimeAsync(0);
  expect(read()).toEqual(["local", "Hi"]);
  // Sets the clock an hour ahead without firing timers, so the next try comes from the call below.
  vi.setSystemTime(Date.now() + 3_600_000);
  void reuploadOfflineImages(scope);
  await vi.advanceTimersByTimeAsync(0);
  store("1.png");
  await vi.advanceTimersByTimeAsync(0);
  expect(read()).toEqual(["stored 1.png", "Hi"]);
});

test("large pictures and more than ten at once are left out", () => {
  const { scope, read } = open(line("Hi"));
  const files = Array.from({ length: 12 }, (_, index) => picture(`${index}.png`));
  files[3] = picture("large.png", 21 * 1024 * 1024);
  addPictures(scope, files, 1);
  // The 12 files are cut to 10 first, and the large one among these is dropped, which leaves 9.
  // The other way round, 10 would remain.
  expect(read().filter((part) => part === "local")).toHaveLength(9);
});

test("a picture that is deleted while it is uploaded comes back whole", async () => {
  const { scope, editor, store, read } = open(line("Hi"));
  addPictures(scope, [picture("1.png")], 3);
  // each step by itself
  editor.view.dispatch(closeHistory(editor.state.tr));
  // "Hi" fills 1 to 3, and an inline picture takes one position, so this removes just the picture.
  editor.commands.deleteRange({ from: 3, to: 4 });
  // Waiting for this call puts the undo after the upload's end, when the picture that comes back
  // still has its local id.
  const isStored = vi.spyOn(scope.pictures, "know");
  store("1.png");
  await vi.waitFor(() => expect(isStored).toHaveBeenCalled());
  editor.commands.undo();
  await vi.waitFor(() => expect(read()).toEqual(["Hi", "stored 1.png"]));
});

test("a picture that is copied into another document while it is uploaded is on the server for both", async () => {
  // Has to be opened first: each open replaces the mocked upload, and the store used below belongs
  // to the second one.
  const other = open(line("Copy"));
  const { scope, editor, store, read } = open(line("Hi"));
  addPictures(scope, [picture("1.png")], 3);
  other.editor.commands.insertContentAt(5, editor.getJSON().content!.at(-1)!);
  expect(other.read()).toContain("local");
  store("1.png");
  await vi.waitFor(() =>
    expect([...read(), ...other.read()].filter((part) => /local|stored/.test(part))).toEqual([
      "stored 1.png",
      "stored 1.png",
    ]),
  );
});

test("a picture whose document was closed before it had arrived is kept until that is opened again", async () => {
  const { scope, editor, store } = open(line("Hi"));
  addPictures(scope, [picture("1.png")], 3);
  let id = "";
  editor.state.doc.descendants(({ attrs }) => void (id ||= attrs["fileId"] ?? ""));
  // Plays the closing of the document: from here on the scope has no editor to put the answer in.
  vi.spyOn(scope, "editor").mockReturnValue(undefined);
  const isStored = vi.spyOn(scope.pictures, "know");
  store("1.png");
  await vi.waitFor(() => expect(isStored).toHaveBeenCalled());
  // Gives what is queued behind that call a turn before the kept picture is read.
  await Promise.resolve();
  expect(await readWaitingPicture(id)).toMatchObject({ name: "1.png" });
});

test("a picture that comes back from the history, and that no server has, is sent then", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const fileId = keepPicture("letter", picture("old.png"));
  const { store, read } = open({ type: "paragraph", content: [{ type: "image", attrs: { fileId } }] });
  // The test adds no picture by hand: within 30 seconds the text must have begun the upload
  // itself, or store would throw.
  await vi.advanceTimersByTimeAsync(30_000);
  store("old.png");
  await vi.advanceTimersByTimeAsync(0);
  expect(read()).toEqual(["stored old.png"]);
});

test("a picture that another computer was still sending when it was copied shows once it has arrived", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let arrived: string | null = null;
  // Reads the variable at each call, so the answer changes once arrived is set.
  const call = vi.spyOn(apiService, "call").mockImplementation(async () => ({ file_id: arrived }) as never);
  // No picture was kept here under this id, so there are no bytes to send and the server has to be
  // asked.
  const image = { type: "image", attrs: { fileId: "local:elsewhere" } };
  const { read } = open({ type: "paragraph", content: [image] });
  await vi.advanceTimersByTimeAsync(0);
  expect(call).toHaveBeenCalledWith(STORAGE.ARRIVED("local:elsewhere"));
  expect(read()).toEqual(["local"]);
  arrived = "stored";
  // The first answer was null, so the text has to ask again within this time.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(read()).toEqual(["stored"]);
});
