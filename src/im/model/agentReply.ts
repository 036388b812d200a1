/*
 * Folds the events of an agent's reply into one message, without changing the held copy.
 * buildAgentReplyMessage first turns away broken events, then older attempts, then whatever
 * isStaleAgentUpdate finds overtaken within the attempt; what passes yields a new message whose
 * text and metadata are worked out from the previous state. Callers keep what they hold when
 * nothing comes back.
 */
import type { AgentReplyRecord } from "#protocol/api/im.ts";
import { isCount } from "#protocol/values.ts";
import { type AgentProgress, type IMMessage, type IMMessageMetadata, newMessage } from "./messages.ts";

export type AgentReplyStage = "progress" | "stream" | "final" | "error";

/** One event of an agent's reply, pushed or fetched. */
export interface AgentReplyEvent extends Partial<Omit<AgentReplyRecord, "agent_progress">> {
  agent_progress?: AgentProgress;
  /** Text to append, where `content` isn't the whole text so far. */
  delta?: string;
}

const PROGRESS_STAGES = ["queued", "working", "tool", "responding", "failed"];

/**
 * The message that an agent's reply has become with this event; nothing when the event is broken or comes too
 * late. Events may overtake each other: a reply only moves forward, by attempt, then by its end, then by
 * sequence. It stands at the end of its conversation until the server numbers it.
 */
export function buildAgentReplyMessage(
  held: IMMessage | undefined,
  stage: AgentReplyStage,
  event: AgentReplyEvent,
): IMMessage | undefined {
  const { conversation_id, sender_id, message_ref, attempt = 0, stream_seq = 0 } = event;
  if (!conversation_id?.trim() || !sender_id?.trim() || !message_ref?.trim()) return undefined;
  if (!isCount(attempt) || !isCount(stream_seq)) return undefined;

  // A held message without an attempt number counts as attempt 0, just like an event without one.
  const heldAttempt = held?.metadata.agent_attempt ?? 0;
  if (held && attempt < heldAttempt) return undefined;
  // a new attempt starts the message afresh
  const before = held && attempt === heldAttempt ? held : undefined;
  if (isStaleAgentUpdate(before, stage, event)) return undefined;

  // Sender and quoted message fall back on `held`, so they outlast a new attempt. Text, metadata
  // and creation time build on `before` and start anew with it.
  return newMessage({
    conversation_id,
    sender_id,
    sender_type: "agent",
    sender_name: event.sender_name ?? held?.sender_name ?? "",
    sender_avatar: event.sender_avatar ?? held?.sender_avatar ?? "",
    content: contentAfter(before, stage, event),
    reply_to_id: positive(event.source_message_id) ?? held?.reply_to_id ?? null,
    reply_to_ref: event.source_message_ref ?? held?.reply_to_ref ?? null,
    reply_to_preview: held?.reply_to_preview ?? null,
    metadata: metadataAfter(before, stage, event),
    created_at: before?.created_at ?? event.created_at ?? new Date().toISOString(),
  });
}

/**
 * The order of the checks matters: a finished reply takes nothing more, not even a failure, while
 * a failure gets past the sequence checks below it.
 */
function isStaleAgentUpdate(
  before: IMMessage | undefined,
  stage: AgentReplyStage,
  event: AgentReplyEvent,
): boolean {
  const isFailure = isFailed(stage, event);
  const progress = event.agent_progress;
  if (stage === "progress" && !PROGRESS_STAGES.includes(progress?.stage ?? "")) return true;
  // The first piece of text in an attempt needs a sequence number above 0, or later ones couldn't
  // be put in order against it.
  if (!before) return stage === "stream" && !event.stream_seq;

  const { kind, agent_progress: last, stream_seq: lastSeq = 0 } = before.metadata;
  if (kind === "agent_final") return true;
  if (isFailure) return false;
  // After a failure the same attempt can still be finished or fail again, but it doesn't go back
  // to work.
  if (last?.stage === "failed" && stage !== "final") return true;
  // Text must be newer than what is held, since a repeated delta would be appended twice. Progress
  // may share the number or have none: after 3, a stream event with 3 is stale and progress with 3
  // is not.
  if (stage === "stream" && (event.stream_seq ?? 0) <= lastSeq) return true;
  if (stage === "progress" && event.stream_seq !== undefined && event.stream_seq < lastSeq) return true;
  return progress?.index !== undefined && progress.index < (last?.index ?? -1);
}

function contentAfter(before: IMMessage | undefined, stage: AgentReplyStage, event: AgentReplyEvent): string {
  const base = before?.content ?? "";
  // Matters for failures, which pass the stale check whatever their number: an error with sequence
  // 2 after text with 5 keeps the held text even if it brings content. A final text replaces the
  // held one regardless of its number.
  const isCurrent = stage === "final" || (event.stream_seq ?? 0) >= (before?.metadata.stream_seq ?? 0);
  if (typeof event.content === "string" && isCurrent) return event.content;
  return stage === "stream" ? base + (event.delta ?? "") : base;
}

function metadataAfter(
  before: IMMessage | undefined,
  stage: AgentReplyStage,
  event: AgentReplyEvent,
): IMMessageMetadata {
  // Progress, retry and error flags are taken out so that they don't linger in a finished reply.
  // Before the end, the retry flag is put back below unless the event brings its own.
  const { agent_progress: _progress, agent_can_retry, ai_error: _error, ...kept } = before?.metadata ?? {};
  // Never falls within an attempt: a failure numbered 2 after 5 leaves 5.
  const streamSeq = Math.max(before?.metadata.stream_seq ?? 0, event.stream_seq ?? 0);
  const metadata: IMMessageMetadata = {
    ...kept,
    message_ref: event.message_ref!,
    agent_session_ref: event.agent_session_ref ?? before?.metadata.agent_session_ref,
    agent_attempt: event.attempt ?? 0,
    stream_seq: streamSeq,
    kind: stage === "final" ? "agent_final" : stage === "stream" ? "agent_stream" : "agent_progress",
  };
  if (stage === "final") return metadata;
  return {
    ...metadata,
    agent_progress: progressAfter(stage, event),
    agent_can_retry: event.can_retry ?? agent_can_retry,
  };
}

function progressAfter(stage: AgentReplyStage, event: AgentReplyEvent): AgentProgress {
  // Without an index of its own, a stream event or failure records its sequence number, and
  // isStaleAgentUpdate compares the index of later progress with it.
  const index = event.agent_progress?.index ?? event.stream_seq ?? 0;
  if (isFailed(stage, event)) {
    const summary = event.agent_progress?.summary || "助手回复失败，请重试";
    return { stage: "failed", index, summary };
  }
  if (stage === "stream") return { stage: "responding", index, summary: "正在回复…" };
  // Just progress events get this far, and isStaleAgentUpdate has turned away those without a
  // known stage, so the value is there.
  return event.agent_progress!;
}

const isFailed = (stage: AgentReplyStage, event: AgentReplyEvent) =>
  stage === "error" || event.agent_progress?.stage === "failed";

/**
 * Takes numbers that come as text too: "12" gives 12, while null, 0 and 1.5 give undefined, which
 * lets the caller fall back on the held id.
 */
function positive(value: unknown): number | undefined {
  const number = Number(value);
  return Number.isSafeInteger(number) && number > 0 ? number : undefined;
}
