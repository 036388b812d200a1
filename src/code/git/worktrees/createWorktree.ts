/*
 * Checks a request for a new worktree, has the host create it and then moves the conversation's
 * session there. The steps run in this order, and a failed result names the phase that stopped it,
 * so a caller can tell a refused entry from an absent host method or a failed creation. Once the
 * worktree exists the result stays ok even if the switch fails.
 */
import { norvane } from "#src/bridge/host.ts";
import type { BindSessionCodeRootResult } from "#src/chat/runtime/sessionCodeRoots.ts";
import { createLogger } from "#src/services/log.ts";
import { newBranchName, settled } from "../checkout.ts";
import { switchSessionWorktree } from "../switchWorktree.ts";

export interface CreateWorktreeRequest {
  sessionId: string;
  spaceId: string | null;
  tabScopeKey: string;
  repoRoot: string;
  previousRootPath?: string | undefined;
  /** Where the new worktree goes. */
  path: string;
  branch: string;
  createBranch: boolean;
  baseBranch?: string | undefined;
  existingBranchNames: readonly string[];
}

export type WorktreeRefusal = "branch_required" | "path_required" | "branch_not_found" | "branch_exists";

export type CreateWorktreeResult =
  | { ok: false; phase: "validate"; reason: WorktreeRefusal }
  | { ok: false; phase: "ipc" }
  /** The host's answer. */
  | { ok: false; phase: "create"; error: unknown }
  | { ok: true; created: true; switched: true; rootPath: string }
  | {
      ok: true;
      created: true;
      switched: false;
      rootPath: string;
      switchResult: Extract<BindSessionCodeRootResult, { success: false }>;
    };

const log = createLogger("CreateWorktree");

/**
 * The name is compared in the form in which it will be created: with "old-fix" among the existing
 * names, "old fix" for a new branch gives "branch_exists". A blank branch is reported before a
 * blank path.
 */
export function findWorktreeRefusal({
  path,
  branch,
  createBranch,
  existingBranchNames,
}: Pick<CreateWorktreeRequest, "path" | "branch" | "createBranch" | "existingBranchNames">):
  | WorktreeRefusal
  | undefined {
  const name = newBranchName(branch);
  if (!name) return "branch_required";
  if (!path.trim()) return "path_required";
  const exists = existingBranchNames.includes(name);
  if (createBranch) return exists ? "branch_exists" : undefined;
  return exists ? undefined : "branch_not_found";
}

/** Makes a second folder of the repository with a branch of its own, and the conversation goes on there. */
export async function createWorktreeAndSwitch(request: CreateWorktreeRequest): Promise<CreateWorktreeResult> {
  // The host gets the folder the conversation works in as its starting point; repoRoot serves only
  // where that one isn't given.
  const { sessionId, spaceId, tabScopeKey, repoRoot, previousRootPath = repoRoot, createBranch } = request;
  const reason = findWorktreeRefusal(request);
  if (reason) return { ok: false, phase: "validate", reason };
  const [path, baseBranch] = [request.path.trim(), request.baseBranch?.trim()];
  const branch = newBranchName(request.branch);
  const create = norvane()?.git?.createWorktree;
  if (!create) {
    log.warn("createWorktree IPC unavailable");
    return { ok: false, phase: "ipc" };
  }
  log.info("creating worktree", { createBranch, hasBase: Boolean(baseBranch) });
  // A base goes along only with a new branch and only if something is left of it after trimming.
  const made = await settled(() =>
    create(previousRootPath, {
      path,
      branch,
      createBranch,
      ...(createBranch && baseBranch && { baseBranch }),
    }),
  );
  if (!made.success) {
    log.warn("createWorktree rejected", { errorType: made.code ?? "unknown" });
    return { ok: false, phase: "create", error: made };
  }
  const moved = await switchSessionWorktree({
    sessionId,
    spaceId,
    tabScopeKey,
    rootPath: path,
    previousRootPath,
    branch,
  });
  if (moved.success) return { ok: true, created: true, switched: true, rootPath: moved.rootPath };
  log.warn("worktree created but session switch failed", { reason: moved.reason });
  // The new folder isn't removed again: the caller learns its path and why the session stayed
  // where it was.
  return { ok: true, created: true, switched: false, rootPath: path, switchResult: moved };
}
