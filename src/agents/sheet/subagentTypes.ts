import { SUBAGENT_TYPES, type SubagentType } from "#protocol/api/workspace.ts";

/** The keys of their names below "space:subagent". */
export const TYPE_TEXTS = {
  explore: "typeExplore",
  plan: "typePlan",
  execute: "typeExecute",
} as const satisfies Record<SubagentType, string>;

/** A later version may know others. */
export const isKnownType = (type: string): type is SubagentType =>
  (SUBAGENT_TYPES as readonly string[]).includes(type);

export const EFFORT_TEXTS = {
  off: "thinkingOff",
  low: "thinkingLow",
  medium: "thinkingMedium",
  high: "thinkingHigh",
} as const;

export const isEffort = (level: string): level is keyof typeof EFFORT_TEXTS =>
  Object.hasOwn(EFFORT_TEXTS, level);
