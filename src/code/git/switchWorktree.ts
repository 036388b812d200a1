/*
 * Moves a conversation to another code folder and brings its open tabs along. The order matters:
 * first access to the folder is settled, then the session is bound, and only after a successful
 * bind do the open files, code references and tabs change, so a failure before that leaves them as
 * they were. From then on the root path that the bind returned is used, not the requested one. A
 * failed result carries a reason, which the second exported function turns into text for the
 * person.
 */
import { norvane } from "#src/bridge/host.ts";
import {
  type BindSessionCodeRootResult,
  bindSessionCodeRoot,
  pruneCodeRefsForRootChange,
} from "#src/chat/runtime/sessionCodeRoots.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { allowFolder } from "#src/spaces/allowFolder.ts";
import { rehomeCodeChangesTabs, rehomeCodeProjectTabs, rehomeFileTabs } from "./changesTab.ts";
import { followOpenFiles } from "./followOpenFiles.ts";

export interface SwitchWorktreeRequest {
  sessionId: string;
  spaceId: string | null;
  tabScopeKey: string;
  /** Where the agent shall work from now on. */
  rootPath: string;
  previousRootPath?: string | undefined;
  branch?: string | null | undefined;
}

const log = createLogger("SwitchSessionWorktree");
const typeOf = (error: unknown) => (error instanceof Error ? error.name : typeof error);

/** The conversation goes on in another folder, mostly another worktree of the same repository. Its tabs follow. */
export async function switchSessionWorktree(
  request: SwitchWorktreeRequest,
): Promise<BindSessionCodeRootResult> {
  const { sessionId, spaceId, tabScopeKey, rootPath, branch } = request;
  const previousRootPath = request.previousRootPath || undefined;
  try {
    // what the person has opened before needs no second question
    const known = await norvane()?.fileSystem?.pathExists?.(rootPath);
    if (spaceId && !known?.success) await allowFolder({ spaceId, sessionId, path: rootPath });
  } catch (error) {
    log.warn("appendSessionAllowedPath failed", { errorType: typeOf(error) });
    return { success: false, error: "authorize failed", reason: "invalid_root_path" };
  }
  const bound = await bindSessionCodeRoot({
    sessionId,
    rootPath,
    tabKey: tabScopeKey,
    ...(branch && { branch, title: branch }),
  });
  if (!bound.success) return bound;
  // The bind stands already, so a failure here is only logged and the switch goes on.
  if (tabScopeKey && previousRootPath)
    await followOpenFiles(tabScopeKey, previousRootPath, bound.rootPath).catch((error) =>
      log.warn("the open files stay behind", { errorType: typeOf(error) }),
    );
  applyCodeRootSwitchEffects({ sessionId, spaceId, tabScopeKey, rootPath: bound.rootPath, previousRootPath });
  return bound;
}

function applyCodeRootSwitchEffects({
  sessionId,
  spaceId,
  tabScopeKey,
  rootPath,
  previousRootPath,
}: Omit<SwitchWorktreeRequest, "branch">): void {
  pruneCodeRefsForRootChange(sessionId, rootPath, previousRootPath);
  // Without a tab scope there are no tabs to move, only the references to prune.
  if (!tabScopeKey) return;
  if (previousRootPath) {
    rehomeCodeProjectTabs({ tabScopeKey, previousRootPath, nextRootPath: rootPath, spaceId });
    // Not awaited: the caller can get its result before the file tabs have moved.
    void rehomeFileTabs({ tabScopeKey, previousRootPath, nextRootPath: rootPath });
  }
  rehomeCodeChangesTabs({ tabScopeKey, spaceId, nextRootPath: rootPath, sessionId });
}

const CODE_ROOT_BIND_REASON_KEYS = {
  invalid_session_id: "context:codeWorkspace.bindReason.invalidSession",
  invalid_root_path: "context:codeWorkspace.bindReason.invalidPath",
  not_found: "context:codeWorkspace.bindReason.notFound",
  not_a_directory: "context:codeWorkspace.bindReason.notDirectory",
  not_git_worktree: "context:codeWorkspace.bindReason.notGitWorktree",
  session_busy: "context:codeWorkspace.bindReason.sessionBusy",
  ipc_unavailable: "context:codeWorkspace.bindReason.ipcUnavailable",
} as const satisfies Record<string, TextKey>;

/** Why a conversation can't work there, for the person. */
export function bindFailureText({ reason, error }: { reason?: string | undefined; error?: string }): string {
  // Object.hasOwn keeps an inherited name such as "toString" from passing as known, and the cast
  // below relies on this check. A known reason wins over the error text: when allowing the folder
  // fails above, invalid_root_path picks the invalidPath text and "authorize failed" isn't shown.
  const isKnown = reason !== undefined && Object.hasOwn(CODE_ROOT_BIND_REASON_KEYS, reason);
  if (isKnown) return i18n.t(CODE_ROOT_BIND_REASON_KEYS[reason as keyof typeof CODE_ROOT_BIND_REASON_KEYS]);
  return error?.trim() || i18n.t("context:codeWorkspace.bindReason.unknown", "无法切换代码根");
}
