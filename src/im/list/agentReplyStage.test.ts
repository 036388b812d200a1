import { expect, test } from "vitest";
import type { IMMessage } from "../model/messages.ts";
import { messageOf } from "../model/testing.ts";
import { getAgentReplyStage } from "./agentReplyStage.ts";

const reply = (metadata: Partial<IMMessage["metadata"]>, more: Partial<IMMessage> = {}) =>
  messageOf(1, { sender_type: "agent", metadata: { message_ref: "r", ...metadata }, ...more });

test.each([
  [reply({ kind: "agent_progress" }), "queued"],
  [reply({ kind: "agent_progress", agent_progress: { stage: "tool" } }), "tool"],
  [reply({ kind: "agent_stream" }), "responding"],
  [reply({ kind: "agent_final" }), undefined],
  [reply({ kind: "agent_final", ai_error: true }), "failed"],
  [reply({ kind: "agent_stream" }, { is_deleted: true }), undefined],
  [reply({ kind: "agent_stream" }, { sender_type: "user" }), undefined],
])("an agent's answer says how far it is (%#)", (message, stage) => {
  expect(getAgentReplyStage(message)).toBe(stage);
});
