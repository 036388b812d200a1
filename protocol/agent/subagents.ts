/** A subagent is a run like any other, which another run has started. Its messages never leave this computer. */

interface OfSubagent {
  subagent_run_id: string;
  parent_tool_call_id: string;
}

export interface SubagentEvents {
  "agent.stream.subagent_queued": OfSubagent & { position: number };
  "agent.stream.subagent_started": OfSubagent & {
    parent_run_id: string;
    label: string;
    task: string;
    role?: string;
    model_name: string;
    /** It goes on after its parent's answer. */
    background: boolean;
    /** Milliseconds, like `ended_at`. */
    started_at: number;
  };
  "agent.stream.subagent_progress": OfSubagent & {
    step_count: number;
    latest_tool: string;
    latest_subject: string;
    tokens: number;
  };
  "agent.stream.subagent_completed": OfSubagent & SubagentEnd & { summary: string };
  "agent.stream.subagent_failed": OfSubagent & SubagentEnd & { error: string };
}

interface SubagentEnd {
  status: "completed" | "failed" | "cancelled" | "limited";
  ended_at: number;
  duration_ms: number;
}

/** The id under which a window holds a subagent's messages; it has no composer, and no server knows it. */
export const subagentSessionId = (subagentRunId: string) => `subagent:${subagentRunId}`;

/** What stays of subagents in the result of the call that started them. */
export interface SubagentResult {
  runs: {
    subagentRunId: string;
    label: string;
    status: SubagentEnd["status"];
    model: string;
    started_at: number;
    ended_at: number;
    tokens: number;
    steps: number;
  }[];
}
