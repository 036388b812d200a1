/*
 * Reads a file's content at HEAD, in the index or at a commit, and lists branches, worktrees and
 * commits, with `git.look` running every command. The content readers meet in `readAt`, which
 * turns git's complaints about an absent file into a result and lets other failures through. The
 * listings ask git for NUL-separated output, as names and paths may hold spaces or line breaks;
 * `fields` cuts that of branches and commits into rows, while worktrees come as blocks with their
 * own parser.
 */
import type { FileAtCommitRequest, GitBranch, GitCommit, GitWorktree } from "#protocol/host/git.ts";
import { HostFailure, messageOf } from "../core/failure.ts";
import { realPath } from "../core/files.ts";
import { decodeText } from "#protocol/decodeText.ts";
import type { GitRunner, OpenedRepository } from "./run.ts";

const MAX_FILE_BYTES = 2 * 1024 * 1024;
const COMMITS_AT_ONCE = 100;

/**
 * `content` is "" under either flag, so only the flags tell a missing or binary file from an empty
 * one.
 */
export interface ContentAt {
  content: string;
  isMissing?: true;
  isBinary?: true;
}

export const readAtHead = (git: GitRunner, repository: OpenedRepository, path: string) =>
  readAt(git, repository, "HEAD^{tree}", path);

/** The staged state of a file, or our side of it before the merge when it has a conflict. */
export async function readStaged(git: GitRunner, repository: OpenedRepository, path: string) {
  // A file in conflict has no stage 0, only stages 1 to 3, so the miss leads on to stage 2, our
  // side. A file with neither stays missing.
  const staged = await readAt(git, repository, ":0", path);
  return staged.isMissing ? readAt(git, repository, ":2", path) : staged;
}

export async function readAtCommit(
  git: GitRunner,
  repository: OpenedRepository,
  { filePath, commitHash, parent = false }: FileAtCommitRequest,
): Promise<ContentAt> {
  // Only hexadecimal digits pass, so options and expressions such as "HEAD~1" never reach git as a
  // revision.
  if (!/^[0-9a-f]{4,64}$/i.test(commitHash)) throw new HostFailure("INVALID_COMMIT", "This names no commit.");
  const read = (revision: string) => readAt(git, repository, `${revision}^{tree}`, filePath);
  if (!parent) return read(commitHash);
  // A first commit and an unknown one fail alike here. The `rev-parse` below fails for the unknown
  // one, and that error goes to the caller instead of an empty file.
  return read(`${commitHash}^`).catch(async (error) => {
    // the first commit has none
    await git.look(repository, ["rev-parse", "--verify", "--quiet", `${commitHash}^{tree}`]);
    if (!NO_SUCH_STATE.test(messageOf(error))) throw error;
    return MISSING;
  });
}

const MISSING: ContentAt = { content: "", isMissing: true };
/**
 * These match git's English words, which hold because the runner sets LC_MESSAGES to "C".
 */
const NO_SUCH_FILE = /does not exist|exists on disk, but not in|but not at stage/;
const NO_SUCH_STATE = /invalid object name/;

async function readAt(
  git: GitRunner,
  repository: OpenedRepository,
  state: string,
  path: string,
): Promise<ContentAt> {
  // Only whole ".." segments are refused: "a/../b" fails, "a..b" passes.
  if (path.startsWith("/") || path.split("/").includes(".."))
    throw new HostFailure("INVALID_PATH", "The file lies outside of the folder.");
  try {
    // "./" makes git resolve the path from the working directory, `repository.root`, instead of
    // the top of the tree.
    const args = ["cat-file", "blob", `${state}:./${path}`];
    const { output, isCut } = await git.look(repository, args, { maxBytes: MAX_FILE_BYTES });
    if (isCut) throw new HostFailure("TOO_LARGE", "file content exceeds preview limit");
    const content = decodeText(output)?.text;
    return content === undefined ? { content: "", isBinary: true } : { content };
  } catch (error) {
    // Before the first commit HEAD names nothing, so each file counts as missing. For other states
    // the error must stay, as `readAtCommit` tells its cases apart by it.
    const isNew = state.startsWith("HEAD") && NO_SUCH_STATE.test(messageOf(error));
    if (isNew || NO_SUCH_FILE.test(messageOf(error))) return MISSING;
    throw error;
  }
}

const fields = (output: Buffer, count: number): string[][] => {
  const parts = String(output).split("\0");
  // Rounding down drops the rest after the last NUL: "a\0b\0\n" with a count of 2 gives three
  // parts but one row, and empty output gives none.
  return Array.from({ length: Math.floor(parts.length / count) }, (_, row) =>
    // each row begins after a line's end
    parts
      .slice(row * count, (row + 1) * count)
      .map((part, at) => (at === 0 ? part.replace(/^\n/, "") : part)),
  );
};

export async function listBranches(git: GitRunner, repository: OpenedRepository): Promise<GitBranch[]> {
  const format = ["refname:lstrip=2", "HEAD", "upstream:lstrip=2", "worktreepath"].map(
    (name) => `%(${name})%00`,
  );
  const { output } = await git.look(repository, [
    "for-each-ref",
    "--sort=-committerdate",
    `--format=${format.join("")}`,
    "refs/heads",
  ]);
  return fields(output, format.length).map(([name = "", mark, upstream, worktreePath]) => ({
    name,
    isCurrent: mark === "*",
    upstream: upstream || null,
    ...(worktreePath && { worktreePath }),
  }));
}

/** Where people can work: a repository without files of its own only has the others. */
export async function listWorktrees(git: GitRunner, repository: OpenedRepository): Promise<GitWorktree[]> {
  const list = ["worktree", "list", "--porcelain"];
  const { output } = await git.look(repository, [...list, "-z"]).catch(() =>
    // older versions don't know how to part them safely
    git
      .look(repository, list)
      .then((found) => ({ output: Buffer.from(String(found.output).replaceAll("\n", "\0")) })),
  );
  const blocks = String(output).split("\0\0").filter(Boolean);
  const worktrees = await Promise.all(
    blocks.map(async (block, at) => {
      const words = new Map(
        block.split("\0").map((line): [string, string] => {
          // Only the first space parts name from value, so paths keep theirs; words that stand
          // alone, such as "bare", map to "".
          const end = line.indexOf(" ");
          return end < 0 ? [line, ""] : [line.slice(0, end), line.slice(end + 1)];
        }),
      );
      // The empty array vanishes in `flat()`, while `at` still counts the bare entry, so no later
      // worktree passes for the main one.
      if (words.has("bare")) return [];
      const named = words.get("worktree") ?? "";
      // of a submodule git names the folder with its history
      const path = at === 0 && (await realPath(named)) === repository.gitFolder ? repository.top : named;
      // A detached worktree has no "branch" line and gets null.
      return {
        path,
        branch: words.get("branch")?.replace(/^refs\/heads\//, "") ?? null,
        head: words.get("HEAD") ?? null,
        isMain: at === 0,
        isCurrent: (await realPath(path)) === repository.top,
        isLocked: words.has("locked"),
        isGone: words.has("prunable"),
      };
    }),
  );
  return worktrees.flat();
}

export async function listCommits(
  git: GitRunner,
  repository: OpenedRepository,
  { skip = 0, path }: { skip?: number; path?: string },
): Promise<GitCommit[]> {
  // `log` writes NUL as %x00, where `for-each-ref` above takes %00.
  const format = ["H", "h", "s", "an", "aI", "D", "P"].map((name) => `%${name}%x00`);
  const args = [
    "log",
    "--no-color",
    "--encoding=UTF-8",
    "--decorate=short",
    `--format=tformat:${format.join("")}`,
    `--skip=${Math.max(0, Math.trunc(skip))}`,
    `--max-count=${COMMITS_AT_ONCE}`,
    "--",
    ...(path ? [path] : []),
  ];
  // A repository without commits has an empty history, not a failure.
  const { output } = await git.look(repository, args).catch((error) => {
    if (error instanceof HostFailure && error.code === "HEAD_MISSING") return { output: Buffer.alloc(0) };
    throw error;
  });
  // Decorations such as "HEAD -> main, tag: v1" become "main" and "v1"; a first commit gets an
  // empty list of parents.
  return fields(output, format.length).map(
    ([
      hash = "",
      shortHash = "",
      subject = "",
      authorName = "",
      authoredAt = "",
      refs = "",
      parents = "",
    ]) => ({
      hash,
      shortHash,
      subject,
      authorName,
      authoredAt,
      refs: refs
        .split(", ")
        .filter(Boolean)
        .map((name) => ({ name: name.replace(/^(HEAD -> |tag: )/, "") })),
      parents: parents.split(" ").filter(Boolean),
    }),
  );
}
