import { mkdir, open, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { ChatSession, RunState } from "#protocol/api/chat.ts";
import { errorCode } from "../../core/failure.ts";
import { writeAtomically } from "../../core/files.ts";
import type { SessionRef } from "../contracts.ts";

/** A line of the file. Later ones hold over earlier ones. */
type Line =
  /** Of this computer, and for the backend to hear of. */
  | { message: StoredMessage }
  | { removed: string }
  | { run: RunState }
  /** As the backend has it. */
  | { known: StoredMessage }
  /** The backend has taken this in. Null: it has changed otherwise, too. */
  | { sent: string; revision: number | null };

/** Stands for the state of the run among what waits to be sent. */
export const RUN = "run";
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
  let messages = new Map<string, StoredMessage>();
  /** By what it concerns; each new change is a new object, so that a late answer to the last one isn't taken for it. */
  const unsent = new Map<string, object>();
  let run: RunState | null = null;
  let revision: number | null = 0;
  /** As the backend last said. */
  let status: ChatSession["status"] | undefined;
  let changes = 0;
  let writing: Promise<unknown> = Promise.resolve();

  const text = await readFile(file, "utf8").catch((error) => {
    if (errorCode(error) === "ENOENT") return null;
    throw error;
  });
  for (const line of text?.split("\n") ?? []) if (line) apply(parse(line));
  let hasFolder = text !== null;

  const record = {
    session,
    folder,
    /** It has been here before. */
    exists: () => hasFolder,
    messages: () => [...messages.values()],
    find: (id: string) => messages.get(id),
    run: () => run,
    /** Of the backend, with everything that came from here; null when something else has changed there. */
    revision: () => revision,
    unsent: () => [...unsent],
    /** Grows with everything that is written. */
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
    repeatRun: () => run && unsent.set(RUN, {}),

    /** What another device has reported; an older word than ours changes nothing. */
    learnRun(state: RunState) {
      if (!run || (!unsent.has(RUN) && state.sequence >= run.sequence)) run = state;
    },

    /** The backend has taken this change; a newer one of the same still waits. */
    noteSent: (id: string, change: object, next: number | null) =>
      write({ sent: unsent.get(id) === change ? id : "", revision: next }),

    /** Takes over what the backend has. What it lacks from here stays, at its place or the end. */
    async replace(known: StoredMessage[], nextRevision: number) {
      const own = [...unsent.keys()].flatMap((id) => messages.get(id) ?? []);
      const removed = [...unsent.keys()].filter((id) => id !== RUN && !messages.has(id));
      messages = new Map(known.map((message) => [message.id, message]));
      revision = nextRevision;
      const lines: Line[] = [
        ...known.map((message) => ({ known: message })),
        { sent: "", revision: nextRevision },
        ...(run ? [{ run }, ...(unsent.has(RUN) ? [] : [{ sent: RUN, revision: nextRevision }])] : []),
        ...own.map((message) => ({ message })),
        ...removed.map((id) => ({ removed: id })),
      ];
      for (const message of own) messages.set(message.id, message);
      for (const id of removed) messages.delete(id);
      await enqueue(async () => {
        if (!hasFolder) await makeFolder();
        await writeAtomically(file, lines.map(toText).join(""), 0o600);
      });
    },

    /** Everything so far is on disk. */
    settled: () => writing,
  };
  return record;

  async function write(line: Line) {
    const before = unsent.size;
    changes++;
    apply(line);
    const after = unsent.size;
    await enqueue(async () => {
      if (before === 0 && after > 0) await markUnsent();
      // a lost receipt only costs a repeated message
      await append(toText(line), { isPrecious: "message" in line || "removed" in line });
      if (before > 0 && after === 0 && unsent.size === 0) await rm(join(folder, UNSENT), { force: true });
    });
  }

  function apply(line: Line | null) {
    if (!line) return;
    if ("message" in line) {
      messages.set(line.message.id, line.message);
      unsent.set(line.message.id, {});
    } else if ("known" in line) messages.set(line.known.id, line.known);
    else if ("removed" in line) {
      messages.delete(line.removed);
      unsent.set(line.removed, {});
    } else if ("run" in line) {
      run = line.run;
      unsent.set(RUN, {});
    } else {
      unsent.delete(line.sent);
      revision = line.revision;
    }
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

  /** Only once: when the account's folder has been removed since, nothing of it may come back. */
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
