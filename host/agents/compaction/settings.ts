import { MEMORY_DEFAULTS_V2 } from "#protocol/agent/config.ts";

export interface CompactionSettings {
  /** Whether to summarise what is old; without it only tools' old results are shortened. */
  summarizes: boolean;
  /** The part of the model's window that may fill up before something is done. */
  threshold: number;
  /** The newest messages stay as they are. */
  keepMessages: number;
  maxSummaryTokens: number;
}

/** The settings for condensations, from those of an agent, where any part may be missing or make no sense. */
export function readCompactionSettings(agentConfig: Record<string, unknown> = {}): CompactionSettings {
  const memory = (agentConfig.memory ?? {}) as { working_memory?: Record<string, unknown> };
  const given = memory.working_memory ?? {};
  const usual = MEMORY_DEFAULTS_V2.working_memory;
  const within = (value: unknown, low: number, high: number, otherwise: number) =>
    typeof value === "number" && value >= low && value <= high ? value : otherwise;
  return {
    summarizes: given.strategy !== "prune_only",
    threshold: within(given.pressure_threshold, 0.2, 0.95, usual.pressure_threshold),
    keepMessages: Math.floor(within(given.emergency_keep_messages, 1, 200, usual.emergency_keep_messages)),
    maxSummaryTokens: Math.floor(within(given.max_summary_tokens, 128, 16_384, usual.max_summary_tokens)),
  };
}
