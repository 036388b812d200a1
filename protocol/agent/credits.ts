import type { TokenUsage } from "./messages.ts";

/** Credits for 1,000 tokens: read for the first time, read again from the model's cache, and written. */
export interface ModelPrice {
  input: number;
  cached: number;
  output: number;
}

/** About how services charge, where a model has no price of its own. */
export const USUAL_PRICE: ModelPrice = { input: 1, cached: 0.1, output: 5 };

/** What an answer costs: one credit for 1,000 tokens that a model reads for the first time. */
export function creditsOf(
  {
    input_tokens: read = 0,
    cache_creation_input_tokens: kept = 0,
    cache_read_input_tokens: again = 0,
    output_tokens: written = 0,
  }: TokenUsage,
  price = USUAL_PRICE,
): number {
  return ((read + kept) * price.input + again * price.cached + written * price.output) / 1000;
}
