/*
 * Checks how buildAgentReplyMessage folds events into one message: late events change nothing, a
 * new attempt replaces the old one, and broken events give no message. The first two tests run a
 * sequence through replay, the last calls the function directly.
 */
import { expect, test } from "vitest";
import { type AgentReplyEvent, type AgentReplyStage, buildAgentReplyMessage } from "./agentReply.ts";
import type { IMMessage } from "./messages.ts";

/**
 * The test's own fields are spread last, so an explicit undefined takes a default away, as the
 * broken `sender_id` below does.
 */
const event = (more: AgentReplyEvent): AgentReplyEvent => ({
  conversation_id: "c",
  message_ref: "r",
  sender_id: "agent",
  ...more,
});

/**
 * An event that gives nothing leaves the held message as it was.
 */
function replay(...events: [AgentReplyStage, AgentReplyEvent][]): IMMessage | undefined {
  return events.reduce<IMMessage | undefined>(
    (held, [stage, data]) => buildAgentReplyMessage(held, stage, event(data)) ?? held,
    undefined,
  );
}

// Sequence 2 comes after 3 and is dropped, as is the progress with 1. The final text then stands
// against sequence 4, and the id stays 0 although the event names message 7.
test("a reply only moves forward, in whatever order its events arrive", () => {
  const reply = replay(
    ["stream", { stream_seq: 1, delta: "Hel" }],
    ["stream", { stream_seq: 3, content: "Hello the" }],
    ["stream", { stream_seq: 2, delta: "lo" }],
    ["progress", { stream_seq: 1, agent_progress: { stage: "working", summary: "late" } }],
    ["final", { message_id: 7, content: "Hello there" }],
    ["stream", { stream_seq: 4, delta: "!" }],
  );
  expect(reply).toMatchObject({ id: 0, content: "Hello there", metadata: { kind: "agent_final" } });
  expect(reply?.metadata.agent_progress).toBeUndefined();
});

// Attempt 1 begins with empty text and without the retry flag; the piece from attempt 0 is dropped
// despite its higher sequence 9.
test("a new attempt starts afresh, and what is left of the old one is ignored", () => {
  const reply = replay(
    ["stream", { stream_seq: 5, content: "Half an ans" }],
    ["error", { can_retry: true }],
    ["progress", { attempt: 1, agent_progress: { stage: "queued" } }],
    ["stream", { attempt: 0, stream_seq: 9, delta: "wer" }],
  );
  expect(reply).toMatchObject({
    content: "",
    metadata: { agent_attempt: 1, agent_progress: { stage: "queued" } },
  });
  expect(reply?.metadata.agent_can_retry).toBeUndefined();
});

test.each([{ message_ref: " " }, { sender_id: undefined }, { attempt: -1 }, { stream_seq: 1.5 }])(
  "a broken event gives no message (%o)",
  (broken) => {
    expect(buildAgentReplyMessage(undefined, "final", event({ content: "x", ...broken }))).toBeUndefined();
  },
);
