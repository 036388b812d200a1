import { tokensIn } from "#protocol/agent/size.ts";
import type { RunRef, ToolDescription } from "../contracts.ts";
import { LEAST_TOOLS, MAX_RESULT_BYTES } from "./constants.ts";

/**
 * The tools that a model carries with every request and still has room to work: the most needed ones, up to a quarter
 * of what it holds.
 */
export function fitting(
  tools: readonly ToolDescription[],
  { options: { modelContextWindow: tokens = Infinity } }: RunRef,
): ToolDescription[] {
  let room = tokens / 4;
  return tools.filter((tool, place) => {
    room -= tokensIn(JSON.stringify(tool));
    return room >= 0 || place < LEAST_TOOLS;
  });
}

/**
 * How many bytes an answer may have: none fills more than a quarter of what the model can hold. A token has about three
 * letters.
 */
export const roomFor = ({ options: { modelContextWindow: tokens = Infinity } }: RunRef): number =>
  Math.floor(Math.min(MAX_RESULT_BYTES, (tokens / 4) * 3));
