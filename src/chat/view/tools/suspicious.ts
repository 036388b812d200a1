import { readJson } from "#protocol/values.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import type { ToolCall } from "#src/chat/runtime/toolCards.tsx";

/** Many connectors say in words that something went wrong, and report success. */
export function isSuspicious({ phase, data }: Pick<ToolCall, "phase" | "data">): boolean {
  const words = text(data["connector"]) && text(data["text"])?.trim();
  if (phase !== "done" || !words) return false;
  const answer = /^[[{]/.test(words) ? readJson(words) : undefined;
  return isRecord(answer) ? saysFailed(answer) : FAILURE.test(words);
}

const FAILURE = /^(error|exception|[a-z]+error|traceback \(most recent call last\)):/i;

function saysFailed({ success, ok, error, errors, isError }: Record<string, unknown>): boolean {
  const named = [error, errors].some((value) => (Array.isArray(value) ? value.length > 0 : Boolean(value)));
  return success === false || ok === false || isError === true || named;
}
