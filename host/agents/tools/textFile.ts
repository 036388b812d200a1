import { formatPatch, OMIT_HEADERS, structuredPatch } from "diff";
import { DIFF_LIMIT_MS, MAX_DIFF_LENGTH } from "./constants.ts";

const MARK = "\uFEFF";

/** New text in the form of the old: with its line ends, and its byte order mark. */
export function likeBefore(text: string, before: string): string {
  const hasWindowsLines = /\r\n/.test(before) && !/[^\r]\n/.test(before);
  const lines = hasWindowsLines ? text.replace(/\r?\n/g, "\r\n") : text;
  return before.startsWith(MARK) && !lines.startsWith(MARK) ? MARK + lines : lines;
}

export interface Change {
  /** The change as every tool for versions writes it; of a long one only the beginning. */
  unified_diff: string;
  is_cut?: true;
  /** The number of added lines in all, also where the text is cut. */
  added_lines: number;
  removed_lines: number;
}

export function describeChange(before: string, after: string): Change {
  const patch = structuredPatch("", "", before, after, undefined, undefined, {
    context: 3,
    timeout: DIFF_LIMIT_MS,
  });
  const text = patch ? formatPatch(patch, OMIT_HEADERS) : replaceAll(before, after);
  const lines = patch ? patch.hunks.flatMap((hunk) => hunk.lines) : text.split("\n");
  const count = (sign: string) => lines.filter((line) => line.startsWith(sign)).length;
  const counts = { added_lines: count("+"), removed_lines: count("-") };
  if (text.length <= MAX_DIFF_LENGTH) return { unified_diff: text, ...counts };
  const start = text.slice(0, text.lastIndexOf("\n", MAX_DIFF_LENGTH) + 1);
  return { unified_diff: start, is_cut: true, ...counts };
}

/** The changes of texts that are too different to be compared in time: all of the old one for all of the new one. */
function replaceAll(before: string, after: string): string {
  const [old, now] = [linesOf(before), linesOf(after)];
  return [
    `@@ -${Math.min(1, old.length)},${old.length} +${Math.min(1, now.length)},${now.length} @@`,
    ...old.map((line) => `-${line}`),
    ...now.map((line) => `+${line}`),
  ].join("\n");
}

const linesOf = (text: string) => (text === "" ? [] : text.replace(/\n$/, "").split("\n"));
