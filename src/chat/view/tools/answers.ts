import { isRecord, text } from "#src/bridge/values.ts";

/** What engines of any version put around an answer: `{ success, data }`. A record's own field "data" is none. */
export function unwrapToolResult(answer: Record<string, unknown>): Record<string, unknown> {
  const { data } = answer;
  const isEnvelope = "success" in answer || "ok" in answer || Object.keys(answer).length === 1;
  return isRecord(data) && isEnvelope ? data : answer;
}

/** The answer of a call as it came: what is no record stands in `output`. */
export function answerOf(data: Readonly<Record<string, unknown>>): unknown {
  const [first, ...others] = Object.keys(data);
  return first === "output" && others.length === 0 ? data["output"] : data;
}

/** The words of an answer that was written for the model: bare, in a field, or in parts. */
export function textOfAnswer(answer: unknown): string | undefined {
  if (Array.isArray(answer))
    return text(answer.flatMap((part) => (isRecord(part) ? (text(part["text"]) ?? []) : [])).join("\n"));
  if (!isRecord(answer)) return text(answer);
  const inner = unwrapToolResult(answer);
  const words = [inner["output"], inner["content"], inner["text"], inner["result"], inner["data"]];
  return words.map((value) => (Array.isArray(value) ? textOfAnswer(value) : text(value))).find(Boolean);
}

/** The first that is set: fields have other names in other versions. */
export const firstSet = (...values: unknown[]): unknown =>
  values.find((value) => value !== undefined && value !== null);

/** A number in an answer, also one that was written as a text. */
export function numberOf(value: unknown): number | undefined {
  if (typeof value === "string" && value.trim() === "") return undefined;
  const number = typeof value === "string" || typeof value === "number" ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}
