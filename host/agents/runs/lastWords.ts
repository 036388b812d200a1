import { isBlock } from "#protocol/agent/messages.ts";
import { toolFailure } from "#protocol/agent/toolResults.ts";
import type { ToolRunner, Transcript } from "../contracts.ts";
import { contextBlock } from "../models/contextBlock.ts";
import { finish } from "../tools/result.ts";
import type { RunEnd } from "./run.ts";

/** A subagent that has worked as long as it may says how far it came. */

export const LAST_WORDS = contextBlock(
  "limit",
  "Norvane tells you this: you have worked as long as you may, and whatever still ran was stopped. Call no more tools. Say now what you have found and done, and what is left to do.",
);

/** Whether a run was stopped for going round in circles. */
export const isCutShort = (end: RunEnd): boolean =>
  end.state === "failed" && ["stuck", "many_steps"].includes(String(end.error.info.error_extras?.reason));

/** Whether the agent would have gone on. */
export async function wantsMore(transcript: Transcript, end: RunEnd): Promise<boolean> {
  if (end.state !== "completed") return end.state === "cancelled";
  const last = (await transcript.read()).findLast(({ role }) => role === "assistant");
  return last?.content_blocks_json?.some((block) => isBlock(block, "tool_use")) === true;
}

/**
 * The same tools, none of which may be called any more. They are still described, or services would have to read
 * everything anew.
 */
export const withoutCalls = (tools: ToolRunner): ToolRunner => ({
  ...tools,
  async *runAll(calls) {
    for (const call of calls)
      yield finish(call, toolFailure("mode_restricted", "You have worked as long as you may."));
  },
});
