/*
 * Lists or copies another program's conversations, depending on which kind of task the default
 * export is given. A scan reads the head of each file that `filesOf` finds; a copy rewrites each
 * conversation as JSON lines in a file of its own. Both go through `resultsOf`, which works on a
 * few items at once and keeps their order, so each `Copied` belongs to the `Copy` at the same
 * position.
 */
import { mkdir, open, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import type {
  ImportFailure,
  ImportSource,
  ProgramId,
  ScannedExternalSession,
} from "#protocol/host/import.ts";
import { atOnce } from "../core/atOnce.ts";
import { errorCode } from "../core/failure.ts";
import { withFile } from "../files/inside.ts";
import { type Head, messagesIn, readHead } from "./conversation.ts";
import { filesOf } from "./programs.ts";

/** Other programs' files may be huge or broken: they are read in a thread, see `inThread()`. */
export type Task = { scan: ProgramId; since?: string | undefined } | { copy: Copy[] };

export interface Copy {
  source: ImportSource;
  root: string;
  path: string;
  /** The archive's file. */
  into: string;
}

export type Copied = (Head & { messageCount: number }) | { reason: ImportFailure };

export interface Scanned {
  cwd: string;
  session: ScannedExternalSession;
}

export default (task: Task): Promise<Scanned[] | Copied[]> =>
  "scan" in task ? scan(task.scan, task.since) : resultsOf(task.copy, copy);

async function scan(source: ProgramId, since = ""): Promise<Scanned[]> {
  // Compared as text: `updatedAt` comes from `toISOString()`, where text order is time order, so
  // `since` needs the same form. Left out, it is "", which keeps every file.
  const files = (await filesOf(source)).filter(({ updatedAt }) => updatedAt >= since);
  const sessions = await resultsOf(files, async ({ root, path, id, ...about }) => {
    const head = await withFile(root, path, (file) => readHead(file, source)).catch(() => null);
    // An unreadable file and one without a title both give an empty list, which `flat()` drops
    // below.
    if (!head?.title) return [];
    return [{ cwd: head.cwd, session: { sourceSessionId: id, title: head.title, ...about } }];
  });
  return sessions.flat();
}

const MAX_BYTES = 500 * 1024 * 1024;
const MAX_MESSAGES = 50_000;

/** Copies a conversation, whole or not at all. */
async function copy({ source, root, path, into }: Copy): Promise<Copied> {
  const draft = `${into}.new`;
  try {
    return await withFile(root, path, async (file, size): Promise<Copied> => {
      if (size > MAX_BYTES) return { reason: "too_large" };
      await mkdir(dirname(into), { recursive: true, mode: 0o700 });
      const target = await open(draft, "w", 0o600);
      // Handed to `messagesIn` to be filled, so it is read only after the loop.
      const head: Head = { title: "", cwd: "" };
      let messageCount = 0;
      try {
        let lines = "";
        for await (const message of messagesIn(file, source, head)) {
          // Message 50,000 is still taken, the next one gives up. Returning here still closes the
          // draft and removes it.
          if (++messageCount > MAX_MESSAGES) return { reason: "too_large" };
          lines += `${JSON.stringify(message)}\n`;
          if (lines.length < WRITTEN_AT_ONCE) continue;
          await target.appendFile(lines);
          lines = "";
        }
        await target.appendFile(lines);
        // Before the rename, else a crash could leave the final name on unfinished contents.
        await target.datasync();
      } finally {
        await target.close();
      }
      if (messageCount === 0) return { reason: "empty" };
      await rename(draft, into);
      return { ...head, messageCount };
    });
  } catch (error) {
    // then none of the others can be kept either
    if (errorCode(error) === "ENOSPC") throw error;
    return { reason: "unreadable" };
  } finally {
    // After a successful rename there is no draft any more, which `force` accepts.
    await rm(draft, { force: true });
  }
}

const WRITTEN_AT_ONCE = 1024 * 1024;

/** How many files are read at once: mostly the disk is what one waits for. */
const AT_ONCE = 8;

async function resultsOf<Item, Result>(items: readonly Item[], work: (item: Item) => Promise<Result>) {
  const results: Result[] = [];
  await atOnce(AT_ONCE, [...items.entries()], async ([place, item]) => {
    // By position, as items may finish in any order.
    results[place] = await work(item);
  });
  return results;
}
