import { type ContentBlock, isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import { toolFailure } from "#protocol/agent/toolResults.ts";
import type { SessionRef, Transcript, Transcripts } from "../contracts.ts";
import { sessionFolder } from "../sessionFolder.ts";
import { expired } from "./interactions.ts";
import type { Journal, RunRecord } from "./journal.ts";
import { takePartial } from "./partial.ts";

/** Puts in order what the host's last start left in the middle: nothing begins anew by itself. */
export async function recoverRuns(
  accounts: string,
  session: SessionRef,
  { journal, transcripts }: { journal: Journal; transcripts: Transcripts },
): Promise<void> {
  const interrupted = journal.runs().filter(({ state }) => state === "running");
  if (interrupted.length === 0) return;
  const transcript = await transcripts.open(session);
  const partial = await takePartial(sessionFolder(accounts, session));
  const stored = await transcript.read();
  if (partial && !stored.some(({ id }) => id === partial.id))
    await transcript.put(withAllResults(partial) ?? endedEarly(partial));
  for (const run of interrupted) await interrupt(run, stored, transcript);
  for (const { runId } of interrupted) await journal.change({ runId, state: "interrupted" });
}

async function interrupt({ runId }: RunRecord, stored: readonly StoredMessage[], transcript: Transcript) {
  const messages = stored.filter((message) => message.agent_run_id === runId);
  const asked = messages.flatMap(callsAskedAbout);
  const last = messages.findLast(({ message_kind: kind }) => kind === "llm");
  for (const message of messages) {
    const mended =
      expired(message) ??
      withAllResults(message, asked) ??
      // the agent had its tools' answers, and would have gone on
      (message === last && message.stop_reason === "tool_use" ? endedEarly(message) : null);
    if (mended) await transcript.put(mended);
  }
  transcript.reportRun({
    run_id: runId,
    status: "interrupted",
    queue_depth: 0,
    ended_at: new Date().toISOString(),
  });
}

const UNKNOWN = toolFailure(
  "internal_error",
  "Norvane ended while this ran. Whether it took effect is unknown.",
);

const NOT_RUN = toolFailure(
  "aborted_by_user",
  "Norvane ended before the person had answered. This was not run.",
);

/** The calls for which a person's word is still missing. */
function callsAskedAbout({ metadata }: StoredMessage): unknown[] {
  const { status, payload = {} } = metadata?.hitl ?? {};
  if (status !== "pending") return [];
  const actions = payload["action_requests"];
  return Array.isArray(actions) ? actions.map((action) => action.tool_call_id) : [payload["tool_call_id"]];
}

/** Nothing to mend gives nothing. */
function withAllResults(message: StoredMessage, asked: readonly unknown[] = []): StoredMessage | null {
  const blocks = message.content_blocks_json ?? [];
  const answered = new Set(blocks.map((block) => isBlock(block, "tool_result") && block.tool_use_id));
  const missing = blocks.filter((block) => isBlock(block, "tool_use")).filter(({ id }) => !answered.has(id));
  if (missing.length === 0) return null;
  const results = missing.map(({ id }): ContentBlock => ({
    type: "tool_result",
    block_id: `${id}-result`,
    tool_use_id: id,
    content: JSON.stringify(asked.includes(id) ? NOT_RUN : UNKNOWN),
    is_error: true,
  }));
  return endedEarly({ ...message, content_blocks_json: [...blocks, ...results] });
}

const endedEarly = (message: StoredMessage): StoredMessage => ({
  ...message,
  error_info_json: { partial_reason: "stream_interrupted" },
});
