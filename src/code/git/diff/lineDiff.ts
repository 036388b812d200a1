import { structuredPatch } from "diff";
import { normalizeLineEndings } from "../../editor/lineEnds.ts";

/** A line of a change as it shows; "gap" stands for unchanged ones that don't. */
export interface LineDiffRow {
  /** The same as long as both texts are. */
  id: string;
  kind: "gap" | "remove" | "add" | "context";
  text: string;
  /** The line's number before, from 1. */
  oldLine: number | null;
  newLine: number | null;
  /** How many lines a gap skips. */
  skippedLines?: number;
}

export interface LineDiffResult {
  rows: LineDiffRow[];
  insertions: number;
  deletions: number;
  /**
   * Whether the texts differ; also true where they have too little in common to be compared: then there are no rows.
   */
  hasChanges: boolean;
  /** Where that is all that has changed. */
  modeChange?: ModeChange;
}

/** Git's numbers for a file's rights; null for a side without the file. */
export interface ModeChange {
  oldMode: string | null;
  newMode: string | null;
}

export interface LineDiffOptions {
  /** How many unchanged lines show around a change. */
  context?: number;
  filePath?: string;
}

const CONTEXT_LINES = 3;
const LONGEST_MS = 500;

export const NO_LINE_DIFF: LineDiffResult = { rows: [], insertions: 0, deletions: 0, hasChanges: false };

/** What leads from one text to the other, line by line. */
export function computeLineDiff(
  leftText: string,
  rightText: string,
  { context = CONTEXT_LINES, filePath = "file" }: LineDiffOptions = {},
): LineDiffResult {
  const [left, right] = [leftText, rightText].map(normalizeLineEndings) as [string, string];
  if (left === right) return NO_LINE_DIFF;
  const options = { context, timeout: LONGEST_MS };
  const patch = structuredPatch(filePath, filePath, left, right, "", "", options);
  if (!patch) return { ...NO_LINE_DIFF, hasChanges: true };

  const result: LineDiffResult = { rows: [], insertions: 0, deletions: 0, hasChanges: false };
  let [lastOld, lastNew] = [0, 0];
  for (const [place, { oldStart, newStart, lines }] of patch.hunks.entries()) {
    const skippedLines = Math.max(0, oldStart - lastOld - 1, newStart - lastNew - 1);
    if (place > 0 && skippedLines > 0)
      result.rows.push({
        id: `gap-${place}-${oldStart}-${newStart}`,
        kind: "gap",
        text: "",
        oldLine: null,
        newLine: null,
        skippedLines,
      });
    let [oldLine, newLine] = [oldStart, newStart];
    for (const [index, line] of lines.entries()) {
      const start = `h${place}-r${index}`;
      const text = line.slice(1);
      // "\ No newline at end of file"
      if (line.startsWith("\\")) continue;
      if (line.startsWith("-")) {
        result.rows.push({
          id: `${start}-old${oldLine}`,
          kind: "remove",
          text,
          oldLine: oldLine++,
          newLine: null,
        });
        result.deletions++;
      } else if (line.startsWith("+")) {
        result.rows.push({
          id: `${start}-new${newLine}`,
          kind: "add",
          text,
          oldLine: null,
          newLine: newLine++,
        });
        result.insertions++;
      } else
        result.rows.push({
          id: `${start}-ctx${newLine}`,
          kind: "context",
          text,
          oldLine: oldLine++,
          newLine: newLine++,
        });
    }
    [lastOld, lastNew] = [Math.max(lastOld, oldLine - 1), Math.max(lastNew, newLine - 1)];
  }
  result.hasChanges = result.rows.some(({ kind }) => kind !== "gap");
  return result;
}
