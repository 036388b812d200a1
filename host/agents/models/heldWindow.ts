import { SMALLEST_WINDOW } from "#machine/serviceRefusal.ts";
import { estimatePrompt, readBy } from "#protocol/agent/size.ts";
import type { Prompt } from "../contracts.ts";

/**
 * Many servers drop the beginning of what is too long without a word, and count only what is left. Then their number
 * stands still while the conversation grows: that is how much they hold. `counted` is what this request came to by the
 * service. Null while nothing speaks for it.
 */
export function heldWindow(prompt: Prompt, counted: number, modelId: string): number | null {
  const { messages } = prompt;
  const counts = messages.map(({ usage_json, model_id }) => (model_id === modelId ? readBy(usage_json) : 0));
  const last = counts.findLastIndex((count) => count > 0);
  if (last < 0) return null;

  const estimated = estimatePrompt(prompt);
  const grown = estimated - estimatePrompt({ ...prompt, messages: messages.slice(0, last) });
  const most = Math.max(counted, ...counts);
  const isStill = grown > most * GROWN && counted - counts[last]! < grown * STILL;
  // some count only what is new to them: such numbers rise and fall
  const isFull = counted > most * FULL && counts[last]! > most * FULL;
  return isStill && isFull && counted < estimated * CUT && most >= SMALLEST_WINDOW ? most : null;
}

/** The growth below which it can be an error of the estimate. */
const GROWN = 0.1;
/** The service's count stands still when it has taken in less than this share of what has come in addition. */
const STILL = 0.1;
/** A beginning is dropped message by message: what is left varies a little. */
const FULL = 0.8;
/** A request that was read whole comes to more than this part of its estimate. */
const CUT = 0.7;
