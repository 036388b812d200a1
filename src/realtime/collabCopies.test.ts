/*
 * Tests the local copies of documents against an in-memory IndexedDB: which of them outlive a
 * logout or the loss of an organisation, and what happens when one is deleted under an open
 * document. The tests share one database store, so each uses document names of its own.
 */
import "fake-indexeddb/auto";
import { expect, it, vi } from "vitest";
import { runAllResetActions, runResetActions } from "#src/services/resets.ts";
import { deleteCopy } from "./collab/cache.ts";
import { LocalDocument } from "./collab/localDocument.ts";
import { nameOfCopy, setDocumentCloser } from "./collabCopies.ts";

/**
 * Resolves once the copy reports ready, so that edits made afterwards fall on a loaded document; a
 * reported problem fails the test.
 */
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
  // Nothing is edited after this confirmation, which makes this the one copy of the three that may
  // go.
  sent.document.confirm({ isStored: true });
  const notes = await open("notes", "ann");
  notes.text.insert(0, "known to the server");
  notes.document.confirm({ isStored: true });
  notes.text.delete(0, 5); // a deletion alone is an edit, too
  const unstored = await open("unstored", "ann");
  unstored.text.insert(0, "the server's disk is full");
  // The server has answered but not stored the edit, so the copy has to stay.
  unstored.document.confirm({ isStored: false });
  // The reset awaits this closer before it looks through the copies.
  setDocumentCloser(() => Promise.all([sent, notes, unstored].map(({ document }) => document.end())));
  await runAllResetActions("logout");
  expect((await indexedDB.databases()).map(({ name }) => name)).toEqual([
    nameOfCopy("notes", "ann"),
    nameOfCopy("unstored", "ann"),
  ]);

  // The user's id is part of the database name, so bob opens an empty copy while ann gets hers
  // back: "known to the server" less its first five characters.
  const others = await open("notes", "bob");
  expect(others.text.toString()).toBe("");
  expect((await open("notes", "ann")).text.toString()).toBe(" to the server");
});

it("keeps nothing of an organisation that its person has left, but what the server lacks", async () => {
  const names = ["org/club/doc/1", "org/club/doc/2", "org/other/doc/1"];
  const [sent, unsent, other] = await Promise.all(names.map((name) => open(name, "eve")));
  for (const { text, document } of [sent!, unsent!, other!]) {
    text.insert(0, "Rent");
    document.confirm({ isStored: true });
  }
  // Typed after the confirmation, so the server lacks it and this copy survives, although its
  // organisation is lost.
  unsent!.text.insert(0, "New ");
  // Losing an organisation does not run the document closer, unlike a logout, so the test ends the
  // documents itself.
  await Promise.all([sent!, unsent!, other!].map(({ document }) => document.end()));
  await runResetActions("organizationLost", "club");
  const kept = (await indexedDB.databases()).map(({ name }) => name);
  expect(names.map((name) => kept.includes(nameOfCopy(name, "eve")))).toEqual([false, true, true]);
});

it("goes on in a new copy when another window deletes it", async () => {
  const { document, text } = await open("shared", "ann");
  // Replaced before the deletion, so that timeouts set from here on wait for the test to advance
  // them. Other timing functions stay real.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  await deleteCopy(nameOfCopy("shared", "ann"));
  text.insert(0, "typed since");
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(document.isKept).toBe(true));
  await document.end();
  // Reading the text back through a fresh document shows that it reached the new database and not
  // just the memory of the old document.
  expect((await open("shared", "ann")).text.toString()).toBe("typed since");
});
