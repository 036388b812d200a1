import { expect, test, vi } from "vitest";
import { createMetadataSaveQueue } from "./metadataQueue.ts";

const CONFLICT = { code: "VERSION_CONFLICT" };

test("one save follows the other, over a newer base after a conflict, and a failed one holds up none", async () => {
  const log: string[] = [];
  let base = 1;
  const saveMetadata = vi.fn(async ({ updates, baseVersion }: { updates: string; baseVersion: unknown }) => {
    log.push(`${updates} on ${baseVersion}`);
    if (updates === "never" || baseVersion === 1) throw CONFLICT;
    return updates;
  });
  const queue = createMetadataSaveQueue<string, string>({
    saveMetadata,
    flushContent: async () => void log.push("text"),
    suspendContent: () => void log.push("("),
    resumeContent: () => void log.push(")"),
    getBaseVersion: () => base,
    getBaseUpdatedAt: () => null,
    refreshAfterVersionConflict: async () => void base++,
    applyResult: (result) => void log.push(`got ${result}`),
  });
  const [first, second, third] = [queue.enqueue("title"), queue.enqueue("never"), queue.enqueue("icon")];
  await expect(second).rejects.toBe(CONFLICT);
  expect(await Promise.all([first, third])).toEqual(["title", "icon"]);
  expect(log.join(" ")).toBe(
    "( text title on 1 title on 2 got title ) ( text never on 2 never on 3 never on 4 ) ( text icon on 4 got icon )",
  );
});
