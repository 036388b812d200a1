/*
 * Tests the local copy of a document against an in-memory IndexedDB, which the first import
 * installs globally. Opening the same name again with a fresh document shows what was really
 * stored. The databases outlast a single test, so each test uses a name of its own.
 */
import "fake-indexeddb/auto";
import { expect, it, vi } from "vitest";
import { Doc } from "yjs";
import { DocumentCache, deleteCopy, detectCachedContent } from "./cache.ts";

async function open(name: string) {
  const document = new Doc();
  const { promise, resolve } = Promise.withResolvers<void>();
  const cache = new DocumentCache(name, document, {
    onLoaded: resolve,
    onProblem: (text) => expect.fail(text),
    onDeleted: () => expect.fail("deleted"),
  });
  await promise;
  return { document, cache, text: document.getText("body") };
}

function countRecords(name: string): Promise<number> {
  return new Promise((resolve) => {
    const opening = indexedDB.open(name);
    opening.addEventListener("success", () => {
      const count = opening.result.transaction("updates").objectStore("updates").count();
      count.addEventListener("success", () => {
        opening.result.close();
        resolve(count.result);
      });
    });
  });
}

it("puts many updates together without losing what another window adds meanwhile", async () => {
  const compacted = vi.spyOn(console, "info").mockImplementation(() => undefined);
  const [one, other] = [await open("shared"), await open("shared")];
  for (let index = 0; index < 300; index++) one.text.insert(index, "a");
  other.text.insert(0, "b");
  // The compaction opens its transaction before "c" is inserted, so that write waits behind it and
  // its key lies beyond the deleted range.
  await Promise.all([one.cache.maybeCompactIndexedDB(), other.text.insert(1, "c")]);
  expect(compacted).toHaveBeenCalledOnce();
  await Promise.all([one.cache.flush(), other.cache.flush()]);
  expect(await countRecords("shared")).toBeLessThan(5);

  const later = await open("shared");
  // 300 letters from one window, plus "b" and "c" from the other.
  expect(later.text.toString()).toHaveLength(302);
  expect(detectCachedContent(later.document)).toBe(true);
});

it("still takes what was typed before it had loaded, though it closes at once", async () => {
  const document = new Doc();
  const cache = new DocumentCache("hasty", document, { onLoaded() {}, onProblem() {}, onDeleted() {} });
  document.getText("body").insert(0, "typed");
  // `close` waits for the loading, during which the early text reaches the disk.
  await cache.close();
  expect((await open("hasty")).text.toString()).toBe("typed");
});

it("is gone once deleted", async () => {
  const { text, cache } = await open("old");
  text.insert(0, "past");
  // An open connection would hear of the deletion and call `onDeleted`, which fails the test.
  await cache.close();
  await deleteCopy("old");
  const { document } = await open("old");
  expect(detectCachedContent(document)).toBe(false);
});
