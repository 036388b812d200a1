/*
 * Answers a page's requests about git, and takes its person's word on programs that a repository
 * would run. A request names a folder, from which `find` gets the repository for the page's owner.
 * Requests that only read go through `look` or `attempt`, those that change something through
 * `act`. When an action meets unknown programs, `act` notes their key in `asked` and sends their
 * list along with the failure. `repositoryPrograms.answer` accepts a word only for what was noted
 * there, after which the page can repeat the action.
 */
import type { FileAtRevision } from "#protocol/host/git.ts";
import type { HostOperations } from "#protocol/host/operations.ts";
import { attempt, HostFailure } from "../core/failure.ts";
import { realPath } from "../core/files.ts";
import type { Grants, Owner } from "../files/grants.ts";
import { checkoutBranch, createWorktree, discard, removeWorktree, stage, stash, unstage } from "./actions.ts";
import { findRepositoryOf } from "./locate.ts";
import type { ProgramAnswers, Programs } from "./programs.ts";
import {
  type ContentAt,
  listBranches,
  listCommits,
  listWorktrees,
  readAtCommit,
  readAtHead,
  readStaged,
} from "./revisions.ts";
import { type GitRunner, type OpenedRepository, UnknownPrograms } from "./run.ts";
import { type createStatusReader, readDifferences } from "./status.ts";

export interface GitSurroundings {
  git: GitRunner;
  answers: ProgramAnswers;
  grants: Grants;
  /**
   * Called anew for each request rather than kept, so the grants are looked up for whoever owns
   * the page at that time.
   */
  ownerOfPage: () => Promise<Owner>;
  readStatus: ReturnType<typeof createStatusReader>;
  /** Whether the agent of a conversation works there. */
  isInUse: (owner: Owner, folder: string) => Promise<boolean>;
}

/** What a page does with the repositories of opened folders, and its person's word about their programs. */
export function createGitOperations(
  around: GitSurroundings,
): Pick<HostOperations, "git" | "repositoryPrograms"> {
  const { git, answers, grants, ownerOfPage, readStatus, isInUse } = around;
  /** The programs that this page was told to ask about, by repository. */
  const asked = new Map<string, string>();

  // Throws where there is no repository, so callers get either a usable one or a failure. The
  // account goes along because answers about programs are remembered by account.
  async function find(root: string): Promise<OpenedRepository> {
    const owner = await ownerOfPage();
    const repository = await findRepositoryOf(grants, owner, root);
    if (!repository) throw new HostFailure("INVALID_REPOSITORY", "not a git repository");
    return { ...repository, accountId: owner.accountId };
  }

  // `find` runs inside `attempt`, so a closed folder or a missing repository becomes a failed
  // answer just like an error in the work itself.
  const look = <Result extends object>(
    root: string,
    work: (repository: OpenedRepository) => Promise<Result>,
  ) => attempt(async () => work(await find(root)));

  async function act<Result extends object | void>(
    root: string,
    work: (repository: OpenedRepository) => Promise<Result>,
  ) {
    // Set from within the work and read once `attempt` has turned the error into an answer.
    let programs: Programs | undefined;
    const outcome = await attempt(async () => {
      const repository = await find(root);
      const result = await work(repository).catch((error) => {
        if (error instanceof UnknownPrograms) {
          programs = error.programs;
          // Noted by history, so that working trees which share one also share the question. A
          // later question about the same history takes the place of the earlier.
          asked.set(repository.history, programs.key);
        }
        // Thrown on, so that the action still counts as failed; only the list of programs was
        // taken from the error.
        throw error;
      });
      // Actions without a result give an empty object, and so a bare success.
      return result ?? ({} as Exclude<Result, void>);
    });
    return outcome.success || !programs ? outcome : { ...outcome, unknownPrograms: programs.list };
  }

  return {
    git: {
      async isGitRepo(folder) {
        const found = await attempt(async () => ({
          isRepo: (await findRepositoryOf(grants, await ownerOfPage(), folder)) !== null,
        }));
        // Here the reason is left out: a folder that can't be looked at is reported with `isRepo:
        // false` as well.
        return found.success ? found : { success: false, isRepo: false };
      },
      // Doesn't use `look`, since `find` would make a failure of a folder without a repository.
      // Here that is a regular answer, and only a closed or missing folder fails.
      fullStatus: (root) =>
        attempt(async () => {
          const owner = await ownerOfPage();
          const repository = await findRepositoryOf(grants, owner, root);
          return repository
            ? readStatus({ ...repository, accountId: owner.accountId })
            : { isRepo: false as const };
        }),
      // This and `getBranchMeta` take their part from the same full status, so the answers can't
      // follow different rules.
      getStatus: (root) =>
        look(root, async (repository) => ({ entries: (await readStatus(repository)).status.entries })),
      getBranchMeta: (root) =>
        look(root, async (repository) => ({ meta: (await readStatus(repository)).branchMeta })),
      rawDiff: (root, args) => look(root, (repository) => readDifferences(git, repository, args)),
      getFileAtHead: (root, path) => readFile(root, (repository) => readAtHead(git, repository, path)),
      getFileAtStaged: (root, path) => readFile(root, (repository) => readStaged(git, repository, path)),
      getFileAtCommit: (root, request) =>
        readFile(root, (repository) => readAtCommit(git, repository, request)),
      listBranches: (root) =>
        look(root, async (repository) => ({ localBranches: await listBranches(git, repository) })),
      listWorktrees: (root) =>
        look(root, async (repository) => ({ worktrees: await listWorktrees(git, repository) })),
      listCommits: (root, options = {}) =>
        look(root, async (repository) => ({ commits: await listCommits(git, repository, options) })),

      stage: (root, paths) => act(root, (repository) => stage(git, repository, paths)),
      unstage: (root, paths) => act(root, (repository) => unstage(git, repository, paths)),
      discard: (root, paths) => act(root, (repository) => discard(git, repository, paths)),
      checkoutBranch: (root, request) => act(root, (repository) => checkoutBranch(git, repository, request)),
      stash: (root, _action, options) => act(root, (repository) => stash(git, repository, options)),
      createWorktree: (root, request) =>
        act(root, async (repository) => {
          const folder = await createWorktree(git, repository, request);
          // Comes after the tree was made, so a failed attempt grants nothing. Without it, opening
          // the new folder could be refused as a place that was not opened.
          await grants.allowFolder(await ownerOfPage(), folder);
        }),
      removeWorktree: (root, path) =>
        act(root, async (repository) => {
          const owner = await ownerOfPage();
          // Has to be asked before the removal, as the files would be gone afterwards. Links are
          // resolved first, so a path through a link is asked about as the folder that it leads
          // to.
          if (await isInUse(owner, await realPath(path)))
            throw new HostFailure("WORKTREE_IN_USE", "A conversation works in this working tree.");
          // The grant goes last: if git refuses to remove the tree, the folder stays open to the
          // page.
          await grants.forget(owner, await removeWorktree(git, repository, path));
        }),
    },

    repositoryPrograms: {
      async answer(root, isAllowed) {
        const repository = await find(root);
        // Read again instead of taken from the question: if a program has changed since, its key
        // differs and the word, given for the former one, doesn't count.
        const programs = await git.programsOf(repository);
        // Also true when nothing was asked, as the map then gives undefined. This throws to the
        // caller and doesn't become a failed answer as with the git requests.
        if (asked.get(repository.history) !== programs.key)
          throw new HostFailure("NOT_ASKED", "Nobody was asked about these programs.");
        // One question takes one answer; a second word needs a new question.
        asked.delete(repository.history);
        await answers.remember(repository.accountId, programs, isAllowed);
      },
    },
  };

  // Gives the failure for a file that is too large a `reason` of its own, which a page can tell
  // from others. A missing file is no failure and passes unchanged.
  async function readFile(
    root: string,
    read: (repository: OpenedRepository) => Promise<ContentAt>,
  ): Promise<FileAtRevision> {
    const found = await look(root, read);
    return found.success || found.code !== "TOO_LARGE" ? found : { ...found, reason: "too_large" };
  }
}
