/*
 * Works out from a subagent's role which mode it runs in and which tools it may use.
 */
import type { AgentMode } from "#protocol/agent/operations.ts";
import type { SubagentRole } from "./contracts.ts";

const MODES: Partial<Record<SubagentRole["subagent_type"], AgentMode>> = { explore: "ask", plan: "plan" };

/** A role narrows what its subagent may do, and never widens it. */
export function modeOfRole(mode: AgentMode, role: SubagentRole | undefined): AgentMode {
  const own = role && MODES[role.subagent_type];
  // A run in "ask" stays there even with a plan role, and a role without a mode of its own keeps
  // the given one.
  return own && mode !== "ask" ? own : mode;
}

/**
 * A denial wins over a permission, and an empty list of allowed tools restricts nothing.
 */
export const mayUseTool = (tool: string, role: SubagentRole | undefined): boolean =>
  !role?.denied_tools.includes(tool) && (!role?.allowed_tools.length || role.allowed_tools.includes(tool));
