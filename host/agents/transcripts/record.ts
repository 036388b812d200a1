import { mkdir, open, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { ChatSession, RunState } from "#protocol/api/chat.ts";
import { errorCode } from "../../core/failure.ts";
import { writeAtomically } from "../../core/files.ts";
import type { SessionRef } from "../contracts.ts";
import { apply, factsOf, type Line, linesAnew, RUN } from "./facts.ts";

export const MESSAGES = "messages.jsonl";
/** Lies beside the messages while the backend lacks some, so that the next start finds them. */
export const UNSENT = "unsent";

export type SessionRecord = Awaited<ReturnType<typeof openRecord>>;

/**
 * What this computer knows of a session, in one file that only grows: a crash costs at most the line that was being
 * written. Each change is on disk before anybody is told that it counts.
 */
export async function openRecord(folder: string, session: SessionRef) {
  const file = join(folder, MESSAGES);
  /** The session's status as the backend last said. */
  let status: ChatSession["status"] | undefined;
  let changes = 0;
  let writing: Promise<unknown> = Promise.resolve();

  const text = await readFile(file, "utf8").catch((error) => {
    if (errorCode(error) === "ENOENT") return null;
    throw error;
  });
  let facts = factsOf((text?.split("\n") ?? []).flatMap((line) => (line && parse(line)) || []));
  let hasFolder = text !== null;

  const record = {
    session,
    folder,
    /** Whether the session has been here before. */
    exists: () => hasFolder,
    messages: () => [...facts.messages.values()],
    find: (id: string) => facts.messages.get(id),
    run: () => facts.run,
    revision: () => facts.revision,
    unsent: () => [...facts.unsent],
    /** A number that grows with everything that is written. */
    changes: () => changes,

    put: (message: StoredMessage) => write({ message }),
    remove: (id: string) => write({ removed: id }),
    putRun: (state: RunState) => write({ run: state }),

    /** Whether it has changed since the last answer. */
    noteStatus(next: ChatSession["status"]): boolean {
      const isChanged = status !== undefined && status !== next;
      status = next;
      return isChanged;
    },

    /** The backend is asked once more whether it has the run as it is. */
    repeatRun: () => facts.run && facts.unsent.set(RUN, {}),

    /** What another device has reported; an older word than ours changes nothing. */
    learnRun(state: RunState) {
      const { run, unsent } = facts;
      if (!run || (!unsent.has(RUN) && state.sequence >= run.sequence)) facts.run = state;
    },

    /** The backend has taken this change; a newer one of the same still waits. */
    noteSent: (id: string, change: object, next: number | null) =>
      write({ sent: facts.unsent.get(id) === change ? id : "", revision: next }),

    /** Takes over what the backend has. What it lacks from here stays, at its place or the end. */
    async replace(known: StoredMessage[], nextRevision: number) {
      const lines = linesAnew(facts, known, nextRevision);
      // answers to what is on its way still count
      facts = { ...factsOf(lines), unsent: facts.unsent };
      await enqueue(async () => {
        if (!hasFolder) await makeFolder();
        await writeAtomically(file, lines.map(toText).join(""), 0o600);
      });
    },

    /** Settles when everything so far is on disk. */
    settled: () => writing,
  };
  return record;

  async function write(line: Line) {
    const before = facts.unsent.size;
    changes++;
    apply(facts, line);
    const after = facts.unsent.size;
    await enqueue(async () => {
      if (before === 0 && after > 0) await markUnsent();
      // a lost receipt only costs a repeated message
      await append(toText(line), { isPrecious: "message" in line || "removed" in line });
      if (before > 0 && after === 0 && facts.unsent.size === 0)
        await rm(join(folder, UNSENT), { force: true });
    });
  }

  function enqueue(task: () => Promise<void>): Promise<void> {
    const result = writing.then(task);
    writing = result.catch(() => undefined);
    return result;
  }

  async function append(text: string, { isPrecious }: { isPrecious: boolean }) {
    if (!hasFolder) await makeFolder();
    const handle = await open(file, "a", 0o600);
    try {
      await handle.appendFile(text);
      if (isPrecious) await handle.datasync();
    } finally {
      await handle.close();
    }
  }

  async function markUnsent() {
    if (!hasFolder) await makeFolder();
    await writeFile(join(folder, UNSENT), "", { mode: 0o600 });
  }

  /**
   * Makes the session's folder, only once: when the account's folder has been removed since, nothing of it may come
   * back.
   */
  async function makeFolder() {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    hasFolder = true;
  }
}

/** A full disk can leave half a line at the end: the next one must not hang on it. */
const toText = (line: Line) => `\n${JSON.stringify(line)}`;

function parse(line: string): Line | null {
  try {
    return JSON.parse(line);
  } catch {
    return null;
  }
}
