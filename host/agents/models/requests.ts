import { join } from "node:path";
import type { ModelRequestRecord } from "#protocol/agent/modelRequests.ts";
import { messageOf } from "../../core/failure.ts";
import { readJson, writePrivately } from "../../core/files.ts";
import type { Log } from "../../core/log.ts";
import { createQueues } from "../../core/queue.ts";
import { safeName } from "../../core/safeName.ts";
import type { SessionRef } from "../contracts.ts";
import { sessionFolder } from "../sessionFolder.ts";

/** How many requests are kept: each holds the whole conversation once more. */
const MAX_KEPT = 10;

/** What models were sent lately, by conversation and subagent. It lies beside the messages, and goes with them. */
export function createModelRequests(accounts: string, log: Log) {
  const inTurn = createQueues();
  const fileOf = (session: SessionRef, subagentRunId?: string) =>
    join(
      sessionFolder(accounts, session),
      ...(subagentRunId ? ["subagents", safeName(subagentRunId)] : []),
      "snapshots.json",
    );
  const read = async (file: string) => (await readJson<ModelRequestRecord[]>(file)) ?? [];

  return {
    note(session: SessionRef, subagentRunId: string | undefined, request: Omit<ModelRequestRecord, "at">) {
      const file = fileOf(session, subagentRunId);
      const record: ModelRequestRecord = { at: new Date().toISOString(), ...withoutBytes(request) };
      void inTurn(file, async () => {
        await writePrivately(file, [...(await read(file)), record].slice(-MAX_KEPT));
      }).catch((error) => log.write("warn", "agents", `a model's request isn't kept: ${messageOf(error)}`));
    },

    read: (session: SessionRef, subagentRunId?: string) => {
      const file = fileOf(session, subagentRunId);
      return inTurn(file, () => read(file));
    },
  };
}

/** A value without its pictures, which are megabytes and say nothing here. */
const withoutBytes = <Value>(value: Value): Value =>
  JSON.parse(
    JSON.stringify(value, function (this: Record<string, unknown>, key, field) {
      // a buffer has turned itself into a list by now
      const own = this[key];
      return own instanceof Uint8Array ? `[${own.length} bytes]` : field;
    }),
  );
