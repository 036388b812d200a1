/*
 * Changes a repository on request: stages, unstages, discards and stashes files, switches
 * branches, and adds or removes worktrees. The exported functions do their work inside `git.act`,
 * whose callback gets `act` for commands that change something, while `git.look` and `readStatus`
 * gather what has to be known first. The file operations narrow the asked paths through `choose`
 * to entries of git's status, and hand those exact names to `onPaths`. Refusals come before the
 * git command that would make the change. Discarding, switching and stashing pass the touched
 * paths to `written` once git is done.
 */
import { existsSync } from "node:fs";
import { basename, dirname, isAbsolute, join } from "node:path";
import type { CheckoutBranchRequest, CreateWorktreeRequest, PathsTaken } from "#protocol/host/git.ts";
import { lines, text } from "../checkpoints/git.ts";
import { REMADE_FOLDERS } from "../checkpoints/repository.ts";
import { toBytes } from "../core/diskNames.ts";
import { errorCode, HostFailure } from "../core/failure.ts";
import { isInside, realPath } from "../core/files.ts";
import { trashAt } from "../files/trash.ts";
import { written } from "../files/written.ts";
import { readGitFile } from "./locate.ts";
import { listWorktrees } from "./revisions.ts";
import type { Act, GitRunner, OpenedRepository } from "./run.ts";
import { readState, readStatus, type StatusEntry } from "./status.ts";

/** No file's name counts as a pattern. Git's own calls need patterns, so that this can't hold for all commands. */
const onPaths = (act: Act, [command = "", ...options]: string[], paths: readonly string[]) =>
  act(
    ["--literal-pathspecs", command, ...options, "--pathspec-from-file=-", "--pathspec-file-nul"],
    toBytes(paths.join("\0")),
  );

export const stage = (git: GitRunner, repository: OpenedRepository, paths: readonly string[]) =>
  git.act(repository, async (act): Promise<PathsTaken> => {
    // In an entry `x` is the staged side and `y` the side of the working tree; a blank `y` leaves
    // nothing to stage.
    const chosen = (await choose(git, repository, paths)).filter(({ y }) => y !== " ");
    if (chosen.length === 0) return NONE_SKIPPED;
    const names = chosen.map(({ path }) => path);
    // `--ignore-errors` lets git go on past a file it can't add, yet it still fails at the end.
    // The error is therefore kept as a value until the status shows what was left over.
    const error = await onPaths(act, ["add", "--all", "--ignore-errors"], names).then(
      () => null,
      (reason: unknown) => reason,
    );
    if (!error) return NONE_SKIPPED;
    // what can't be read stays as it is; the others are staged
    const skippedPaths = (await choose(git, repository, names))
      .filter(({ y }) => y !== " ")
      .map(({ path }) => path);
    // Only a part left over counts as a partial success: of three names with one still unstaged,
    // the answer is a count of 1. With none left the error was about something else, and with all
    // left nothing was staged, so both throw.
    if (skippedPaths.length === 0 || skippedPaths.length === names.length) throw error;
    return { skippedCount: skippedPaths.length, skippedPaths };
  });

export const unstage = (git: GitRunner, repository: OpenedRepository, paths: readonly string[]) =>
  git.act(repository, async (act): Promise<PathsTaken> => {
    const chosen = (await choose(git, repository, paths)).filter(({ x }) => x !== " " && x !== "?");
    // A rename is two changes in the index. With the new name alone, the removal of the old one
    // would stay staged.
    const names = chosen.flatMap(({ path, from }) => (from ? [path, from] : [path]));
    // Without a path to limit it, `git reset` would unstage everything, so an empty choice must
    // not get this far.
    if (names.length > 0) await onPaths(act, ["reset"], names);
    return NONE_SKIPPED;
  });

/**
 * Takes back changes that aren't staged: the files go into the system's trash first, and what is staged takes their
 * place.
 */
export const discard = (git: GitRunner, repository: OpenedRepository, paths: readonly string[]) =>
  git.act(repository, async (act): Promise<PathsTaken> => {
    const found = (await choose(git, repository, paths)).filter(({ y }) => y !== " ");
    // One conflict among the chosen files refuses the whole request, before any file has been
    // moved.
    if (found.some(({ isUnmerged }) => isUnmerged))
      throw new HostFailure("MERGE_CONFLICT", "A file with a conflict has no staged state to go back to.");
    // with work of their own
    const skippedPaths = found.filter(({ isRepository }) => isRepository).map(({ path }) => path);
    const chosen = found.filter(({ isRepository }) => !isRepository);
    // Tells whether the index has content to put back. An untracked file has none, and one with
    // `y` as "A" is there only by name; both just go into the trash.
    const isTracked = ({ x, y }: StatusEntry) => x !== "?" && y !== "A";
    // nothing goes into the trash for nothing
    if (chosen.some(isTracked) && existsSync(join(repository.gitFolder, "index.lock")))
      throw new HostFailure("GIT_BUSY", "Another git process seems to be running in this repository.");
    const gone: StatusEntry[] = [];
    // Kept until the files already moved are restored. If the second of three can't be moved, the
    // first is put back from the index, the other two stay untouched, and then this is thrown.
    let failure: unknown;
    for (const entry of chosen) {
      try {
        // A deleted file has nothing to move, but still joins `gone` so that it is restored.
        if (entry.y !== "D")
          await trashAt({ root: repository.root, path: join(repository.root, entry.path) });
        gone.push(entry);
      } catch (error) {
        failure = error;
        break;
      }
    }
    // also where one couldn't go: those before it mustn't be missing
    const tracked = gone.filter(isTracked).map(({ path }) => path);
    if (tracked.length > 0) await onPaths(act, ["restore", "--worktree"], tracked);
    written(
      repository.root,
      gone.map(({ path }) => path),
    );
    if (failure) throw failure;
    return { skippedCount: skippedPaths.length, skippedPaths };
  });

const NONE_SKIPPED: PathsTaken = { skippedCount: 0, skippedPaths: [] };

/** All that changed at or below the paths. Conflicts are settled only by name. */
async function choose(
  git: GitRunner,
  repository: OpenedRepository,
  paths: readonly string[],
): Promise<StatusEntry[]> {
  // A slash at the end is dropped here and from the entries below, so that `src/` and `src` name
  // the same thing.
  const named = new Set(paths.map((path) => path.replace(/\/$/, "")));
  // An empty path or a dot stands for the root, which `foldersAbove` never lists.
  const isAll = named.has("") || named.has(".");
  const { entries } = await readStatus(git, repository);
  return entries.filter(({ path, isUnmerged }) => {
    if (named.has(path.replace(/\/$/, ""))) return true;
    // An entry that ends in a slash is a whole folder to git's status; like a conflict, it is
    // taken only when named itself, not through a folder above it.
    if (isUnmerged || path.endsWith("/")) return false;
    return isAll || foldersAbove(path).some((folder) => named.has(folder));
  });
}

/**
 * For `src/a/b.ts` these are `src` and `src/a`. A file at the root has none.
 */
function foldersAbove(path: string): string[] {
  const steps = path.split("/").slice(0, -1);
  return steps.map((_, at) => steps.slice(0, at + 1).join("/"));
}

export const checkoutBranch = (
  git: GitRunner,
  repository: OpenedRepository,
  { branch, create = false, startPoint, allowDirty = false }: CheckoutBranchRequest,
) =>
  git.act(repository, async (act) => {
    // The answer is used from here on, not the request: `@{-1}` becomes the name of the branch it
    // stands for, which the comparison after a failed switch relies on.
    const name = await checkName(git, repository, branch);
    // an agent may have written since the page has looked
    if (!create && !allowDirty && (await readStatus(git, repository)).entries.some(({ x }) => x !== "?"))
      throw new HostFailure("WORKING_TREE_DIRTY", "The working tree has uncommitted changes.");
    const start = startPoint ? [await findCommit(git, repository, startPoint)] : [];
    // Has to be read before the switch, as the files to report are the difference between the two
    // commits.
    const before = await findHead(git, repository);
    // A new branch doesn't get its start as upstream. Without `create`, a name known only from a
    // remote fails instead of quietly becoming a new local branch.
    const how = create ? ["--no-track", "--create"] : ["--no-guess"];
    await act(["switch", ...how, name, ...start]).catch(async (error) => {
      // a hook that fails afterwards changes nothing about it
      const isOnIt = (await readStatus(git, repository)).meta.branch === name;
      // A failure is passed over only if it has no code of its own and the branch is now the
      // current one.
      if (errorCode(error) !== "GENERIC" || !isOnIt) throw error;
    });
    const after = await findHead(git, repository);
    // Without a commit on both sides, or with the same one, there is no difference to ask for.
    if (!before || !after || before === after) return;
    const { output } = await git.look(repository, ["diff-tree", "-r", "--name-only", "-z", before, after]);
    // `diff-tree` names paths from the top of the working tree, hence `top` here and not `root`.
    written(repository.top, lines(output));
  });

/** The newest commit; nothing before the first one. */
const findHead = (git: GitRunner, repository: OpenedRepository) =>
  findCommit(git, repository, "HEAD").catch(() => null);

/**
 * `^{commit}` follows an annotated tag to its commit and fails for what leads to none. The answer
 * is a full hash, which can't be mistaken for an option later on.
 */
const findCommit = async (git: GitRunner, repository: OpenedRepository, name: string): Promise<string> =>
  text(
    (await git.look(repository, ["rev-parse", "--verify", "--end-of-options", `${name}^{commit}`])).output,
  );

/** The branch's full name; what could be taken for an option is none. */
const checkName = async (git: GitRunner, repository: OpenedRepository, name: string): Promise<string> =>
  text((await git.look(repository, ["check-ref-format", "--branch", name])).output);

export const stash = (
  git: GitRunner,
  repository: OpenedRepository,
  { message, includeUntracked = false }: { message: string; includeUntracked?: boolean },
) =>
  git.act(repository, async (act) => {
    // Read before stashing, since afterwards these changes no longer show; the list is needed
    // again for `written`.
    const { entries } = await readStatus(git, repository);
    if (entries.some(({ isUnmerged }) => isUnmerged))
      throw new HostFailure("MERGE_CONFLICT", "Files with conflicts can't be put away.");
    // git would forget it without a word, and with it which branch was merged
    if (["merge", "cherry-pick", "revert"].includes(await readState(git, repository)))
      throw new HostFailure("UNFINISHED_MERGE", "What was begun here has to be committed or given up first.");
    // git can't put away files of which it knows only the name
    const announced = entries.filter(({ x, y }) => x === " " && y === "A").map(({ path }) => path);
    // After this they are plain untracked files, so they go into the stash only with
    // `includeUntracked`.
    if (announced.length > 0) await onPaths(act, ["reset"], announced);
    await act([
      "stash",
      "push",
      ...(includeUntracked ? ["--include-untracked"] : []),
      `--message=${message}`,
    ]);
    written(
      repository.root,
      entries.map(({ path }) => path),
    );
  });

/** Makes a worktree, and answers its folder, without links in the path. */
export const createWorktree = (
  git: GitRunner,
  repository: OpenedRepository,
  { path, branch, createBranch = false, baseBranch }: CreateWorktreeRequest,
) =>
  git.act(repository, async (act) => {
    if (!isAbsolute(path)) throw new HostFailure("INVALID_PATH", "This is no whole path.");
    // Resolved first, so that a link can't hide that the folder lies within `history`, and so that
    // it compares equal to the listed path below.
    const folder = await realPath(path);
    if (isInside(repository.history, folder))
      throw new HostFailure("INVALID_PATH", "Nothing can be checked out into git's own folder.");
    const name = branch ? await checkName(git, repository, branch) : null;
    const base = baseBranch ? await findCommit(git, repository, baseBranch) : "HEAD";
    // Three forms: no branch gives a detached tree at `base`, a new branch starts at `base`, and
    // an existing one is checked out where it stands.
    const what =
      name === null
        ? ["--detach", folder, base]
        : createBranch
          ? ["--no-track", "-b", name, folder, base]
          : [folder, name];
    // Must be asked before the attempt, because afterwards a branch that git has just made looks
    // like one that was there. `refs/heads/` keeps a tag of the same name from counting.
    const known = name && (await findCommit(git, repository, `refs/heads/${name}`).catch(() => null));
    await act(["worktree", "add", ...what]).catch(async (error) => {
      // Git can fail after the worktree is made, for example in a hook; the list decides whether
      // it exists.
      const isThere = (await listWorktrees(git, repository)).some((worktree) => worktree.path === folder);
      if (errorCode(error) === "GENERIC" && isThere) return;
      // git makes the branch first, whose name would then be taken at the next try
      if (name && createBranch && !known)
        await act(["branch", "--delete", "--force", name]).catch(() => undefined);
      throw error;
    });
    return folder;
  });

/** Never one with changes in it. What git ignores there goes into the trash with the folder, as far as there is one. */
export const removeWorktree = (git: GitRunner, repository: OpenedRepository, path: string) =>
  git.act(repository, async (act) => {
    const folder = await realPath(path);
    const worktrees = await listWorktrees(git, repository);
    // Both sides are resolved, so links in either path don't matter. The positions match
    // `worktrees`, and a folder not found gives -1, hence `undefined`.
    const real = await Promise.all(worktrees.map((worktree) => realPath(worktree.path)));
    const worktree = worktrees[real.indexOf(folder)];
    if (!worktree)
      throw new HostFailure("WORKTREE_NOT_FOUND", "This is not a working tree of the repository.");
    if (worktree.isMain) throw new HostFailure("MAIN_WORKTREE", "This is a main working tree.");
    if (worktree.isLocked) throw new HostFailure("WORKTREE_LOCKED", "The working tree is locked.");
    if (existsSync(folder)) await trashWorktree(git, repository, folder);
    // Once the folder is in the trash, this clears only git's record of it; if it is still there,
    // git deletes it. The path is given as git lists it, not resolved.
    await act(["worktree", "remove", worktree.path]);
    return folder;
  });

/**
 * Returns when the folder is in the trash or may be deleted by git, and throws otherwise.
 */
async function trashWorktree(git: GitRunner, repository: OpenedRepository, folder: string) {
  // The record alone doesn't prove what lies in the folder now: its git file must lead into this
  // repository's `history`, or another one's files could be removed.
  const gitFolder = await readGitFile(folder);
  if (!gitFolder || !isInside(repository.history, gitFolder))
    throw new HostFailure("WORKTREE_NOT_FOUND", "This is not a working tree of the repository.");
  // The same repository seen from the worktree, so that the status and the ignored files are read
  // there.
  const there = { ...repository, root: folder, top: folder, prefix: "", gitFolder };
  const { entries } = await readStatus(git, there);
  if (entries.length > 0)
    throw new HostFailure(
      "WORKTREE_REMOVE_BLOCKED",
      "The working tree contains modified or untracked files.",
    );
  // A failed move isn't reported; it leads to the stricter check below.
  const isKept = await trashAt({ root: dirname(folder), path: folder }).then(
    () => true,
    () => false,
  );
  if (isKept) return;
  // `--directory` gives a wholly ignored folder as one entry, such as `web/out/`, whose `basename`
  // is `out`; that is what the list of folders is compared with.
  const { output } = await git.look(there, [
    "ls-files",
    "--others",
    "--ignored",
    "--exclude-standard",
    "--directory",
    "-z",
  ]);
  // git would delete these for good
  if (lines(output).some((path) => !REMADE_FOLDERS.includes(basename(path))))
    throw new HostFailure(
      "WORKTREE_REMOVE_BLOCKED",
      "The working tree contains ignored files, and there is no trash.",
    );
}
