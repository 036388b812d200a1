import { Allow, parse } from "partial-json";
import { isRecord } from "../values.ts";

/** How much is read again and again of arguments while they come in; of longer ones only the beginning. */
const READ_LENGTH = 64 * 1024;

/** The arguments of a call as far as they have come. */
export function readUnfinishedInput(json: string): Record<string, unknown> {
  try {
    const read: unknown = parse(json.slice(0, READ_LENGTH), Allow.ALL);
    return isRecord(read) ? read : {};
  } catch {
    return {};
  }
}
