import type { ToolResultBlock, ToolUseBlock } from "#protocol/agent/messages.ts";
import { hasSubagentEnded, type SubagentResult, type SubagentRun } from "#protocol/agent/subagents.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import type { LiveSubagent } from "#src/chat/runtime/subagents.ts";
import { isStopped, readAnswer } from "../tools/useToolCall.ts";

/** A subagent as one line of a group. */
export type ShownSubagent = Omit<SubagentRun, "subagentRunId" | "status"> &
  Pick<LiveSubagent, "latest" | "isAsking"> & {
    /** The subagent's run; nothing before it is known: it can't be opened yet. */
    subagentRunId?: string;
    /** "starting": its call has only just been made. */
    status: SubagentRun["status"] | "starting";
  };

interface Call {
  block: ToolUseBlock;
  result: ToolResultBlock | undefined;
  /** Whether the call's turn goes on. */
  isLive: boolean;
}

/** The subagents of a call, as its answer tells of them; before that, as the host tells of those at work. */
export function runsOfCall({ block, result, isLive }: Call, known: readonly LiveSubagent[]): ShownSubagent[] {
  const told = runsIn(result);
  if (told.length > 0)
    return told.map((run) => {
      const live = known.find(({ subagentRunId }) => subagentRunId === run.subagentRunId);
      return hasSubagentEnded(run.status) || !live ? run : live;
    });
  const live = known.filter(({ parentToolCallId }) => parentToolCallId === block.id);
  if (live.length > 0 && !result) return live;
  const { description, prompt } = block.input;
  const label = text(description) ?? text(prompt) ?? "";
  const status = result && !isStopped(result) ? "failed" : !result && isLive ? "starting" : "cancelled";
  const summary = result && readAnswer(result, undefined).error?.message;
  return [{ label, status, model: "", started_at: 0, tokens: 0, steps: 0, ...(summary && { summary }) }];
}

export function runsIn(result: ToolResultBlock | undefined): SubagentRun[] {
  const { runs } = (result?.presentation?.data ?? {}) as Partial<SubagentResult>;
  return Array.isArray(runs) ? runs.filter((run) => isRecord(run)) : [];
}
