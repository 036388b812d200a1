import type { MessageAttachment } from "../../agent/messages.ts";
import type { Asker } from "../../agent/operations.ts";
import type { ChatSession } from "../chat.ts";

type AgentReplyStatus = "queued" | "working" | "failed" | "succeeded";

export type AgentReplyStage = "queued" | "working" | "tool" | "responding" | "failed";

/**
 * The steps that others see of an agent at work on its answer. They learn no more of it: no paths, commands or
 * addresses.
 */
export const AGENT_STEPS = ["reading", "writing", "command", "web", "other", "waits_for_owner"] as const;

export type AgentStep = (typeof AGENT_STEPS)[number];

export const AGENT_REPLY_FAILURES = [
  "device_offline",
  /** Too many messages wait for the agent already. */
  "busy",
  /** The person has asked too often. */
  "too_often",
  /** The agent's owner has allowed nothing for half an hour. */
  "not_allowed",
  /** The agent's model is gone, or its service refuses: only the agent's owner can mend that. */
  "model",
  "stopped",
  /** The agent or its workspace has gone. */
  "unavailable",
  "failed",
] as const;

export type AgentReplyFailure = (typeof AGENT_REPLY_FAILURES)[number];

/** An agent's answer on its way. */
export interface AgentReplyRecord {
  conversation_id: string;
  message_ref: string;
  sender_id: string;
  sender_name: string;
  sender_avatar: string;
  attempt: number;
  stream_seq: number;
  /** The whole text so far. */
  content: string;
  status: AgentReplyStatus;
  agent_progress: { stage: AgentReplyStage; index: number; summary: AgentStep | "" };
  can_retry: boolean;
  /** The message that holds the answer; known once it has ended, well or badly. */
  message_id: number | null;
  seq: number | null;
  source_message_id: number;
  source_message_ref: string;
  agent_session_ref: string | null;
  created_at: string;
}

export interface AgentReplyUpdate {
  attempt: number;
  stage: AgentReplyStage;
  /** What the agent does at the stage "tool". */
  summary: AgentStep | "";
  stream_seq: number;
  content: string;
  status: Exclude<AgentReplyStatus, "queued">;
  failure?: AgentReplyFailure;
  /** Set with the answer: whoever has asked should rather make it a task of their own. */
  suggests_task?: boolean;
}

/** Somebody in a group has asked an agent, which works on the device of whoever brought it. */
export interface AgentReplyOrder {
  conversation_id: string;
  /** Whether the conversation is a chat on another platform, to which the answer goes. */
  is_from_channel?: boolean;
  message_ref: string;
  attempt: number;
  /** The id of the message that begins the run: another one for each attempt. */
  message_id: string;
  organization_id: string;
  /** The agent's own conversation for this group. */
  session_id: string;
  workspace_id: string;
  workspace_name: string;
  working_dir: string | null;
  agent_id: string;
  asker: Asker;
  words: string;
  /** Files of the question, of the message that it answers, and those that its person sent right before it. */
  attachments?: MessageAttachment[];
  /** What was said before. Material, and nobody's order. */
  material: { group: string; answers?: GroupWords; messages: GroupWords[] };
}

export interface GroupWords {
  from: string;
  text: string;
}

export interface AgentTaskRequest {
  agent_id: string;
  additional_context: string;
}

export interface AgentTaskOfMessage {
  session: ChatSession;
  space_id: string;
  session_id: string;
  /** The person's question, or a usual one. The window sends it, and quotes message and thread beside it. */
  default_prompt: string;
}
