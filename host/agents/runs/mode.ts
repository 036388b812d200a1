import { type AgentMode, isFreerMode } from "#protocol/agent/operations.ts";
import { NEWS } from "../models/contextBlock.ts";
import type { RunRecord } from "./journal.ts";

/**
 * The mode in which a run begins: that of the conversation, whoever begins it. A message that was sent in a stricter
 * one keeps that.
 */
export function modeOfRun({ options }: Pick<RunRecord, "options">, inForce: AgentMode): AgentMode {
  const own = sentIn({ options }) ?? inForce;
  return isFreerMode(inForce, own) ? own : inForce;
}

/** The mode in which a message leaves its conversation. One from another device has its mode for itself alone. */
export const modeAfter = (record: Pick<RunRecord, "options">, inForce: AgentMode): AgentMode =>
  (!record.options.isFromElsewhere && sentIn(record)) || inForce;

/**
 * In which mode the person has sent a message; nothing for what no person has sent. What follows from a message of
 * another device keeps its mode, which the conversation doesn't know.
 */
const sentIn = ({ options }: Pick<RunRecord, "options">): AgentMode | undefined =>
  options.triggeredBy === NEWS && !options.isFromElsewhere ? undefined : options.agentMode;
