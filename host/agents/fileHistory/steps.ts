import { mkdir, readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { LeftReason } from "#protocol/agent/timeline.ts";
import type { FileChange } from "../../checkpoints/contents.ts";
import type { Contents } from "../../checkpoints/checkpoints.ts";
import { writeAtomically } from "../../core/files.ts";
import { appendLine, readLines } from "../../core/jsonLines.ts";
import type { SessionRef } from "../contracts.ts";
import { sessionFolder } from "../sessionFolder.ts";

export type StepChange = FileChange & {
  /** Why the change can't be taken back, whatever lies there now. */
  reason?: Extract<LeftReason, "not_kept" | "changed_between">;
  /** Whether only two states of the folder tell of the change: the person may have saved the file in between. */
  mayBeOwn?: true;
};

/** A line of the conversation's file history: what one call did to a folder, or going back in time. */
export interface FileStep {
  runId: string;
  /** The id of the person's message that the step answers. */
  messageId: string;
  /** The real path. */
  folder: string;
  /** ISO 8601. */
  at: string;
  subagentRunId?: string;
  changes: StepChange[];
  /** Whether it couldn't be found out what the step changed, for want of an earlier state. */
  isUnknown?: boolean;
  /** Whether it was done in the conversation of which this is a fork, and is taken back only there. */
  isCopied?: boolean;
}

/** Lines of earlier versions: how a folder was before and after a whole run. Without `after` its end was not seen. */
interface EarlierLine extends Omit<FileStep, "changes"> {
  before: string;
  after?: string;
}

export type SessionOwner = Omit<SessionRef, "sessionId">;

/** The file in a conversation's folder that keeps what its agents did to files. */
export const FILE_HISTORY = "file-history.jsonl";

const fileOf = (accounts: string, session: SessionRef) =>
  join(sessionFolder(accounts, session), FILE_HISTORY);

export const addStep = (accounts: string, session: SessionRef, step: FileStep) =>
  appendLine(fileOf(accounts, session), step);

/** Copies what the turns of a conversation did to files into its fork, so that the fork can show it, too. */
export async function copySteps(accounts: string, from: SessionRef, to: SessionRef) {
  const lines = await readLines<FileStep | EarlierLine>(fileOf(accounts, from));
  const copied = lines.map((line) => JSON.stringify({ ...line, isCopied: true }));
  if (copied.length === 0) return;
  await mkdir(sessionFolder(accounts, to), { recursive: true, mode: 0o700 });
  await writeAtomically(fileOf(accounts, to), copied.join("\n"), 0o600);
}

/**
 * Has the steps in a folder that has moved count for its new place, in all conversations of this person. Answers how to
 * undo that.
 */
export async function moveSteps(accounts: string, owner: SessionOwner, from: string, to: string) {
  const sessions = dirname(sessionFolder(accounts, { ...owner, sessionId: "any" }));
  const moved = new Set<string>();
  await changeLines((line) => {
    if (line.folder !== from) return line;
    const next = { ...line, folder: to };
    moved.add(JSON.stringify(next));
    return next;
  });
  return () => changeLines((line) => (moved.has(JSON.stringify(line)) ? { ...line, folder: from } : line));

  async function changeLines(change: (line: FileStep | EarlierLine) => FileStep | EarlierLine) {
    for (const name of await readdir(sessions).catch(() => [])) {
      const file = join(sessions, name, FILE_HISTORY);
      const lines = await readLines<FileStep | EarlierLine>(file);
      const next = lines.map(change);
      if (next.every((line, place) => line === lines[place])) continue;
      await writeAtomically(file, next.map((line) => JSON.stringify(line)).join("\n"), 0o600);
    }
  }
}

/** What a conversation's agents did to files, in the order in which they did it. */
export async function readSteps(
  accounts: string,
  session: SessionRef,
  contents: Contents,
): Promise<FileStep[]> {
  const lines = await readLines<FileStep | EarlierLine>(fileOf(accounts, session));
  const steps = new Array<FileStep>();
  for (const line of lines) {
    if ("changes" in line) steps.push(line);
    else if (line.after) {
      const { before, after, runId, messageId, folder, at, isCopied } = line;
      const changes = await contents.compare(folder, before, after).catch(() => null);
      steps.push({
        runId,
        messageId,
        folder,
        at,
        changes: changes ?? [],
        ...(!changes && { isUnknown: true }),
        ...(isCopied && { isCopied }),
      });
    }
  }
  return steps;
}
