/*
 * Keeps snapshots of a working folder as commits in a git repository of its own, whose place below
 * `root` follows from a hash of the folder's real path. The operations go through `on`, which
 * waits for the repository's turn, opens it and hands the task a git bound to it. Most of
 * `contents` goes through `beside`, which queues only while the repository has yet to be made.
 * Checkpoints form one chain under a single ref, each with its policy as JSON in the commit
 * message, which listing parses back.
 */
import { createHash } from "node:crypto";
import { readdir, realpath, rename, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import type {
  CheckpointCommit,
  CheckpointFileSummary,
  CheckpointOperations,
  CheckpointPolicy,
} from "#protocol/host/checkpoint.ts";
import { attempt, errorCode } from "../core/failure.ts";
import { createQueues } from "../core/queue.ts";
import {
  compareStates,
  type FileChange,
  keepFiles,
  keepText,
  type KeptFiles,
  readBlobs,
  sizesOf,
  summarizeChanges,
} from "./contents.ts";
import { readDifferences, summarizeDifferences } from "./differences.ts";
import { createGit, type Git, type GitFolders, lines, text } from "./git.ts";
import { openRepository } from "./repository.ts";
import { restore } from "./restore.ts";
import { takeSnapshot, takeSnapshotOf } from "./snapshot.ts";
import { rememberUnheld, tidyUnheld } from "./unheld.ts";

const HISTORY = "refs/heads/checkpoints";
/**
 * Counts as the state before the first checkpoint, both when `commit` looks for changes and when
 * `comparedStates` finds no parent.
 */
const EMPTY_STATE = "4b825dc642cb6eb9a060e54bf8d69288fbee4904";
const DEFAULT_LIST_LENGTH = 100;
/** States that no checkpoint names, such as the one before a turn, stay readable for so long. */
const KEEP_LOOSE_STATES = "90.days.ago";

export interface Checkpoints extends CheckpointOperations {
  contents: Contents;
}

/** Single files in a folder's repository, for the host alone. These fail where the operations answer a failure. */
export interface Contents {
  /** The folder as it is. */
  take(folder: string): Promise<{ state: string; leftOut: string[] }>;
  compare(folder: string, from: string, to: string): Promise<FileChange[]>;
  keep(folder: string, paths: readonly string[]): Promise<KeptFiles>;
  /** Keeps a text that a file shall get. */
  keepText(folder: string, text: string): Promise<unknown>;
  sizes(folder: string, blobs: readonly string[]): Promise<Map<string, number>>;
  read(folder: string, blobs: readonly string[]): Promise<Map<string, Buffer>>;
  summarize(folder: string, changes: readonly FileChange[]): Promise<CheckpointFileSummary[]>;
  /**
   * Takes along what was kept of a folder that has moved, and answers how to undo that. Null where its new place has
   * states of its own.
   */
  follow(from: string, to: string): Promise<(() => Promise<void>) | null>;
}

/**
 * Snapshots of working folders, in repositories of our own below `root`: the user's own repositories are
 * neither read nor changed. One folder does one thing at a time.
 */
export function createCheckpoints(root: string, dataDir: string): Checkpoints {
  // Keyed by repository path, so two paths that lead to the same real folder share one queue.
  const enqueue = createQueues();

  /** Runs a task on the folder's repository. */
  const on = <Result extends object>(folder: string, task: (git: Git, at: GitFolders) => Promise<Result>) =>
    attempt(async () => {
      const at = await locate(folder);
      return enqueue(at.repository, async () => task(await openRepository(at), at));
    });

  /** Runs a task outside of the folder's queue: what is written once and never changed needs no turn. */
  async function beside<Result>(folder: string, task: (at: GitFolders) => Promise<Result>): Promise<Result> {
    const at = await locate(folder);
    // HEAD tells whether the repository was made. Making it belongs in the queue, because
    // `openRepository` also deletes a leftover index.lock, which must not belong to a running
    // task.
    const isThere = await stat(join(at.repository, "HEAD")).catch(() => null);
    if (!isThere) await enqueue(at.repository, () => openRepository(at));
    return task(at);
  }

  async function locate(folder: string): Promise<GitFolders> {
    // Links are resolved first, otherwise one folder reached by two paths would get two histories.
    // Fails when the folder does not exist.
    const real = await realpath(folder);
    return {
      folder: real,
      ownData: await realpath(dataDir),
      repository: repositoryOf(real),
    };
  }

  function repositoryOf(realFolder: string): string {
    // The name must stay the same for the same path: another hash or length would leave the
    // existing repositories unfound.
    return join(root, createHash("sha256").update(realFolder).digest("hex").slice(0, 32));
  }

  return {
    init: (folder) => on(folder, async () => ({})),
    commit: (folder, policy) => on(folder, (git, at) => commit(git, at, policy)),
    writeTree: (folder, paths) =>
      on(folder, async (git, at) => {
        // An empty list of paths still counts as given; only a missing one takes the whole folder.
        const snapshot = await (paths ? takeSnapshotOf(at, paths) : takeSnapshot(git, at));
        if (!paths) await rememberUnheld(git, at, snapshot.state, snapshot);
        return { treeHash: snapshot.state, leftOut: [...snapshot.tooLarge, ...snapshot.unreadable] };
      }),

    initial: (folder) =>
      on(folder, async (git, at) => {
        // Each commit gets at most one parent, so the one without any is the first of the chain.
        // Asking again answers that one instead of making another.
        const first = (await readHistory(git, ["--max-parents=0"]))[0];
        return first ? { commitHash: first.hash } : commit(git, at, { kind: "initial", allowEmpty: true });
      }),

    restore: (folder, commitHash, paths) =>
      on(folder, (git, at) => restore(git, at, checkHash(commitHash), paths)),

    diff: (folder, commitHash, baselineHash) =>
      on(folder, async (git) => {
        const [from, to] = await comparedStates(git, commitHash, baselineHash);
        return { diffs: await readDifferences(git, from, to) };
      }),

    diffSummary: (folder, commitHash, baselineHash) =>
      on(folder, async (git) => {
        const [from, to] = await comparedStates(git, commitHash, baselineHash);
        const files = await summarizeDifferences(git, from, to);
        const sum = (side: "insertions" | "deletions") =>
          files.reduce((total, file) => total + file[side], 0);
        return {
          summary: { changed: files.length, insertions: sum("insertions"), deletions: sum("deletions") },
          files,
        };
      }),

    listCommits: (folder, { limit = DEFAULT_LIST_LENGTH, includeHidden = false } = {}) =>
      on(folder, async (git) => {
        const commits = await readHistory(git);
        // Only an explicit false hides a checkpoint. Filtering comes before the cut, so with a
        // limit of 2 and the order shown, hidden, shown, both shown ones are answered.
        const shown = commits.filter(({ policy }) => includeHidden || policy.visibleInHistory !== false);
        return { commits: shown.slice(0, limit) };
      }),

    gc: (folder) =>
      on(folder, async (git, at) => {
        // The repository's settings turn git's automatic cleaning off, so loose states stay until
        // this runs. Whatever the checkpoint ref reaches is kept at any age.
        await git(["gc", "--quiet", `--prune=${KEEP_LOOSE_STATES}`]);
        await tidyUnheld(git, at);
        return {};
      }),

    destroy: (folder) =>
      on(folder, async (_git, { repository }) => {
        await rm(repository, { recursive: true, force: true });
        return {};
      }),

    contents: {
      async take(folder) {
        const at = await locate(folder);
        return enqueue(at.repository, async () => {
          const { state, tooLarge, unreadable } = await takeSnapshot(await openRepository(at), at);
          return { state, leftOut: [...tooLarge, ...unreadable] };
        });
      },
      compare: (folder, from, to) => beside(folder, (at) => compareStates(createGit(at), from, to)),
      keep: (folder, paths) => beside(folder, (at) => keepFiles(at, paths)),
      keepText: (folder, content) => beside(folder, (at) => keepText(createGit(at), content)),
      sizes: (folder, blobs) => beside(folder, (at) => sizesOf(createGit(at), blobs)),
      read: (folder, blobs) => beside(folder, (at) => readBlobs(createGit(at), blobs)),
      summarize: (folder, changes) => beside(folder, (at) => summarizeChanges(at, changes)),
      async follow(from, to) {
        // Only the new place can be resolved, since the folder has left the old one. `from` must
        // therefore be the real path it had, or its hash names another repository.
        const { repository } = await locate(to);
        return enqueue(repository, () =>
          rename(repositoryOf(from), repository).then(
            () => () => enqueue(repository, () => rename(repository, repositoryOf(from))),
            // gone already, with another conversation or person
            (error) => (errorCode(error) === "ENOENT" ? async () => undefined : null),
          ),
        );
      },
    },

    diskUsage: (folder) => on(folder, async (_git, { repository }) => ({ bytes: await sizeOf(repository) })),
  };
}

/**
 * Answers an empty object, without a commit, when the folder equals the last checkpoint and the
 * policy does not allow empty ones. An empty folder without history is such a case too, which is
 * why `initial` sets `allowEmpty`.
 */
async function commit(git: Git, at: GitFolders, policy: CheckpointPolicy): Promise<{ commitHash?: string }> {
  const parent = await resolveState(git, HISTORY);
  const snapshot = await takeSnapshot(git, at);
  // A snapshot is named by its tree, so the parent commit has to be peeled to its tree before the
  // two can be compared.
  const before = parent && (await resolveState(git, `${parent}^{tree}`));
  if (!policy.allowEmpty && snapshot.state === (before ?? EMPTY_STATE)) return {};

  const parents = parent ? ["-p", parent] : [];
  const commitHash = text(await git(["commit-tree", snapshot.state, ...parents], JSON.stringify(policy)));
  // The ref moves only once the commit exists. If an earlier step fails, the history still ends at
  // the old parent.
  await git(["update-ref", HISTORY, commitHash]);
  await rememberUnheld(git, at, commitHash, snapshot);
  return { commitHash };
}

/** The kept states, newest first. */
async function readHistory(git: Git, options: string[] = []): Promise<CheckpointCommit[]> {
  if (!(await resolveState(git, HISTORY))) return [];
  // The separator between commits is a NUL, as a message may hold line breaks. The closing "--"
  // makes git read the ref as a revision, not as a path.
  const records = lines(await git(["log", "-z", "--format=%H %ct %B", ...options, HISTORY, "--"]));
  return records.map((record) => {
    // A record reads like `<hash> 1700000000 {"kind":"initial"}`. The JSON may hold spaces itself,
    // so the remaining pieces are joined again; the seconds become 1700000000000 milliseconds.
    const [hash = "", seconds, ...policy] = record.split(" ");
    return {
      hash,
      timestamp: Number(seconds) * 1000,
      policy: JSON.parse(policy.join(" ")) as CheckpointPolicy,
    };
  });
}

/**
 * Answers the older side first. Without a baseline that is the checkpoint's parent, and for the
 * first checkpoint the empty state, so all its files show as added.
 */
async function comparedStates(
  git: Git,
  commitHash: string,
  baselineHash?: string,
): Promise<[string, string]> {
  const to = checkHash(commitHash);
  if (baselineHash) return [checkHash(baselineHash), to];
  return [(await resolveState(git, `${to}^`)) ?? EMPTY_STATE, to];
}

/**
 * Undefined whenever git fails, so a missing ref or parent is an ordinary answer here and not an
 * error.
 */
async function resolveState(git: Git, name: string): Promise<string | undefined> {
  return git(["rev-parse", "--verify", "--quiet", name]).then(text, () => undefined);
}

/** Whatever else stands here, git would read as an option or another name. */
function checkHash(hash: string): string {
  if (/^[0-9a-f]{40,64}$/.test(hash)) return hash;
  throw new Error("That is not the hash of a checkpoint.");
}

/**
 * Adds up the lengths of regular files at any depth; links and folders count nothing. A file that
 * vanishes between listing and measuring counts as 0, but a missing folder makes the call fail.
 */
export async function sizeOf(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  const sizes = await Promise.all(
    files.map(
      async ({ parentPath, name }) => (await stat(join(parentPath, name)).catch(() => null))?.size ?? 0,
    ),
  );
  return sizes.reduce((total, size) => total + size, 0);
}
