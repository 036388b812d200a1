import { isRecord, text } from "#src/bridge/values.ts";
import { compareTexts, type Hunk } from "./changes.ts";

/** What a call would change, from its arguments alone. Nobody knows yet where in the file it will be. */
export function proposedChanges(toolName: string, input: Readonly<Record<string, unknown>>): Hunk[] {
  const path = text(input["path"]) ?? "";
  if (toolName === "write_file") {
    const lines = String(input["contents"] ?? "")
      .replace(/\n$/, "")
      .split("\n");
    return [
      { file: path, oldStart: 0, newStart: 1, lines: lines.map((line) => ({ text: line, mark: "added" })) },
    ];
  }
  const edits = [input, ...(Array.isArray(input["edits"]) ? input["edits"] : [])].filter(isRecord);
  return edits.flatMap(({ old_string: before, new_string: after }) =>
    typeof before === "string" ? compareTexts(path, before, String(after ?? "")) : [],
  );
}
