import type { AgentStreamEvent, EngineStreamMessage, RunErrorClass } from "#protocol/agent/events.ts";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import { isBlock } from "#protocol/agent/messages.ts";
import type { AgentReplyStage, AgentStep } from "#protocol/api/im.ts";
import { suggestTaskTool } from "./tools/suggestTask.ts";

/** How far an agent's answer to a group is: its words since the last step, or what kind of step it takes. */
export interface ReplyProgress {
  isBegun: boolean;
  stage: AgentReplyStage;
  summary: AgentStep | "";
  content: string;
  /** Set when the next try would fail in the same way. */
  needsModel?: true;
  /** Set when the agent thinks that the request deserves a task of its own. */
  suggestsTask?: true;
  end?: "completed" | "failed" | "stopped";
}

export const NOT_BEGUN: ReplyProgress = { isBegun: false, stage: "working", summary: "", content: "" };

/**
 * The progress of an answer with what the engine tells of the conversation. Paths, commands and what steps have found
 * stay out of it.
 */
export function withMessage(
  before: ReplyProgress,
  message: EngineStreamMessage,
  runId: string,
): ReplyProgress {
  if (!("event" in message)) return before;
  const { type, payload } = message.event;
  if (type === "agent.stream.lifecycle" && payload["run_id"] === runId) {
    const end = ENDS[String(payload["phase"])];
    return end ? { ...before, end } : { ...before, isBegun: true };
  }
  if (type === "agent.stream.done" && payload["run_id"] === runId)
    return NEEDS_MODEL.includes(payload["error_class"]) ? { ...before, needsModel: true } : before;
  // the person may have something else done in it before and after
  if (!before.isBegun || before.end) return before;
  return { ...before, ...CHANGES[type]?.(payload, before) };
}

const ENDS: Partial<Record<string, ReplyProgress["end"]>> = {
  end: "completed",
  error: "failed",
  terminated: "stopped",
};

/** Failures over keys, money and models that are gone. */
const NEEDS_MODEL: readonly unknown[] = [
  "AUTH_ERROR",
  "LLM_BILLING_ERROR",
  "USAGE_LIMIT",
  "LLM_CAPABILITY_GATE",
] satisfies RunErrorClass[];

type Change = (payload: AgentStreamEvent["payload"], before: ReplyProgress) => Partial<ReplyProgress>;

const asks: Change = () => ({ stage: "tool", summary: "waits_for_owner" });
const goesOn: Change = () => ({ stage: "working", summary: "" });

const CHANGES: Partial<Record<string, Change>> = {
  "agent.stream.message_start": () => ({ stage: "working", summary: "", content: "" }),
  "agent.stream.content_block_start"({ block }, { content }) {
    const begun = block as ContentBlock;
    if (isBlock(begun, "text")) return { stage: "responding", summary: "", content: content + begun.text };
    // what it said on the way isn't the answer
    if (isBlock(begun, "tool_use"))
      return {
        stage: "tool",
        summary: stepOf(begun.name),
        content: "",
        ...(begun.name === suggestTaskTool.name && { suggestsTask: true }),
      };
    return isBlock(begun, "tool_result") ? { stage: "working", summary: "" } : {};
  },
  "agent.stream.content_block_delta"({ delta }, { content }) {
    const { type, text } = delta as { type: string; text?: string };
    return type === "text_delta" ? { content: content + text } : {};
  },
  "agent.stream.approval_requested": asks,
  "agent.stream.ask_user_required": asks,
  "agent.stream.ask_form_required": asks,
  "agent.stream.request_approval_required": asks,
  "agent.stream.mode_switch_proposal": asks,
  "agent.stream.approval_resolved": goesOn,
  "agent.stream.single_hitl_resolved": goesOn,
};

const STEPS: Partial<Record<string, AgentStep>> = {
  read_file: "reading",
  list_directory: "reading",
  glob_search: "reading",
  grep_search: "reading",
  write_file: "writing",
  edit_file: "writing",
  delete_file: "writing",
  run_terminal_command: "command",
  web_page_fetch: "web",
  web_search: "web",
};

const stepOf = (tool: string): AgentStep => STEPS[tool] ?? "other";
