/*
 * Adds two token usages count by count; a count missing on either side is zero, other fields are
 * dropped.
 */
import type { TokenUsage } from "#protocol/agent/messages.ts";

const COUNTS = [
  "input_tokens",
  "output_tokens",
  "cache_read_input_tokens",
  "cache_creation_input_tokens",
  "reasoning_tokens",
] as const;

export function addUsage(total: TokenUsage = {}, more: TokenUsage): TokenUsage {
  return Object.fromEntries(COUNTS.map((count) => [count, (total[count] ?? 0) + (more[count] ?? 0)]));
}
