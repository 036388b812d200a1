import { compareNames } from "#src/services/names.ts";
import type { StatusEntries } from "#protocol/host/git.ts";
import { decoded } from "#protocol/values.ts";
import {
  indexLetter,
  isStaged,
  isUnmerged,
  isUnstaged,
  isUntracked,
  type StatusLetter,
} from "./fileStatus.ts";

/** A file that isn't as the last commit has it. */
export interface GitChangeFile {
  /** The file's path below the root. */
  path: string;
  status: StatusLetter;
  staged: boolean;
  unstaged: boolean;
  partiallyStaged: boolean;
  /** Lines. Nobody has counted those of a file that git doesn't know yet. */
  added: number;
  deleted: number;
  untracked: boolean;
  conflict: boolean;
  /** The file's former name. */
  from?: string;
  /** Whether this is no file, but another repository within this one. */
  isRepository?: true;
}

export interface GitChangeGroup {
  /** The folder at the top with a slash, or "·" for what lies beside these. */
  key: string;
  files: GitChangeFile[];
  added: number;
  deleted: number;
  allStaged: boolean;
  noneStaged: boolean;
}

export interface LineCounts {
  added: number;
  deleted: number;
}

/** Reads `git diff --numstat`: changed lines by path. */
export function parseNumstat(text: string): Map<string, LineCounts> {
  const counts = new Map<string, LineCounts>();
  for (const line of text.split("\n")) {
    const [added, deleted, ...rest] = line.split("\t");
    if (deleted === undefined || rest.length === 0) continue;
    const path = rest.join("\t");
    const lines = { added: Number(added) || 0, deleted: Number(deleted) || 0 };
    counts.set(newPathOf(path), lines);
    // an arrow may also belong to a name
    if (path.includes(" => ") && !path.includes("{")) counts.set(path, lines);
  }
  return counts;
}

/** "src/{old => new}/file" and "old => new" name a renamed file by both of its paths. */
function newPathOf(path: string): string {
  const braces = /^(.*)\{(.*) => (.*)\}(.*)$/s.exec(path);
  if (braces) return `${braces[1]}${braces[3]}${braces[4]}`.replace(/\/{2,}/g, "/");
  return unquoted(path.slice(path.indexOf(" => ") < 0 ? 0 : path.indexOf(" => ") + 4));
}

/** A file's name as git means it: names with line ends, tabs or quotes are written as C does. */
export function unquoted(name: string): string {
  if (!/^".*"$/s.test(name)) return name;
  const bytes = name
    .slice(1, -1)
    .replace(/\\([0-7]{3}|.)/g, (_, escape: string) =>
      escape.length === 3
        ? `%${parseInt(escape, 8).toString(16).padStart(2, "0")}`
        : (ESCAPES[escape] ?? escape),
    );
  return /%[0-9a-f]{2}/.test(bytes) ? decoded(bytes) : bytes;
}

const ESCAPES: Record<string, string> = { n: "\n", t: "\t", r: "\r", a: "\x07", b: "\b", v: "\v", f: "\f" };

/** The changed files, sorted by path. */
export function buildGitChangeFiles(
  entries: StatusEntries,
  head: ReadonlyMap<string, LineCounts>,
  worktree: ReadonlyMap<string, LineCounts>,
): GitChangeFile[] {
  return Object.entries(entries)
    .map(([path, entry]): GitChangeFile => {
      const [staged, unstaged] = [isStaged(entry), isUnstaged(entry)];
      return {
        path,
        status: indexLetter(entry),
        staged,
        unstaged,
        partiallyStaged: staged && unstaged,
        ...(head.get(path) ?? worktree.get(path) ?? { added: 0, deleted: 0 }),
        untracked: isUntracked(entry),
        conflict: isUnmerged(entry),
        ...(entry.from && { from: entry.from }),
        ...(entry.isRepository && { isRepository: true }),
      };
    })
    .toSorted((one, other) => compareNames(one.path, other.path));
}

/** Changed files by the folder at the top, the fullest one first. */
export function groupGitChangeFiles(files: readonly GitChangeFile[]): GitChangeGroup[] {
  // another repository within this one is a single entry, which ends with a slash
  const groups = Map.groupBy(files, ({ path }) => /^[^/]*\/(?=.)/s.exec(path)?.[0] ?? AT_THE_TOP);
  return [...groups]
    .map(([key, own]) => ({
      key,
      files: own,
      added: own.reduce((sum, { added }) => sum + added, 0),
      deleted: own.reduce((sum, { deleted }) => sum + deleted, 0),
      allStaged: own.every(({ staged, partiallyStaged }) => staged && !partiallyStaged),
      noneStaged: own.every(({ staged }) => !staged),
    }))
    .toSorted((one, other) => other.files.length - one.files.length);
}

export const AT_THE_TOP = "·";
