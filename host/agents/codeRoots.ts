/*
 * Keeps for each conversation the code folder in which its agent works, as a small JSON file in
 * the conversation's own folder. Binding checks the request, resolves the path and writes the file
 * with a higher revision; listing and looking up read it again and ask whether the folder is still
 * there. A binding whose folder has gone is kept but no longer followed. Writes to the same file
 * wait for each other, because the new revision depends on the stored one.
 */
import { readdir, stat } from "node:fs/promises";
import { dirname, isAbsolute, join } from "node:path";
import type {
  BindCodeRootRequest,
  CodeRoot,
  CodeRootBound,
  CodeRootRefusal,
} from "#protocol/host/codeRoots.ts";
import type { HostOperations } from "#protocol/host/operations.ts";
import { isFolder, isInside, readJson, realPath, writePrivately } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import type { Grants, Owner } from "../files/grants.ts";
import { findRepositoryOf } from "../git/locate.ts";
import type { SessionRef } from "./contracts.ts";
import { sessionFolder } from "./sessionFolder.ts";

interface StoredCodeRoot extends CodeRoot {
  /**
   * Rises with every binding of the conversation. It is handed back when binding, but left out of
   * the lists.
   */
  revision: number;
}

/** Says in a conversation's folder which code folder it is bound to. */
export const CODE_ROOT = "code-root.json";

/** The folder that a conversation was bound to, as long as it is there. */
export async function findCodeRoot(accounts: string, session: SessionRef): Promise<string | null> {
  const bound = await readJson<StoredCodeRoot>(join(sessionFolder(accounts, session), CODE_ROOT));
  return bound && (await isFolder(bound.rootPath)) ? bound.rootPath : null;
}

/** Whether a conversation of this person works in the folder. */
export async function isCodeRoot(accounts: string, owner: Owner, folder: string): Promise<boolean> {
  // The session id is only a placeholder: dirname takes it off again and leaves the folder that
  // holds all conversations of this person.
  const sessions = dirname(sessionFolder(accounts, { ...refOf(owner), sessionId: "any" }));
  // Without such a folder nothing was ever bound, so the answer is no instead of an error.
  const names = await readdir(sessions).catch(() => []);
  const bound = await Promise.all(
    names.map((name) => readJson<StoredCodeRoot>(join(sessions, name, CODE_ROOT))),
  );
  return bound.some((root) => root !== null && isInside(folder, root.rootPath));
}

export interface CodeRootSurroundings {
  accounts: string;
  grants: Grants;
  ownerOfPage: () => Promise<Owner>;
  isBusy: (sessionId: string) => boolean;
}

/**
 * Shared by all operations that are created here and keyed by file, so that two bindings of one
 * conversation can't read the same revision and both write the next.
 */
const enqueue = createQueues();

export function createCodeRootOperations(around: CodeRootSurroundings): HostOperations["agent"] {
  const { accounts, grants, ownerOfPage, isBusy } = around;

  // Answers the first reason that applies, or null when the folder may be bound. The grants are
  // asked before the disk, so a folder that isn't open is refused without a word on whether it
  // exists.
  async function findRefusal(owner: Owner, request: BindCodeRootRequest): Promise<CodeRootRefusal | null> {
    const { sessionId, rootPath } = request;
    if (!sessionId.trim()) return "invalid_session_id";
    if (!isAbsolute(rootPath)) return "invalid_root_path";
    const place = await grants.find(owner, rootPath);
    if (!place) return "invalid_root_path";
    const found = await stat(place.path).catch(() => null);
    if (!found?.isDirectory()) return found ? "not_a_directory" : "not_found";
    // A folder inside a repository passes only as the top of its working tree or as a folder that
    // was opened itself. With /work/app as the top, /work/app/packages is refused while just
    // /work/app is open.
    const repository = await findRepositoryOf(grants, owner, rootPath);
    // the folder that a workspace has opened may be a part of its repository
    if (!repository || (repository.top !== place.path && place.root !== place.path))
      return "not_git_worktree";
    // Comes last, so a busy conversation hears first what else is wrong with its request.
    return isBusy(sessionId) ? "session_busy" : null;
  }

  return {
    async bindSessionCodeRoot(request): Promise<CodeRootBound> {
      const owner = await ownerOfPage();
      const reason = await findRefusal(owner, request);
      if (reason) return { success: false, reason, error: WORDS[reason] };
      const { sessionId, revision: known = 0, ...named } = request;
      const file = join(sessionFolder(accounts, { ...refOf(owner), sessionId: sessionId.trim() }), CODE_ROOT);
      // What is stored is the real path, which takes the place of the one in `named` below.
      const rootPath = await realPath(request.rootPath);
      return enqueue(file, async () => {
        const last = (await readJson<StoredCodeRoot>(file))?.revision ?? 0;
        // Higher than both the stored revision and the one the caller knows: 1 and 5 give 6, and 6
        // with none given gives 7.
        const revision = Math.max(last, known) + 1;
        await writePrivately(file, { ...named, rootPath, revision } satisfies StoredCodeRoot);
        return { success: true, rootPath, revision };
      });
    },

    async listSessionCodeRoots({ sessionIds }) {
      const owner = await ownerOfPage();
      const answer = { success: true, bindings: {}, gone: {} } as {
        success: true;
        bindings: Record<string, CodeRoot>;
        gone: Record<string, CodeRoot>;
      };
      await Promise.all(
        sessionIds.map(async (sessionId) => {
          const folder = sessionFolder(accounts, { ...refOf(owner), sessionId });
          const stored = await readJson<StoredCodeRoot>(join(folder, CODE_ROOT));
          // A conversation that was never bound appears in neither list.
          if (!stored) return;
          const { revision: _revision, ...root } = stored;
          answer[(await isFolder(root.rootPath)) ? "bindings" : "gone"][sessionId] = root;
        }),
      );
      return answer;
    },
  };
}

const WORDS: Record<CodeRootRefusal, string> = {
  invalid_session_id: "This names no conversation.",
  invalid_root_path: "This folder is not open in Norvane.",
  not_found: "There is no such folder.",
  not_a_directory: "This is no folder.",
  not_git_worktree: "This is no working tree of git.",
  session_busy: "The agent is at work. Its folder can be changed once it has ended.",
};

/**
 * Binding, listing and isCodeRoot all get their folder through this, so they meet in the same
 * place.
 */
const refOf = ({ accountId, organizationId }: Owner) => ({
  userId: accountId,
  organizationId: organizationId ?? "",
});
