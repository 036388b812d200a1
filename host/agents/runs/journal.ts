import { glob, rm } from "node:fs/promises";
import { join } from "node:path";
import type { AgentMode, RunOptions } from "#protocol/agent/operations.ts";
import { readJson, writePrivately } from "../../core/files.ts";
import { appendLine, readLines } from "../../core/jsonLines.ts";
import type { SessionRef } from "../contracts.ts";
import { modeAfter } from "./mode.ts";
import { sessionFolder } from "../sessionFolder.ts";

/** What a run was asked, and how far it got. */
export interface RunRecord {
  runId: string;
  /** ISO 8601. */
  createdAt: string;
  message: string;
  options: RunOptions;
  state: RunRecordState;
}

export type RunRecordState =
  | "queued"
  | "running"
  | "completed"
  | "failed"
  | "cancelled"
  | "interrupted"
  /** The message went to another device, from which it may come back. */
  | "passed_on";

type Change = Partial<RunRecord> & { runId: string };

/** A change of what the agent may do at all in this conversation, from then on. */
interface ModeSwitch {
  agentMode: AgentMode;
}

export type Journal = Awaited<ReturnType<typeof openJournal>>;

/** Lies beside the runs while one of them is unfinished, so that the next start finds the session. */
const UNFINISHED = "unfinished.json";

/** The session's runs on disk, one change a line. */
export async function openJournal(accounts: string, session: SessionRef) {
  const folder = sessionFolder(accounts, session);
  const file = join(folder, "runs.jsonl");
  const mark = join(folder, UNFINISHED);
  const runs = new Map<string, RunRecord>();
  let isMarked = false;
  let agentMode: AgentMode = "agent";
  for (const change of await readLines<Change | ModeSwitch>(file)) apply(change);

  return {
    runs: (): readonly RunRecord[] => [...runs.values()],

    async add(run: RunRecord) {
      if (!isMarked) await writePrivately(mark, session);
      isMarked = true;
      await appendLine(file, run);
      apply(run);
    },

    async change(change: Change) {
      apply(change);
      await appendLine(file, change);
    },

    agentMode: () => agentMode,

    async switchMode(next: AgentMode) {
      if (next === agentMode) return;
      apply({ agentMode: next });
      await appendLine(file, { agentMode: next } satisfies ModeSwitch);
    },

    /** Notes that nothing is under way or waits any more. */
    async settled() {
      isMarked = false;
      await rm(mark, { force: true });
    },
  };

  function apply(change: Change | ModeSwitch) {
    if ("agentMode" in change) {
      agentMode = change.agentMode;
      return;
    }
    const known = runs.get(change.runId);
    if (known) Object.assign(known, change);
    else if (change.options) {
      runs.set(change.runId, change as RunRecord);
      agentMode = modeAfter(change as RunRecord, agentMode);
    }
  }
}

/** The sessions that the host's last start left with unfinished runs. */
export async function unfinishedSessions(accounts: string): Promise<SessionRef[]> {
  const found: (SessionRef | null)[] = [];
  for await (const mark of glob(join("*", "*", "sessions", "*", UNFINISHED), { cwd: accounts }))
    found.push(await readJson<SessionRef>(join(accounts, mark)));
  return found.filter((session) => session !== null);
}
