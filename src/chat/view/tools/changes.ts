import { structuredPatch } from "diff";
import { isRecord, strings, text } from "#src/bridge/values.ts";
import { numberOf, unwrapToolResult } from "./answers.ts";

/** One place in a file where lines went and came, with those around them. */
export interface DiffHunk {
  file: string;
  /** The place's first line, before and now. */
  oldStart: number;
  newStart: number;
  lines: readonly ChangedLine[];
}

interface ChangedLine {
  text: string;
  mark?: "added" | "removed";
}

/** What an edit's answer says of each file, as `{ path: { unified_diff } }`. Foreign forms give nothing. */
export function parseChangeHunks(changes: unknown): DiffHunk[] {
  if (!isRecord(changes)) return [];
  return Object.entries(changes).flatMap(([file, change]) =>
    readUnifiedDiff(file, (isRecord(change) && text(change.unified_diff)) || ""),
  );
}

/** What an edit's answer says of its changes, in any version; nothing where it is of another kind. */
export function decodeDiffResult(answer: unknown): DiffHunk[] | null {
  if (!isRecord(answer)) return null;
  const result = unwrapToolResult(answer);
  const { changes, edits } = result;
  const hunks = parseChangeHunks(changes);
  if (hunks.length > 0) return hunks;
  const file = text(result["file"]) ?? text(result["path"]) ?? "";
  const list = Array.isArray(edits) && edits.length > 0 ? edits.filter(isRecord) : [result];
  const replaced = list.flatMap((edit) => readReplacement(file, edit) ?? []);
  return replaced.length > 0 || isRecord(changes) ? replaced : null;
}

function readReplacement(file: string, edit: Record<string, unknown>): DiffHunk | null {
  if (!Array.isArray(edit["old_lines"]) && !text(edit["old_string"])) return null;
  const linesOf = (name: "old" | "new") => {
    const [lines, words] = [edit[`${name}_lines`], text(edit[`${name}_string`])];
    return Array.isArray(lines) ? strings(lines) : (words?.split("\n") ?? []);
  };
  const start = numberOf(edit["start_line"]) || 1;
  return {
    file,
    oldStart: start,
    newStart: start,
    lines: [
      ...linesOf("old").map((line) => ({ text: line, mark: "removed" as const })),
      ...linesOf("new").map((line) => ({ text: line, mark: "added" as const })),
    ],
  };
}

/** The change from one text to another, with a few of the lines around it. */
export function compareTexts(file: string, before: string, after: string, context = 2): DiffHunk[] {
  const { hunks } = structuredPatch(file, file, before, after, "", "", { context });
  return hunks.map(({ oldStart, newStart, lines }) => ({
    file,
    oldStart,
    newStart,
    lines: lines.filter((line) => !line.startsWith("\\")).map(readLine),
  }));
}

export function countChanges(hunks: readonly DiffHunk[]): { added: number; removed: number } {
  const marks = hunks.flatMap(({ lines }) => lines.map(({ mark }) => mark));
  return {
    added: marks.filter((mark) => mark === "added").length,
    removed: marks.filter((mark) => mark === "removed").length,
  };
}

/** Whether only the beginning of a long change came along, with the numbers of all its lines. */
export const isCutShort = (answer: unknown): boolean =>
  filesOf(answer).some((file) => file["is_cut"] === true);

/** What an edit has changed in all. */
export function computeDiffStats(answer: unknown): { added: number; removed: number } {
  if (!isCutShort(answer)) return countChanges(decodeDiffResult(answer) ?? []);
  const total = (name: string) => filesOf(answer).reduce((sum, file) => sum + (numberOf(file[name]) ?? 0), 0);
  return { added: total("added_lines"), removed: total("removed_lines") };
}

function filesOf(answer: unknown) {
  const changes = isRecord(answer) ? unwrapToolResult(answer)["changes"] : undefined;
  return isRecord(changes) ? Object.values(changes).filter(isRecord) : [];
}

/** Line by line as `Code` takes them; a gap between two places of a file is a line of its own. */
export function layOut(hunks: readonly DiffHunk[]) {
  const rows = hunks.flatMap((hunk, place) => [
    ...(place > 0 ? [{ text: "⋯", number: undefined, mark: undefined }] : []),
    ...numbered(hunk),
  ]);
  return {
    lines: rows.map(({ text: content }) => content),
    numbers: rows.map(({ number }) => number),
    marks: rows.map(({ mark }) => mark),
  };
}

/** Changed lines with the numbers of the file as it is now; a removed line has the number that it had. */
function numbered({ oldStart, newStart, lines }: DiffHunk) {
  let [old, now] = [oldStart, newStart];
  return lines.map(({ text: content, mark }) => {
    const number = mark === "removed" ? old : now;
    if (mark !== "added") old++;
    if (mark !== "removed") now++;
    return { text: content, mark, number };
  });
}

/** Changes as text for the clipboard, as other tools read it. */
export function buildUnifiedDiffText(hunks: readonly DiffHunk[]): string {
  return hunks
    .flatMap(({ file, oldStart, newStart, lines }, place) => [
      ...(file === hunks[place - 1]?.file ? [] : headerOf(file)),
      `@@ -${oldStart},${lengthOf(lines, "added")} +${newStart},${lengthOf(lines, "removed")} @@`,
      ...lines.map(({ text: content, mark }) => SIGNS[mark ?? "none"] + content),
    ])
    .join("\n");
}

function headerOf(file: string): string[] {
  const name = file.replace(/^\//, "");
  return [`--- a/${name}`, `+++ b/${name}`];
}

const SIGNS = { added: "+", removed: "-", none: " " };

const lengthOf = (lines: readonly ChangedLine[], without: ChangedLine["mark"]) =>
  lines.filter(({ mark }) => mark !== without).length;

/** Long ones arrive cut off, so that the header's counts say where a hunk ends, and not whether it is whole. */
function readUnifiedDiff(file: string, diff: string): DiffHunk[] {
  const hunks: (DiffHunk & { lines: ChangedLine[] })[] = [];
  let [old, now] = [0, 0];
  for (const line of diff.split("\n")) {
    const header = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/.exec(line);
    if (old <= 0 && now <= 0) {
      if (!header) continue;
      const [, oldStart, oldCount = 1, newStart, newCount = 1] = header;
      [old, now] = [Number(oldCount), Number(newCount)];
      hunks.push({ file, oldStart: Number(oldStart), newStart: Number(newStart), lines: [] });
    } else if (!line.startsWith("\\")) {
      const read = readLine(line);
      if (read.mark !== "added") old--;
      if (read.mark !== "removed") now--;
      hunks.at(-1)!.lines.push(read);
    }
  }
  return hunks;
}

function readLine(line: string): ChangedLine {
  const content = line.slice(1);
  if (line.startsWith("+")) return { text: content, mark: "added" };
  return line.startsWith("-") ? { text: content, mark: "removed" } : { text: content };
}
