import type { IMMessage } from "../model/messages.ts";

export type AgentReplyStage = "queued" | "working" | "tool" | "responding" | "failed";

/** How far an agent's answer is; nothing once it is whole, and for people. */
export function getAgentReplyStage({
  sender_type,
  is_deleted,
  metadata: { ai_error, kind, agent_progress: progress },
}: IMMessage): AgentReplyStage | undefined {
  if (sender_type !== "agent" || is_deleted) return undefined;
  if (ai_error) return "failed";
  if (kind !== "agent_progress" && kind !== "agent_stream") return undefined;
  return (
    (progress?.stage as AgentReplyStage | undefined) ?? (kind === "agent_stream" ? "responding" : "queued")
  );
}
