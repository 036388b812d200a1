import { randomUUID } from "node:crypto";
import { dirname, resolve } from "node:path";
import {
  type ContentBlock,
  isBlock,
  type StoredMessage,
  type ToolUseBlock,
} from "#protocol/agent/messages.ts";
import { toolFailure } from "#protocol/agent/toolResults.ts";
import { HOST_START, isInside, removeDrafts } from "../../core/files.ts";
import type { RunRef, SessionRef, ToolRunner, Transcript, Transcripts } from "../contracts.ts";
import { sessionFolder } from "../sessionFolder.ts";
import { commandsLeft, endedWithHost } from "./commandsLeft.ts";
import { expired } from "./interactions.ts";
import type { Journal, RunRecord } from "./journal.ts";
import { replaceResult } from "./news.ts";
import { takePartial } from "./partial.ts";
import { questionOf } from "./question.ts";
import { CHANGING } from "./results.ts";
import { runRefOf } from "./runRef.ts";

interface Surroundings {
  journal: Journal;
  transcripts: Transcripts;
  tools: Pick<ToolRunner, "whereabouts">;
}

/** Puts in order what the host's last start left in the middle: nothing begins anew by itself. */
export async function recoverRuns(
  accounts: string,
  session: SessionRef,
  { journal, transcripts, tools }: Surroundings,
): Promise<void> {
  const interrupted = journal.runs().filter(({ state }) => state === "running");
  const commands = commandsLeft((await transcripts.readLocal(session)) ?? []);
  if (interrupted.length === 0 && commands.length === 0) return;
  const transcript = await transcripts.open(session);
  const folder = sessionFolder(accounts, session);
  for (const record of interrupted) {
    const run = runRefOf(session, record, journal.agentMode());
    await mendRun(run, record, { transcript, folder, tools });
    await journal.change({ runId: record.runId, state: "interrupted" });
  }
  for (const block of commands) await replaceResult(transcript, block.tool_use_id, endedWithHost(block));
}

interface Remains {
  transcript: Transcript;
  /** The folder where the run's last answer may lie, as far as it had come. */
  folder: string;
  tools: Surroundings["tools"];
}

/** Puts the messages of a run in order that ended with its host. */
export async function mendRun(
  run: RunRef,
  record: Pick<RunRecord, "message">,
  { transcript, folder, tools }: Remains,
): Promise<void> {
  const partial = await takePartial(folder);
  const isStored = (await transcript.read()).some(({ id }) => id === partial?.id);
  if (partial && !isStored) await transcript.put(withAllResults(partial) ?? endedEarly(partial));
  const { runId } = run;
  const messages = (await transcript.read()).filter((message) => message.agent_run_id === runId);
  // the window has shown it as sent
  if (!messages.some(({ role }) => role === "user"))
    await transcript.put(questionOf(run, record.message, ""));
  const asked = messages.flatMap(callsAskedAbout);
  const last = messages.findLast(({ role, message_kind: kind }) => role === "assistant" && kind === "llm");
  if (!last) await transcript.put(endedEarly(emptyAnswer(run)));
  for (const message of messages) {
    const open = openCalls(message);
    await removeHalfWritten(open, run, tools).catch(() => undefined);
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

/** Says in the place of an answer that there is none. */
const emptyAnswer = ({ runId, options }: RunRef): StoredMessage => ({
  id: randomUUID(),
  role: "assistant",
  created_at: new Date().toISOString(),
  content: "",
  message_kind: "llm",
  agent_run_id: runId,
  ...(options.agentId && { agent_id: options.agentId }),
});

/** A file that was being replaced is whole; the new one lies half written beside it, in the person's folder. */
async function removeHalfWritten(
  calls: readonly ToolUseBlock[],
  run: RunRef,
  tools: Surroundings["tools"],
): Promise<void> {
  const paths = calls.filter(({ name }) => CHANGING.includes(name)).map(({ input }) => String(input.path));
  if (paths.length === 0) return;
  const { folder } = await tools.whereabouts(run);
  for (const path of paths.map((each) => resolve(folder, each)))
    if (isInside(folder, path)) removeDrafts(dirname(path), { before: HOST_START });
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

function openCalls({ content_blocks_json: blocks = [] }: StoredMessage): ToolUseBlock[] {
  const answered = new Set(blocks.map((block) => isBlock(block, "tool_result") && block.tool_use_id));
  return blocks.filter((block) => isBlock(block, "tool_use")).filter(({ id }) => !answered.has(id));
}

/** A message in which every call has a result; nothing where there is nothing to mend. */
function withAllResults(message: StoredMessage, asked: readonly unknown[] = []): StoredMessage | null {
  const blocks = message.content_blocks_json ?? [];
  const missing = openCalls(message);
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
