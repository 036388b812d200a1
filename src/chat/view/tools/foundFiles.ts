import { isRecord, strings, text } from "#src/bridge/values.ts";
import { firstSet, numberOf, unwrapToolResult } from "./answers.ts";

interface CodeSearchMatch {
  file: string;
  /** The number of the line that matches; 0 when none is known. */
  line: number;
  text: string;
}

export interface CodeSearchResult {
  matches: CodeSearchMatch[];
  match_count: number;
}

/** Lines of a written answer that are read; nobody scrolls through more. */
const READ_LINES = 100;
const NOTHING = /^(?:No (?:matches|files) found\.|Found 0 total occurrences across 0 files\.)$/;
/** Lines of an answer that speak of the list and aren't in it. */
const REMARK =
  /^\s*(?:$|\.\.\. truncated|\(Results are truncated|\(no matches in this page\)$|Found \d+ files?(?:\s|$))/;

/** What a search in files has found, as a list or as lines "file:12:text". */
export function decodeCodeSearchResult(answer: unknown): CodeSearchResult | null {
  if (!isRecord(answer)) return null;
  const result = unwrapToolResult(answer);
  const matches = readMatches(result);
  const isSearch = [result["matches"], result["files"]].some(Array.isArray);
  if (matches.length === 0)
    return isSearch || typeof result["output"] === "string" || typeof result["total_files"] === "number"
      ? { matches, match_count: 0 }
      : null;
  const count = firstSet(
    result["count"],
    result["match_count"],
    result["total_matches"],
    result["total_files"],
  );
  return { matches, match_count: numberOf(count) ?? matches.length };
}

function readMatches({ matches, output, files }: Record<string, unknown>): CodeSearchMatch[] {
  if (Array.isArray(matches))
    return matches.filter(isRecord).map((match) => ({
      file: text(match["file"]) ?? text(match["path"]) ?? "",
      line: numberOf(firstSet(match["line"], match["line_number"])) ?? 0,
      text: text(match["text"]) ?? text(match["content"]) ?? "",
    }));
  if (text(output)) {
    const lines = String(output).split(/\r?\n/).filter(Boolean);
    if (lines.every((line) => NOTHING.test(line.trim()) || !line.trim())) return [];
    return lines
      .slice(0, READ_LINES)
      .filter((line) => !REMARK.test(line))
      .map(readLine);
  }
  return strings(files).map((file) => ({ file, line: 0, text: "" }));
}

/** The colon of "C:\work" parts nothing. */
function readLine(line: string): CodeSearchMatch {
  const [, file, number = "", content = ""] = /^((?:[a-z]:[\\/])?[^:]*):([^:]*):(.*)$/i.exec(line) ?? [];
  if (file === undefined) return { file: line, line: 0, text: "" };
  return { file, line: Number.parseInt(number, 10) || 0, text: content };
}
