/*
 * Builds the menu for a repository along with the dialogs its entries open. Branches and worktrees
 * are read by refresh, which the caller runs when the menu opens, and both the entries and the
 * dialogs draw on these lists. Picking a worktree rebinds the conversation's code root to it,
 * which needs a session; the outcome is then checked against the session store before success is
 * announced. One state value says which dialog is open.
 */
import { FileDiff, FolderCog, GitBranch, Plus } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import type { GitBranch as Branch, GitWorktree } from "#protocol/host/git.ts";
import { useSessionCodeRootStore } from "#src/chat/runtime/sessionCodeRoots.ts";
import { openFolderInSpace } from "#src/opening/localFiles.ts";
import { isSamePath, pathBelow } from "#src/services/paths.ts";
import { scopeSessionId } from "#src/shell/conversationScopes.ts";
import { resolveSpaceWorkingDir } from "#src/spaces/useSpaceStore.ts";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { toast } from "#src/ui/toast.tsx";
import { openCodeChangesTab } from "../changesTab.ts";
import { formatGitError } from "../gitErrors.ts";
import { bindFailureText, switchSessionWorktree } from "../switchWorktree.ts";
import { readBranchContext } from "../useGitChanges.ts";
import { CreateWorktreeDialog } from "../worktrees/createWorktreeDialog.tsx";
import { WorktreeDialog, worktreeName } from "../worktrees/worktreeDialog.tsx";
import { BranchDialog } from "./branchDialog.tsx";

export interface BranchMenuOptions {
  rootPath: string;
  spaceId: string | null;
  /**
   * Besides scoping tabs, this key yields the session id, without which worktrees can be neither
   * switched nor created here.
   */
  tabScopeKey: string;
  branch: string | null;
}

/**
 * A single value instead of three flags, so no two of these dialogs can be open at once.
 */
type OpenDialog = "branch" | "create" | "worktrees" | null;

/** What one can do with a repository as a whole: the entries of a menu, and the dialogs that these open. */
export function useBranchMenu({ rootPath, spaceId, tabScopeKey, branch }: BranchMenuOptions): {
  entries: readonly MenuEntry[];
  dialogs: ReactNode;
  /** Reads anew what the menu lists when it opens, as it may have changed. */
  refresh: () => Promise<void>;
} {
  const { t } = useTranslation(["context", "kivcode"]);
  const [dialog, setDialog] = useState<OpenDialog>(null);
  // Empty until the first refresh, so the menu has no worktree rows before then.
  const [branches, setBranches] = useState<readonly Branch[]>([]);
  const [worktrees, setWorktrees] = useState<readonly GitWorktree[]>([]);
  const sessionId = scopeSessionId(tabScopeKey);

  const refresh = async () => {
    // Branches and worktrees come from one read, and the old lists stay on view until it is done.
    const context = await readBranchContext(rootPath);
    setBranches(context.branches);
    setWorktrees(context.worktrees);
  };
  const fail = (description: string, title = t("codeWorkspace.errorTitle", "切换失败")) =>
    toast.error(description, { title });
  const succeed = (description: string) =>
    toast.success(description, { title: t("codeWorkspace.successTitle", "已切换") });

  // Example for the function below: with the main tree at /repo and the workspace at /repo/web,
  // the main tree leads to /repo/web. A linked worktree at /repo-fix keeps its own path.
  const ownFolder = resolveSpaceWorkingDir(spaceId);
  /** A workspace may work in a part of its repository, and comes back to just that. */
  const placeIn = ({ path, isMain }: GitWorktree) =>
    isMain && ownFolder && pathBelow(path, ownFolder) !== undefined ? ownFolder : path;
  const switchTo = async (worktree: GitWorktree) => {
    const path = placeIn(worktree);
    // Picking the worktree already in use does nothing and reports nothing. This is the same
    // comparison that puts the check mark in the menu.
    if (isSamePath(path, rootPath)) return;
    if (!sessionId) return void fail(t("codeWorkspace.needSession", "请先进入对话会话。"));
    try {
      const result = await switchSessionWorktree({
        sessionId,
        spaceId,
        tabScopeKey,
        rootPath: path,
        previousRootPath: rootPath,
        branch: worktree.branch,
      });
      // Read after the switch, because a reported success isn't enough: the session must be bound,
      // and bound to the very root that the result names. Otherwise the general failure text is
      // shown.
      const bound = useSessionCodeRootStore.getState().getBinding(sessionId);
      if (!result.success) fail(bindFailureText(result));
      else if (!bound || !isSamePath(bound.rootPath, result.rootPath)) fail(bindFailureText({}));
      else
        succeed(
          t("codeWorkspace.worktreeSwitched", "已将对话代码根切换到 {{path}}", { path: result.rootPath }),
        );
    } catch (error) {
      // Catches what is thrown, while failures that come back as a result are handled above.
      fail(formatGitError(error));
    }
  };

  // Shared by the menu and the worktree dialog, so both refuse in the same way without a session.
  // The dialog for creating isn't even rendered then.
  const create = () =>
    sessionId ? setDialog("create") : fail(t("codeWorkspace.needSession", "请先进入对话会话。"));
  // An entry may be false, as the heading is while no worktrees are known.
  const entries: MenuEntry[] = [
    {
      label: t("kivcode:gitFlow.openBranches", "切换或新建分支…"),
      icon: <GitBranch size={16} />,
      onSelect: () => setDialog("branch"),
    },
    {
      label: t("codeWorkspace.allChanges", "所有更改"),
      icon: <FileDiff size={16} />,
      onSelect: () =>
        openCodeChangesTab({ tabScopeKey, rootPath, spaceId, sessionId, focusView: "uncommitted" }),
    },
    "separator",
    worktrees.length > 0 && { heading: t("kivcode:gitFlow.worktreePanel", "Worktree") },
    ...worktrees
      .filter(({ isGone }) => !isGone)
      .map((worktree) => ({
        label: worktreeName(worktree),
        suffix: worktree.branch ?? undefined,
        checked: isSamePath(placeIn(worktree), rootPath),
        exclusive: true,
        testId: `worktree-item-${worktree.path}`,
        // The promise is dropped on purpose: switchTo reports success and failure by itself.
        onSelect: () => void switchTo(worktree),
      })),
    "separator",
    {
      label: t("codeWorkspace.newWorktree", "新建 worktree…"),
      icon: <Plus size={16} />,
      onSelect: create,
    },
    worktrees.length > 1 && {
      label: t("codeWorkspace.manageWorktrees", "管理 worktree…"),
      icon: <FolderCog size={16} />,
      // The condition counts worktrees that are gone, too. With the main tree and one gone, the
      // list above shows a single row, yet this entry still appears and the dialog receives both.
      onSelect: () => setDialog("worktrees"),
    },
  ];

  const propsOf = (name: OpenDialog) => ({
    open: dialog === name,
    // Opening sets this dialog's name and so replaces another one that was open; closing sets
    // null.
    onOpenChange: (isOpen: boolean) => setDialog(isOpen ? name : null),
  });
  const dialogs = (
    <>
      <BranchDialog rootPath={rootPath} {...propsOf("branch")} />
      <WorktreeDialog
        rootPath={rootPath}
        worktrees={worktrees}
        onOpenProjectPath={(path) => void openFolderInSpace(path, { spaceId, tabScopeKey })}
        onCreate={create}
        onChanged={refresh}
        {...propsOf("worktrees")}
      />
      {sessionId && (
        <CreateWorktreeDialog
          repoRoot={worktrees.find(({ isMain }) => isMain)?.path ?? rootPath}
          currentBranch={branch ?? ""}
          branchNames={branches.map(({ name }) => name)}
          existingWorktreePaths={worktrees.map(({ path }) => path)}
          sessionId={sessionId}
          spaceId={spaceId}
          tabScopeKey={tabScopeKey}
          previousRootPath={rootPath}
          onCreated={(created) =>
            created.switched
              ? succeed(
                  t("codeWorkspace.worktreeCreatedAndSwitched", "已创建关联 worktree，并切到 {{path}}", {
                    path: created.rootPath,
                  }),
                )
              : fail(
                  t(
                    "codeWorkspace.worktreeCreatedSwitchFailed",
                    "关联 worktree 已创建，但未能切到当前对话。目录已保留，可稍后在列表中切换。",
                  ),
                  bindFailureText(created.switchResult),
                )
          }
          onError={(reason) => fail(reason)}
          {...propsOf("create")}
        />
      )}
    </>
  );
  return { entries, dialogs, refresh };
}
