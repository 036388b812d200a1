import type { TokenUsage } from "./messages.ts";

/**
 * What an answer costs: one credit for 1,000 tokens that a model reads for the first time. What it reads again from its
 * cache counts a tenth, what it writes fivefold, about as services charge.
 */
export function creditsOf(
  {
    input_tokens: read = 0,
    cache_creation_input_tokens: kept = 0,
    cache_read_input_tokens: again = 0,
    output_tokens: written = 0,
  }: TokenUsage,
  /** Of 1,000 tokens. */
  price = 1,
): number {
  return ((read + kept + again / 10 + written * 5) / 1000) * price;
}
