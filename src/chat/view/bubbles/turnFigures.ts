import { creditsOf, type ModelPrice } from "#protocol/agent/credits.ts";
import type { TurnSummary } from "#protocol/agent/timeline.ts";
import type { ChatMessage, ContentBlockEntry } from "#src/chat/runtime/types.ts";

export interface TurnTokens {
  read: number;
  written: number;
}

/** The tokens of all calls of the model in a turn. */
export function tokensOf(messages: readonly ChatMessage[]): TurnTokens {
  const sum = (field: "input_tokens" | "output_tokens") =>
    messages.reduce((total, { usage_json }) => total + (usage_json?.[field] ?? 0), 0);
  return { read: sum("input_tokens"), written: sum("output_tokens") };
}

/** What a turn cost in credits, where a model costs some. */
export function costOf(
  messages: readonly ChatMessage[],
  priceOf: (modelId: string | undefined) => ModelPrice | undefined,
): number {
  return messages.reduce((total, { usage_json, model_id }) => {
    const price = priceOf(model_id);
    return total + (price && usage_json ? creditsOf(usage_json, price) : 0);
  }, 0);
}

/**
 * How long an agent worked, from its first sign to its last, in milliseconds: blocks know when they arrived. Before it
 * went on in another run, it may have rested.
 */
export function durationOf(
  messages: readonly ChatMessage[],
  blocks: readonly (readonly ContentBlockEntry[])[],
): number {
  const steps = messages.map(({ agent_run_id: run }, place) => ({ run, blocks: blocks[place] ?? [] }));
  return [...Map.groupBy(steps, ({ run }) => run).values()].reduce((total, own) => {
    const times = own
      .flatMap((step) => step.blocks)
      .flatMap(({ block, stoppedAt }) => [
        ...(block.arrival_seq ? [block.arrival_seq / 1000] : []),
        ...(stoppedAt ? [stoppedAt] : []),
      ]);
    return total + (times.length > 1 ? Math.max(...times) - Math.min(...times) : 0);
  }, 0);
}

/** What all runs of a turn did to files. */
export function filesOf(messages: readonly ChatMessage[]): TurnSummary | undefined {
  // a run whose subagents have gone on longer has told it again
  const byRun = new Map(
    messages.flatMap(({ agent_run_id: run, diff_summary }) => (diff_summary ? [[run, diff_summary]] : [])),
  );
  const summaries = [...byRun.values()];
  if (summaries.length < 2) return summaries[0];
  const sum = (field: "insertions" | "deletions") =>
    summaries.reduce((total, summary) => total + summary[field], 0);
  const files = [...new Map(summaries.flatMap((one) => one.files).map((file) => [file.file, file])).values()];
  return {
    changed: files.filter(({ hasMoved }) => !hasMoved).length,
    insertions: sum("insertions"),
    deletions: sum("deletions"),
    files,
    ...(summaries.some((one) => one.is_incomplete) && { is_incomplete: true }),
  };
}

/** A time span as "34s", "2m 5s", "1h 12m". */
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
      // Japanese has English narrow units, and French and Spanish write a blank before theirs
      if (language.startsWith("ja")) return inUnits("short").replace(/\s/, "");
      return inUnits(/^(fr|es)/.test(language) ? "short" : "narrow");
    })
    .join(" ");
}
