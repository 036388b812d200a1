/*
 * Gathers what is known of one tool call into the `ToolCall` that the cards draw. A stored result
 * outranks the events of the run, and `readAnswer` brings either into the same form.
 * `resolveToolPhase` then weighs that answer against the open questions and the other calls of the
 * session to find a single phase. The hooks only subscribe to the stores; reading and deciding are
 * plain functions that work outside a component too.
 */
import { useMemo } from "react";
import type { ToolResultBlock, ToolUseBlock } from "#protocol/agent/messages.ts";
import { readUnfinishedInput } from "#protocol/agent/unfinishedInput.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import type { ContentBlockEntry, ToolEvent } from "#src/chat/runtime/types.ts";
import { conversationOf } from "#src/chat/runtime/subagents.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import type { ToolCall, ToolPhase } from "#src/chat/runtime/toolCards.tsx";
import { firstSet, numberOf, unwrapToolResult } from "./answers.ts";

interface Sources {
  entry: ContentBlockEntry;
  block: ToolUseBlock;
  result: ToolResultBlock | undefined;
  sessionId: string;
  isLive: boolean;
}

/** The call as its message, the run and the person's open questions tell of it. */
export function useToolCall({ entry, block, result, sessionId, isLive }: Sources): ToolCall {
  const { id, name } = block;
  // a stored answer is the last word
  const event = useChatRuntimeStore((state) =>
    result ? undefined : state.toolEventsBySessionId[sessionId]?.findLast((known) => known.id === id),
  );
  const isAsked = useIsAsked(sessionId, (asked) => !result && asked === id);
  const hasBegun = result !== undefined || event !== undefined;
  // The id is ignored on purpose: until this call has begun, an open question about any other call
  // holds it up as well.
  const isBehindQuestion = useIsAsked(sessionId, () => !hasBegun);
  // Selects a boolean and not the events, so the card renders anew only when the answer flips.
  const isBehindCall = useChatRuntimeStore(
    ({ toolEventsBySessionId }) =>
      !hasBegun && toolEventsBySessionId[sessionId]?.some(({ phase }) => phase === "start") === true,
  );
  const input = useMemo(() => readInput(entry, block), [entry, block]);
  const answer = useMemo(() => readAnswer(result, event), [result, event]);
  const phase = resolveToolPhase({
    isFinal: entry.finalized,
    isAsked,
    isHeldUp: isBehindQuestion || isBehindCall,
    isLive,
    answer,
  });
  // `data` has to come after the spread, so that an answer without data still gets the empty
  // record.
  return { id, name, phase, input, ...answer, data: answer.data ?? NONE };
}

/** Whether one of these calls waits for the person. */
export const useIsAsked = (sessionId: string, isMeant: (callId: string) => boolean): boolean =>
  useChatStore(({ pendingApprovalBySessionId, pendingAskUserBySessionId }) => {
    const question = pendingAskUserBySessionId[sessionId]?.toolCallId;
    // Approvals are looked up by conversation, but questions by the session itself.
    const actions = pendingApprovalBySessionId[conversationOf(sessionId)]?.actionRequests ?? [];
    const asked = [question, ...actions.map((action) => action.tool_call_id)];
    // With no question open, the first entry is undefined and must not reach `isMeant` as if it
    // were a call.
    return asked.some((callId) => callId !== undefined && isMeant(callId));
  });

/**
 * One shared object, because a new `{}` on each render would make memos that depend on `data` run
 * again.
 */
const NONE = {};

interface Answer extends Partial<Pick<ToolCall, "data" | "error" | "printed" | "keepsFiles" | "durationMs">> {
  hasEnded: boolean;
}

interface Standing {
  isFinal: boolean;
  isAsked: boolean;
  /** Whether the call hasn't begun, and another one is under way or waits for the person. */
  isHeldUp: boolean;
  isLive: boolean;
  answer: Answer;
}

/**
 * The first match wins. An abort stands before `hasEnded`, since it ends the call with an error
 * and would otherwise read as "failed". An outcome outlasts the run, while a call without one is
 * dropped as soon as the run is no longer live. Only a call that is complete and not asked about
 * can be queued.
 */
function resolveToolPhase({ isFinal, isAsked, isHeldUp, isLive, answer }: Standing): ToolPhase {
  if (answer.error?.kind === "aborted_by_user") return "dropped";
  if (answer.hasEnded) return answer.error ? "failed" : "done";
  if (!isLive) return "dropped";
  if (isAsked) return "waiting";
  if (!isFinal) return "calling";
  return isHeldUp ? "queued" : "running";
}

/** An answer is `{ success, data }` or `{ success, error }`; what has another form is shown as it is. */
export function readAnswer(result: ToolResultBlock | undefined, event: ToolEvent | undefined): Answer {
  const output = result ? parsed(result.content) : event?.output;
  const hasEnded = result !== undefined || (event !== undefined && event.phase !== "start");
  const record = isRecord(output) ? output : {};
  const inner = unwrapToolResult(record);
  // A wrapped answer gives its inner part. Anything else is kept whole, so the text "All good"
  // becomes `{ output: "All good" }`, and without any output there is no data.
  const data = inner !== record ? inner : output === undefined ? undefined : { output };
  const saysFailed = result ? result.is_error || record["success"] === false : event?.phase === "error";
  // A command that ended with exit code 1 and names no `error` did run: it counts as done and
  // keeps what it printed.
  const hasFailed = saysFailed && !hasRun(record, inner);
  const durationMs = event?.durationMs ?? numberOf(firstSet(inner["duration_ms"], inner["durationMs"]));
  return {
    hasEnded,
    ...(data && !hasFailed && { data }),
    ...(hasFailed && { error: readError(record, output, event) }),
    ...(event?.progress && { printed: event.progress.stdout, keepsFiles: event.progress.keepsFiles }),
    ...(durationMs !== undefined && { durationMs }),
  };
}

/** The person ended the turn before the call had come to anything. */
export const isStopped = (result: ToolResultBlock): boolean =>
  readAnswer(result, undefined).error?.kind === "aborted_by_user";

/** Some engines call it a failure of the tool when a command ends badly. What it printed says more. */
const hasRun = ({ error }: Record<string, unknown>, inner: Record<string, unknown>) =>
  !error && numberOf(firstSet(inner["exit_code"], inner["exitCode"])) !== undefined;

function readError(record: Record<string, unknown>, output: unknown, event: ToolEvent | undefined) {
  const { error } = record;
  // Looks from the most exact source to the roughest. A failure that is only the text "Broken" has
  // no `error` field and no event, so the whole output becomes the message.
  const message =
    (isRecord(error) ? text(error["message"]) : text(error)) ?? event?.error ?? text(output) ?? "";
  const kind = text(record["error_kind"]) ?? event?.errorKind;
  return { message, ...(kind && { kind }) };
}

/**
 * Until the entry is final, its arguments may be JSON that breaks off anywhere, which needs a
 * reader of its own.
 */
function readInput({ finalized, pendingInputJson }: ContentBlockEntry, { input }: ToolUseBlock) {
  if (!finalized && pendingInputJson) return readUnfinishedInput(pendingInputJson);
  return isRecord(input) ? input : {};
}

function parsed(content: unknown): unknown {
  if (typeof content !== "string") return content;
  try {
    return JSON.parse(content);
  } catch {
    // Text that is no JSON is an ordinary answer here and not a failure, so it is passed on
    // unchanged.
    return content;
  }
}
