/*
 * Compares two states with git's diff-tree and turns its NUL-separated records into line counts or
 * whole texts per file. Both readers depend on the shared options in `COMPARE` for the shape of
 * those records.
 */
import { isUtf8 } from "node:buffer";
import type { CheckpointFileSummary } from "#protocol/host/checkpoint.ts";
import { type Git, lines } from "./git.ts";

/**
 * Without renames a moved file is one deletion and one addition, so each record has exactly one
 * path and the index arithmetic below holds.
 */
export const COMPARE = ["diff-tree", "-r", "-z", "--no-renames", "--no-ext-diff", "--no-textconv"];
const STATUSES = { A: "added", D: "deleted" } as const;

/** The files that differ between two states, with the number of lines. */
export async function summarizeDifferences(
  git: Git,
  from: string,
  to: string,
): Promise<CheckpointFileSummary[]> {
  // Here status and path are separate fields, so file 3 has its status at 6, while the counts take
  // one field per file.
  const statuses = lines(await git([...COMPARE, "--name-status", from, to]));
  const counts = lines(await git([...COMPARE, "--numstat", from, to]));
  return counts.map((line, index) => {
    // A path may contain tabs. Binary files have "-" for both counts, which becomes 0.
    const [insertions, deletions, ...path] = line.split("\t");
    return {
      file: path.join("\t"),
      insertions: Number(insertions) || 0,
      deletions: Number(deletions) || 0,
      binary: insertions === "-",
      status: STATUSES[statuses[index * 2] as "A" | "D"] ?? "modified",
    };
  });
}

export interface TextDifference {
  relativePath: string;
  before?: string;
  after?: string;
}

/** The same files with their whole text; a side without text, or with something else than text, is missing. */
export async function readDifferences(git: Git, from: string, to: string): Promise<TextDifference[]> {
  const records = lines(await git([...COMPARE, "--raw", from, to]));
  const differences: TextDifference[] = [];
  for (let index = 0; index < records.length; index += 2) {
    const [, , before = "", after = ""] = (records[index] ?? "").split(" ");
    const texts = await Promise.all([readText(git, before), readText(git, after)]);
    differences.push({ relativePath: records[index + 1] ?? "", before: texts[0], after: texts[1] });
  }
  return differences;
}

async function readText(git: Git, blob: string): Promise<string | undefined> {
  // An all-zero hash marks the side on which the file does not exist.
  if (/^0*$/.test(blob)) return undefined;
  const bytes = await git(["cat-file", "blob", blob]);
  return isUtf8(bytes) && !bytes.includes(0) ? bytes.toString() : undefined;
}
