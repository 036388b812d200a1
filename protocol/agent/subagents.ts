import { isFilled } from "../values.ts";
import type { StoredMessage } from "./messages.ts";

/** A subagent is a run like any other, which another run has started. Its messages never leave this computer. */
export interface SubagentRun {
  subagentRunId: string;
  /** The subagent's name for people. */
  label: string;
  status: SubagentStatus;
  /** The name of the agent whose part it takes, where one was chosen for it. */
  role?: string;
  /** Nobody has stopped it: it was "cancelled" because Norvane ended. */
  killed_reason?: "app_exit";
  /** The model's name for people. */
  model: string;
  /** When it began, in milliseconds, like `ended_at`. */
  started_at: number;
  ended_at?: number;
  /** The tokens that were read anew, plus those written. */
  tokens: number;
  steps: number;
  /** The beginning of the subagent's last words, or why it failed. */
  summary?: string;
  /** The subagents that this one has started itself. */
  runs?: { subagentRunId: string }[];
}

export type SubagentStatus =
  /** Waits until another one has ended. */
  "queued" | "running" | SubagentEnd;

export type SubagentEnd =
  | "completed"
  | "failed"
  | "cancelled"
  /** The subagent had to come to an end, and said what it had found. */
  | "limited";

export const hasSubagentEnded = (status: SubagentStatus): status is SubagentEnd =>
  status !== "queued" && status !== "running";

interface OfSubagent {
  subagent_run_id: string;
  parent_tool_call_id: string;
}

/** Told to the windows of whoever has started it. */
export interface SubagentEvents {
  "agent.stream.subagent_queued": OfSubagent & {
    label: string;
    task: string;
    role?: string;
    position: number;
    /** Whether the subagent goes on after its parent's answer. */
    background: boolean;
  };
  "agent.stream.subagent_started": OfSubagent & {
    parent_run_id: string;
    label: string;
    task: string;
    role?: string;
    model_name: string;
    background: boolean;
    /** When it began, in milliseconds, like `ended_at`. */
    started_at: number;
  };
  "agent.stream.subagent_progress": OfSubagent & {
    step_count: number;
    latest_tool: string;
    latest_subject: string;
    tokens: number;
    /** Whether the subagent can't go on without the person, perhaps behind others that ask first. */
    is_asking: boolean;
  };
  "agent.stream.subagent_completed": OfSubagent & Ended & { summary: string };
  "agent.stream.subagent_failed": OfSubagent & Ended & { error: string };
}

interface Ended {
  status: SubagentEnd;
  ended_at: number;
  duration_ms: number;
  /** The number of all steps: the last progress may have been told before the last of them. */
  step_count: number;
  tokens: number;
}

const SUBAGENT = "subagent:";

/** The id under which a window holds a subagent's messages; it has no composer, and no server knows it. */
export const subagentSessionId = (subagentRunId: string) => `${SUBAGENT}${subagentRunId}`;

/** The subagent of a session; nothing for a conversation with the person. */
export const subagentOf = (sessionId: string): string | undefined =>
  sessionId.startsWith(SUBAGENT) ? sessionId.slice(SUBAGENT.length) : undefined;

/** What a call that started subagents shows of them: its presentation, of the kind "subagent_result". */
export interface SubagentResult {
  runs: SubagentRun[];
}

/** What a call of the tool "agent" wants. */
export type SubagentIntent =
  | { kind: "wait"; ids: string[] }
  | { kind: "check"; id: string }
  | { kind: "resume"; id: string; prompt: string }
  | { kind: "spawn"; prompt: string };

export function classifySubagentToolInput(
  input: Readonly<Record<string, unknown>>,
): SubagentIntent | undefined {
  const { wait_agent_ids: ids, check_agent_id: checked, resume_agent_id: resumed, prompt } = input;
  if (Array.isArray(ids) && ids.length > 0 && ids.every(isFilled)) return { kind: "wait", ids };
  if (isFilled(checked)) return { kind: "check", id: checked };
  if (isFilled(resumed)) return { kind: "resume", id: resumed, prompt: isFilled(prompt) ? prompt : "" };
  return isFilled(prompt) ? { kind: "spawn", prompt } : undefined;
}

export interface SubagentOperations {
  /** What a subagent was asked, did and said; "file_missing" where it has not worked on this computer. */
  readSubagentSession(request: {
    /** The conversation in which the subagent works. */
    sessionId: string;
    subagentRunId: string;
    organizationId: string;
  }): Promise<
    | { ok: true; messages: StoredMessage[]; run: SubagentRun & { task: string } }
    | { ok: false; error: string }
  >;
  /** Stops a subagent. Answers when it has ended; false when it wasn't at work. */
  cancelSubagent(request: { sessionId: string; childId: string }): Promise<boolean>;
}
