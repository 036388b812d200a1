import { isRecord, text } from "#src/bridge/values.ts";
import { compareTexts, type DiffHunk } from "./changes.ts";

/**
 * What a call would change, from its arguments and what stands there now, as far as that is known. Of an edit nobody
 * knows yet where in the file it will be.
 */
export function proposedChanges(
  toolName: string,
  input: Readonly<Record<string, unknown>>,
  before?: string,
): DiffHunk[] {
  const path = text(input["path"]) ?? "";
  if (toolName === "write_file") {
    if (before !== undefined) return compareTexts(path, before, String(input["contents"] ?? ""));
    const lines = String(input["contents"] ?? "")
      .replace(/\n$/, "")
      .split("\n");
    return [
      { file: path, oldStart: 0, newStart: 1, lines: lines.map((line) => ({ text: line, mark: "added" })) },
    ];
  }
  const added = input["markdown"] ?? input["append"];
  const edits = [input, ...(Array.isArray(input["edits"]) ? input["edits"] : [])].filter(isRecord);
  const changed = edits.flatMap(
    ({ old_text, new_text, old_string: before = old_text, new_string: after = new_text }) =>
      typeof before === "string" ? compareTexts(path, before, String(after ?? "")) : [],
  );
  return typeof added === "string" ? [...changed, ...compareTexts(path, "", added)] : changed;
}
