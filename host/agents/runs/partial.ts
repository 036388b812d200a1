import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { KEEP_LARGE_PARTIAL_MS, KEEP_PARTIAL_MS, LARGE_PARTIAL } from "./constants.ts";
import type { Draft } from "./draft.ts";

const fileIn = (folder: string) => join(folder, "partial.json");

export type PartialKeeper = ReturnType<typeof createPartialKeeper>;

/**
 * Keeps on disk what an answer has brought so far, until it is stored whole. Of a write that a crash cut off, the
 * answer before it is lost too.
 */
export function createPartialKeeper(folder: string) {
  let timer: NodeJS.Timeout | undefined;
  let writing: Promise<unknown> = Promise.resolve();
  const inTurn = (task: () => Promise<unknown>) => (writing = writing.then(task).catch(() => undefined));

  return {
    follow(draft: Draft | undefined) {
      clearInterval(timer);
      timer = undefined;
      if (!draft) return void inTurn(() => rm(fileIn(folder), { force: true }));
      let last = 0;
      let nextAt = 0;
      timer = setInterval(() => {
        if (draft.changes() === last || performance.now() < nextAt) return;
        last = draft.changes();
        const text = JSON.stringify(draft.stored());
        nextAt = text.length > LARGE_PARTIAL ? performance.now() + KEEP_LARGE_PARTIAL_MS : 0;
        void inTurn(() => writeFile(fileIn(folder), text, { mode: 0o600 }));
      }, KEEP_PARTIAL_MS);
    },
  };
}

/** The answer that was coming in when the host ended. */
export async function takePartial(folder: string): Promise<StoredMessage | null> {
  try {
    return JSON.parse(await readFile(fileIn(folder), "utf8")) as StoredMessage;
  } catch {
    return null;
  } finally {
    await rm(fileIn(folder), { force: true });
  }
}
