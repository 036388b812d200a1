import { join } from "node:path";
import type { GitStatusFile, GitStatusSnapshot } from "#protocol/api/folderQuery.ts";
import type { GitRunner, OpenedRepository } from "./run.ts";
import { DIFFERENCES, readDifferences, readStatus, type StatusEntry } from "./status.ts";

/** How many files show to whoever looks on from afar. */
const MAX_FILES = 100;

export const NO_REPOSITORY: GitStatusSnapshot = {
  is_repo: false,
  is_dirty: false,
  branch: null,
  ahead_count: 0,
  behind_count: 0,
  staged_lines_added: 0,
  staged_lines_removed: 0,
  unstaged_lines_added: 0,
  unstaged_lines_removed: 0,
  files: [],
  total_file_count: 0,
};

/** The status in a few words, for those who don't work here. */
export async function readSnapshot(git: GitRunner, repository: OpenedRepository): Promise<GitStatusSnapshot> {
  const [{ entries, meta }, staged, unstaged] = await Promise.all([
    readStatus(git, repository),
    countLines(git, repository, ["--cached"]),
    countLines(git, repository, []),
  ]);
  const files = entries.flatMap(changesOf);
  return {
    is_repo: true,
    is_dirty: files.length > 0,
    branch: meta.branch,
    ahead_count: meta.ahead,
    behind_count: meta.behind,
    staged_lines_added: sumOf(staged, "lines_added"),
    staged_lines_removed: sumOf(staged, "lines_removed"),
    unstaged_lines_added: sumOf(unstaged, "lines_added"),
    unstaged_lines_removed: sumOf(unstaged, "lines_removed"),
    files: files
      .slice(0, MAX_FILES)
      .map((file) => ({ ...file, ...(file.is_staged ? staged : unstaged).get(file.path) })),
    total_file_count: files.length,
  };
}

/**
 * What has changed in one file that the status names; empty for any other, as a folder would bring all that lies in it.
 * `isClosed` says of a path on this computer that nobody may read it from afar.
 */
export async function readFileDiff(
  git: GitRunner,
  repository: OpenedRepository,
  { file_path, staged }: { file_path: string; staged: boolean },
  isClosed: (path: string) => boolean,
): Promise<string> {
  const { entries } = await readStatus(git, repository);
  const entry = entries.find(({ path }) => path === file_path);
  if (!entry) return "";
  const paths = [entry.path, ...(entry.from ? [entry.from] : [])];
  if (paths.some((path) => isClosed(join(repository.root, path)))) return "";
  return (await readDifferences(git, repository, [...(staged ? ["--cached"] : []), "--", ...paths])).diff;
}

/** The changes of a file in what is staged, and in what isn't. */
function changesOf({ path, x, y, isUnmerged }: StatusEntry): GitStatusFile[] {
  if (isUnmerged) return [{ path, status: "U", is_staged: false }];
  const isStaged = x !== " " && x !== "?";
  return [
    ...(isStaged ? [{ path, status: x, is_staged: true }] : []),
    ...(y !== " " ? [{ path, status: y, is_staged: false }] : []),
  ];
}

type LineCounts = Required<Pick<GitStatusFile, "lines_added" | "lines_removed">>;

async function countLines(
  git: GitRunner,
  repository: OpenedRepository,
  side: readonly string[],
): Promise<Map<string, LineCounts>> {
  const args = [...DIFFERENCES, "--numstat", "-z", ...side];
  const parts = String((await git.look(repository, args, { withIndex: true })).output).split("\0");
  const counts = new Map<string, LineCounts>();
  for (let at = 0; at < parts.length; at++) {
    const [, added, removed, name] = /^(\d+)\t(\d+)\t(.*)$/s.exec(parts[at]!) ?? [];
    if (name === undefined) continue;
    // a renamed file is followed by its old name and its new one
    const path = name || parts[(at += 2)]!;
    counts.set(path, { lines_added: Number(added), lines_removed: Number(removed) });
  }
  return counts;
}

const sumOf = (counts: ReadonlyMap<string, LineCounts>, field: keyof LineCounts) =>
  [...counts.values()].reduce((sum, count) => sum + count[field], 0);
