import { creditsOf, type ModelPrice } from "#protocol/agent/credits.ts";
import type { ChatMessage, ContentBlockEntry } from "#src/chat/runtime/types.ts";

export interface TurnTokens {
  read: number;
  written: number;
}

/** Of all calls of the model in a turn. */
export function tokensOf(messages: readonly ChatMessage[]): TurnTokens {
  const sum = (field: "input_tokens" | "output_tokens") =>
    messages.reduce((total, { usage_json }) => total + (usage_json?.[field] ?? 0), 0);
  return { read: sum("input_tokens"), written: sum("output_tokens") };
}

/** In credits, where a model costs some. */
export function costOf(
  messages: readonly ChatMessage[],
  priceOf: (modelId: string | undefined) => ModelPrice | undefined,
): number {
  return messages.reduce((total, { usage_json, model_id }) => {
    const price = priceOf(model_id);
    return total + (price && usage_json ? creditsOf(usage_json, price) : 0);
  }, 0);
}

/** From the agent's first sign to its last, in milliseconds: blocks know when they arrived. */
export function durationOf(blocks: readonly ContentBlockEntry[]): number | null {
  const times = blocks.flatMap(({ block, stoppedAt }) => [
    ...(block.arrival_seq ? [block.arrival_seq / 1000] : []),
    ...(stoppedAt ? [stoppedAt] : []),
  ]);
  return times.length > 1 ? Math.max(...times) - Math.min(...times) : null;
}

/** "34s", "2m 5s", "1h 12m". */
export function formatDuration(ms: number, language: string): string {
  const seconds = Math.max(1, Math.round(ms / 1000));
  const parts: [number, string][] = [
    [Math.floor(seconds / 3600), "hour"],
    [Math.floor(seconds / 60) % 60, "minute"],
    [seconds % 60, "second"],
  ];
  const first = parts.findIndex(([value]) => value > 0);
  return parts
    .slice(first, first + 2)
    .filter(([value]) => value > 0)
    .map(([value, unit]) => {
      const inUnits = (unitDisplay: "short" | "narrow") =>
        new Intl.NumberFormat(language, { style: "unit", unit, unitDisplay }).format(value);
      // its narrow units are the English ones
      return language.startsWith("ja") ? inUnits("short").replace(/\s/, "") : inUnits("narrow");
    })
    .join(" ");
}
