import type { ChatSession } from "../api/chat.ts";
import type { ExecutionLimits } from "../api/workspace.ts";

/** An agent's free settings; these functions know `capabilities.overrides`, by group and key. */
export type AgentConfig = Record<string, unknown>;

/** The stored value, also a null; the fallback where there is none. */
export function getCapabilityOverride<Value>(
  config: AgentConfig | null | undefined,
  group: string,
  key: string,
  fallback: Value,
): unknown {
  const value = member(member(member(config, "capabilities"), "overrides"), group)?.[key];
  return value === undefined ? fallback : value;
}

/** Changes the configuration that it is given, and answers it. */
export function setCapabilityOverride<Config extends AgentConfig>(
  config: Config,
  group: string,
  key: string,
  value: unknown,
): Config {
  const within = (owner: AgentConfig, name: string) => (owner[name] ||= {}) as AgentConfig;
  within(within(within(config, "capabilities"), "overrides"), group)[key] = value;
  return config;
}

/** The same as a copy. */
export function withCapabilityOverride(
  config: AgentConfig | null | undefined,
  group: string,
  key: string,
  value: unknown,
): AgentConfig {
  const capabilities = member(config, "capabilities");
  const overrides = member(capabilities, "overrides");
  return {
    ...config,
    capabilities: {
      ...capabilities,
      overrides: { ...overrides, [group]: { ...member(overrides, group), [key]: value } },
    },
  };
}

const hasNumericExecutionLimits = (limits: ExecutionLimits | null | undefined): boolean =>
  limits?.max_iterations_per_run != null || limits?.max_credits_per_run != null;

export function isExecutionLimitsEnabled(limits: ExecutionLimits | null | undefined): boolean {
  if (typeof limits !== "object" || limits === null) return false;
  return typeof limits.enabled === "boolean" ? limits.enabled : hasNumericExecutionLimits(limits);
}

/** What holds a run, without whatever makes no sense; nothing where nothing does. */
export function normalizeExecutionLimitsForCostCap(
  limits: unknown,
): { max_iterations_per_run?: number; max_credits_per_run?: number } | undefined {
  if (typeof limits !== "object" || limits === null || Array.isArray(limits)) return undefined;
  const { enabled, max_iterations_per_run: steps, max_credits_per_run: given } = limits as ExecutionLimits;
  if (enabled === false) return undefined;
  const credits = typeof given === "string" ? parseFloat(given) : given;
  const result = {
    ...(isFiniteNumber(steps) && steps >= 1 && { max_iterations_per_run: Math.floor(steps) }),
    ...(isFiniteNumber(credits) && credits > 0 && { max_credits_per_run: credits }),
  };
  return Object.keys(result).length > 0 ? result : undefined;
}

/** The workspace in which a conversation's agent works, else the one where it is listed. */
export const resolveSessionScopeId = (
  session: Partial<Pick<ChatSession, "workspace_id" | "space_id">> | null | undefined,
): string | null => session?.workspace_id ?? session?.space_id ?? null;

/** How an agent remembers, where nothing else is set. */
export const MEMORY_DEFAULTS_V2 = {
  enabled: false,
  version: "v2.0",
  working_memory: {
    strategy: "auto_condense",
    pressure_threshold: 0.75,
    emergency_keep_messages: 8,
    max_summary_tokens: 1024,
    pre_compaction_extract: true,
    summary_to_task_memory: true,
  },
  observer: {
    mode: "auto",
    dedup_threshold: 0.75,
    incremental_interval: 10,
    idle_timeout_minutes: 30,
    override_detection: true,
  },
  injection: {
    auto_inject: true,
    max_memory_tokens: 2000,
    pinned_max_ratio: 0.3,
    today_session_max_ratio: 0.4,
    today_window_hours: 18,
    similarity_threshold: 0.6,
    recency_half_life_days: 14,
    pressure_downgrade: true,
    error_pitfall_recall: true,
  },
  maintenance: {
    compaction_interval_hours: 6,
    importance_adjust_interval_hours: 12,
    conflict_detection: true,
    conflict_strategy: "latest_wins",
    capacity_limit_fragments: 5000,
    capacity_limit_task_summaries: 1000,
  },
  tools: { search_enabled: true, delete_enabled: true, write_enabled: false },
} as const;

/** What an agent may do with its notes by itself; its conversations are read for them anyway. */
export const memoryToolsOf = (config: AgentConfig | null | undefined) => {
  const given = member(member(config, "memory"), "tools");
  return {
    maySearch: (given?.search_enabled ?? MEMORY_DEFAULTS_V2.tools.search_enabled) === true,
    mayDelete: (given?.delete_enabled ?? MEMORY_DEFAULTS_V2.tools.delete_enabled) === true,
    mayWrite: (given?.write_enabled ?? MEMORY_DEFAULTS_V2.tools.write_enabled) === true,
  };
};

function member(owner: unknown, name: string): AgentConfig | undefined {
  const value = typeof owner === "object" && owner !== null ? (owner as AgentConfig)[name] : undefined;
  return typeof value === "object" && value !== null ? (value as AgentConfig) : undefined;
}

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);
