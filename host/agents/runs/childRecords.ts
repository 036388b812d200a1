import { join } from "node:path";
import type { RunOptions } from "#protocol/agent/operations.ts";
import { hasSubagentEnded, type SubagentRun } from "#protocol/agent/subagents.ts";
import { appendLine, readLines } from "../../core/jsonLines.ts";
import { safeName } from "../../core/safeName.ts";
import type { SessionRef, SubagentRole, Transcript } from "../contracts.ts";
import { sessionFolder } from "../sessionFolder.ts";
import { openRecord } from "../transcripts/record.ts";

/** What is kept of a subagent, beside its messages. */
export interface ChildRecord {
  run: SubagentRun;
  task: string;
  options: RunOptions;
  /** The parent's call that started the subagent. */
  callId: string;
  /** The subagent's parent; nothing for those of the conversation's own agent. */
  parentId?: string;
  /** The run that answers the person. */
  rootRunId: string;
  isBackground: boolean;
  role?: SubagentRole | undefined;
}

/** The folder for subagents, within that of their conversation. */
export const SUBAGENTS = "subagents";

/** A conversation's subagents on disk. They stay on this computer, and go with the conversation. */
export async function openChildRecords(accounts: string, session: SessionRef) {
  const folder = join(sessionFolder(accounts, session), SUBAGENTS);
  const file = join(folder, "runs.jsonl");
  const records = new Map<string, ChildRecord>();
  const keep = (record: ChildRecord) => void records.set(record.run.subagentRunId, record);
  for (const record of await readLines<ChildRecord>(file)) keep(record);

  return {
    get: (id: string): ChildRecord | undefined => records.get(id),
    all: (): readonly ChildRecord[] => [...records.values()],
    /** The subagents that the last start of the host has left at work. */
    left: () => [...records.values()].filter(({ run }) => !hasSubagentEnded(run.status)),
    folderOf: (id: string) => join(folder, safeName(id)),

    /** Stores a record; it is on disk when this answers. */
    async put(record: ChildRecord) {
      keep(record);
      await appendLine(file, record);
    },

    /** Notes a record for the moment: it will change soon. */
    note: keep,

    async openTranscript(id: string): Promise<Transcript> {
      const record = await openRecord(join(folder, safeName(id)), session);
      return {
        put: record.put,
        remove: record.remove,
        read: async () => record.messages(),
        // nobody else has it, or hears of it
        synced: async () => undefined,
        unsent: () => ({ isWaiting: false, refused: [] }),
        reportRun: () => undefined,
      };
    },
  };
}
