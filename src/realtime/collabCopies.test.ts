import "fake-indexeddb/auto";
import { expect, it, vi } from "vitest";
import { runAllResetActions } from "#src/services/resets.ts";
import { deleteCopy } from "./collab/cache.ts";
import { LocalDocument } from "./collab/localDocument.ts";
import { nameOfCopy, setDocumentCloser } from "./collabCopies.ts";

async function open(documentName: string, userId: string) {
  const document = new LocalDocument();
  await new Promise<void>((resolve) =>
    document.keepCopy(nameOfCopy(documentName, userId), {
      onReady: () => resolve(),
      onProblem: (text) => expect.fail(text),
    }),
  );
  return { document, text: document.ydoc.getText("body") };
}

it("keeps what a signed-out person has not sent, for them alone, and nothing else", async () => {
  const sent = await open("sent", "ann");
  sent.text.insert(0, "everybody has this");
  sent.document.confirm({ isStored: true });
  const notes = await open("notes", "ann");
  notes.text.insert(0, "known to the server");
  notes.document.confirm({ isStored: true });
  notes.text.delete(0, 5); // a deletion alone is an edit, too
  const unstored = await open("unstored", "ann");
  unstored.text.insert(0, "the server's disk is full");
  unstored.document.confirm({ isStored: false });
  setDocumentCloser(() => Promise.all([sent, notes, unstored].map(({ document }) => document.end())));
  await runAllResetActions("logout");
  expect((await indexedDB.databases()).map(({ name }) => name)).toEqual([
    nameOfCopy("notes", "ann"),
    nameOfCopy("unstored", "ann"),
  ]);

  const others = await open("notes", "bob");
  expect(others.text.toString()).toBe("");
  expect((await open("notes", "ann")).text.toString()).toBe(" to the server");
});

it("goes on in a new copy when another window deletes it", async () => {
  const { document, text } = await open("shared", "ann");
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  await deleteCopy(nameOfCopy("shared", "ann"));
  text.insert(0, "typed since");
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(document.isKept).toBe(true));
  await document.end();
  expect((await open("shared", "ann")).text.toString()).toBe("typed since");
});
