import type { EngineEvents } from "#protocol/agent/events.ts";
import {
  hasSubagentEnded,
  subagentOf,
  type SubagentRun,
  subagentSessionId,
} from "#protocol/agent/subagents.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { toast } from "#src/ui/toast.tsx";
import { askAgent } from "./elsewhere.ts";
import { getMessagesEpoch } from "./messageWriteGate.ts";
import { reconcileServerMessages } from "./serverMessages.ts";
import { reconcileSessionMessages } from "./sessionMessages.ts";
import { changeRuntime, runtimeState, useChatRuntimeStore } from "./useChatRuntimeStore.ts";

/** A subagent while it is at work, or is looked at; what came of it stands in the answer to the call that started it. */
export interface LiveSubagent extends SubagentRun {
  parentToolCallId?: string;
  task: string;
  background?: boolean;
  latest?: { tool: string; subject: string };
  /** Whether the subagent waits for the person. */
  isAsking?: boolean;
}

type Events = EngineEvents;

const NONE: readonly LiveSubagent[] = [];
/** How many subagents are kept of a conversation. */
const MOST_KEPT = 200;

const log = createLogger("Subagents");
/** The conversation in which each subagent works. */
const conversations = new Map<string, string>();
registerResetAction("subagents", "reset", () => conversations.clear());

/** The conversation with the person, also for what stands in a subagent's own messages. */
export const conversationOf = (sessionId: string): string =>
  conversations.get(subagentOf(sessionId) ?? "") ?? sessionId;

/** Notes in which conversation a subagent works, before its messages are asked for: only who shows it knows that. */
export const noteConversation = (subagentRunId: string, sessionId: string): void =>
  void conversations.set(subagentRunId, conversationOf(sessionId));

export const useSubagents = (sessionId: string): readonly LiveSubagent[] =>
  useChatRuntimeStore(({ subagentRunsBySessionId }) => subagentRunsBySessionId[sessionId] ?? NONE);

/** A subagent, wherever it was started. */
export const useSubagent = (subagentRunId: string): LiveSubagent | undefined =>
  useChatRuntimeStore(({ subagentRunsBySessionId }) => find(subagentRunsBySessionId, subagentRunId));

export const isSubagentAtWork = (subagentRunId: string): boolean => {
  const run = find(runtimeState().subagentRunsBySessionId, subagentRunId);
  return run !== undefined && !hasSubagentEnded(run.status);
};

/** Conversations in which subagents work, perhaps long after the answer of the agent that started them. */
export const conversationsWithSubagents = (): string[] =>
  Object.entries(runtimeState().subagentRunsBySessionId)
    .filter(([, runs]) => runs.some(({ status }) => !hasSubagentEnded(status)))
    .map(([sessionId]) => conversationOf(sessionId));

const find = (all: Readonly<Record<string, readonly LiveSubagent[]>>, id: string) =>
  Object.values(all)
    .flat()
    .find(({ subagentRunId }) => subagentRunId === id);

export function noteSubagentQueued(sessionId: string, event: Events["agent.stream.subagent_queued"]): void {
  upsertSubagentRunForSession(sessionId, event, {
    ...begun(event),
    started_at: Date.now(),
    background: event.background,
  });
}

export function noteSubagentStarted(sessionId: string, event: Events["agent.stream.subagent_started"]): void {
  const { model_name: model, started_at, background } = event;
  upsertSubagentRunForSession(sessionId, event, {
    ...begun(event),
    status: "running",
    model,
    started_at,
    background,
  });
}

export function noteSubagentProgress(
  sessionId: string,
  event: Events["agent.stream.subagent_progress"],
): void {
  const {
    step_count: steps,
    tokens,
    latest_tool: tool,
    latest_subject: subject,
    is_asking: isAsking,
  } = event;
  upsertSubagentRunForSession(sessionId, event, { steps, tokens, latest: { tool, subject }, isAsking });
}

export function noteSubagentEnded(
  sessionId: string,
  event: Events["agent.stream.subagent_completed"] | Events["agent.stream.subagent_failed"],
): void {
  const { status, ended_at, step_count: steps, tokens } = event;
  const summary = "summary" in event ? event.summary : event.error;
  upsertSubagentRunForSession(sessionId, event, {
    status,
    ended_at,
    steps,
    tokens,
    isAsking: false,
    ...(summary && { summary }),
  });
}

const begun = ({ label, task, role }: { label: string; task: string; role?: string }) =>
  ({
    label,
    task,
    role,
    status: "queued",
    steps: 0,
    tokens: 0,
    summary: undefined,
    ended_at: undefined,
    isAsking: false,
  }) as const;

interface Named {
  subagent_run_id: string;
  parent_tool_call_id?: string;
}

function upsertSubagentRunForSession(
  sessionId: string,
  named: Named,
  news: { [Field in keyof LiveSubagent]?: LiveSubagent[Field] | undefined },
): void {
  const { subagent_run_id: subagentRunId, parent_tool_call_id: parentToolCallId } = named;
  noteConversation(subagentRunId, sessionId);
  changeRuntime(({ subagentRunsBySessionId }) => {
    const known = subagentRunsBySessionId[sessionId] ?? NONE;
    const before = known.find((run) => run.subagentRunId === subagentRunId);
    // of one that this window has never seen, nothing but its beginning tells enough
    if (!before && !news.label) return {};
    const next = {
      model: "",
      ...before,
      ...news,
      subagentRunId,
      ...(parentToolCallId && { parentToolCallId }),
    } as LiveSubagent;
    const all = before
      ? known.map((run) => (run === before ? next : run))
      : [...known, next].slice(-MOST_KEPT);
    return { subagentRunsBySessionId: { ...subagentRunsBySessionId, [sessionId]: all } };
  });
}

/** Forgets subagents at work when whoever has told of them tells no more: those that go on are told anew. */
export const forgetSubagentsAtWork = (sessionId: string): void =>
  changeRuntime(({ subagentRunsBySessionId: all }) => {
    const known = all[sessionId] ?? NONE;
    const ended = known.filter(({ status }) => hasSubagentEnded(status));
    return ended.length < known.length ? { subagentRunsBySessionId: { ...all, [sessionId]: ended } } : {};
  });

/** Stops a subagent, and answers when it has ended. That it goes on, the person is told. */
export async function cancelSubagentRun(subagentRunId: string): Promise<void> {
  const sessionId = conversationOf(subagentSessionId(subagentRunId));
  try {
    const hasStopped = await askAgent(sessionId, "cancelSubagent", { childId: subagentRunId });
    if (!hasStopped) log.info("a subagent was not at work any more", subagentRunId.slice(0, 8));
  } catch (error) {
    log.warn("a subagent can't be stopped:", error);
    toast.error(failureText(error, i18n.t("chat:input.stopFailed", "停止失败，请重试")));
  }
}

/** What keeps a subagent's messages from being shown, as its host says it. */
export class SubagentFailure extends Error {}

/** A subagent's messages lie with the host alone. */
export async function fetchSubagentMessages(sessionId: string) {
  const subagentRunId = subagentOf(sessionId)!;
  const conversation = conversationOf(sessionId);
  const epoch = getMessagesEpoch(sessionId);
  const answer = await askAgent(conversation, "readSubagentSession", { subagentRunId });
  if (!answer.ok) throw new SubagentFailure(answer.error);
  const { messages, run } = answer;
  if (!find(runtimeState().subagentRunsBySessionId, subagentRunId))
    upsertSubagentRunForSession(conversation, { subagent_run_id: subagentRunId }, run);
  const page = { messages, has_more: false, total: messages.length };
  const { dropped: _, ...result } = reconcileServerMessages(sessionId, epoch, page);
  return result;
}

export const loadSubagentSession = (subagentRunId: string) =>
  reconcileSessionMessages(subagentSessionId(subagentRunId), { force: true, reason: "subagent-shown" });
