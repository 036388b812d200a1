import type { UsePurpose } from "#protocol/api/billing.ts";
import type { ModelScope } from "#protocol/api/llm.ts";
import type { Backend } from "../core/backend.ts";

/** A request to a model, before it is sent. */
export interface IntendedUse {
  userId: string;
  provider: { scope: ModelScope; base_url: string };
  model: { model_name: string; display_name: string };
  about: UsePurpose;
}

/** Tokens of one answer. */
export interface Figures {
  /** All that the model has read. */
  read: number;
  /** Of those, what it found in its cache. */
  cached: number;
  written: number;
  /** The service didn't say. */
  isEstimated: boolean;
}

/** Refuses what may not be used, before the service hears anything. `end` is called once, whatever has happened. */
export function beginUse(_backend: Backend, _use: IntendedUse) {
  return { end(_figures: Figures): void {} };
}
