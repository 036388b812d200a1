import { isRecord } from "#src/bridge/values.ts";
import { unwrapToolResult } from "./answers.ts";

/** The lines of a file, or a picture; nothing where the answer is of another kind. */
export function decodeFileReadResult(answer: unknown): Record<string, unknown> | null {
  if (typeof answer === "string") return { content: answer };
  const result = isRecord(answer) ? unwrapToolResult(answer) : {};
  const hasContent = [result["content"], result["contentRaw"]].some((content) => typeof content === "string");
  return hasContent || result["picture"] ? result : null;
}
