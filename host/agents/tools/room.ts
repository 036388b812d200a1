import type { RunRef } from "../contracts.ts";
import { MAX_RESULT_BYTES, SMALL_CONTEXT_TOKENS } from "./constants.ts";

/** Whether the model is offered only the most needed tools. */
export const isSmall = ({ options: { modelContextWindow: tokens } }: RunRef): boolean =>
  tokens !== undefined && tokens < SMALL_CONTEXT_TOKENS;

/** In bytes: no answer fills more than a quarter of what the model can hold. A token has about three letters. */
export const roomFor = ({ options: { modelContextWindow: tokens = Infinity } }: RunRef): number =>
  Math.floor(Math.min(MAX_RESULT_BYTES, (tokens / 4) * 3));
