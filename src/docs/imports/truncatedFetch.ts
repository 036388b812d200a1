import { isCount } from "#protocol/values.ts";
import { isRecord, text } from "#src/bridge/values.ts";

/**
 * What a program that fetches web pages keeps of a long one: its beginning, and where the whole of it lies. As a document
 * it would look complete.
 */
export function isTruncatedFetchEnvelope(content: string): boolean {
  if (!content.trimStart().startsWith("{")) return false;
  let envelope: unknown;
  try {
    envelope = JSON.parse(content);
  } catch {
    return false;
  }
  if (!isRecord(envelope) || envelope["ok"] !== true || !isRecord(envelope["data"])) return false;
  const { title, content: beginning, url, wordCount, quality, ...rest } = envelope["data"];
  return (
    typeof title === "string" &&
    typeof beginning === "string" &&
    /^https?:$/.test(URL.parse(String(url))?.protocol ?? "") &&
    isCount(wordCount) &&
    isRecord(quality) &&
    typeof quality["ok"] === "boolean" &&
    typeof rest["fallback_used"] === "string" &&
    rest["truncated"] === true &&
    isCount(rest["content_length"]) &&
    rest["content_length"] > beginning.length &&
    Boolean(text(rest["full_content_path"])?.trim())
  );
}
