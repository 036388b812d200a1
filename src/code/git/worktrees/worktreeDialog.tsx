/*
 * Lists a repository's worktrees with their state and lets the person open, remove or add one. The
 * list comes from outside and isn't kept here, so a successful removal calls onChanged for the
 * owner to read it again. Removal takes two steps: the row's button stores the worktree in state,
 * which opens the confirmation, and only confirming sends the host call through the git runner.
 * Opening and creating are handed to the caller.
 */
import { FolderOpen, Lock, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { GitWorktree } from "#protocol/host/git.ts";
import { norvane } from "#src/bridge/host.ts";
import { fileNameOf, shortenPath } from "#src/services/paths.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { useGitRunner } from "../useGitActions.tsx";

export interface WorktreeDialogProps {
  /**
   * The folder from which the host is asked to remove another worktree, and for which the git
   * runner is set up.
   */
  rootPath: string;
  worktrees: readonly GitWorktree[];
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onOpenProjectPath: (path: string) => void;
  /**
   * Only passes the wish on: this dialog neither creates anything nor closes itself on that click.
   */
  onCreate: () => void;
  /** Called after a worktree was removed. */
  onChanged: () => Promise<void>;
}

/** All folders of a repository, to look into or to clear away. */
export function WorktreeDialog({
  rootPath,
  worktrees,
  open,
  onOpenChange,
  onOpenProjectPath,
  onCreate,
  onChanged,
}: WorktreeDialogProps) {
  // The first namespace is the default one, so keys of the second need its prefix, as in
  // "context:codeWorkspace.newWorktree".
  const { t } = useTranslation(["kivcode", "context"]);
  // As long as actionKey isn't null, the remove buttons of all rows are disabled, not just the one
  // that was used.
  const { actionKey, runGitAction } = useGitRunner(rootPath);
  // Holds both which worktree is meant and whether the confirmation is open: null closes it. The
  // title therefore has to cope with null and then uses an empty name.
  const [removing, setRemoving] = useState<GitWorktree | null>(null);
  const remove = async ({ path }: GitWorktree) => {
    const isGone = await runGitAction(
      "remove-worktree",
      () => norvane()?.git?.removeWorktree?.(rootPath, path),
      t("worktree.removed", "worktree「{{name}}」已移除", { name: fileNameOf(path) }),
    );
    // A removal that didn't succeed leaves the list as it is, so there is nothing to read again.
    if (isGone) await onChanged();
  };
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="flex max-w-[560px] flex-col gap-4 overflow-hidden">
        <DialogHeader>
          <DialogTitle>{t("gitFlow.worktreePanel", "Worktree")}</DialogTitle>
          <DialogDescription>
            {t("gitFlow.worktreeDialogDesc", "创建、打开或移除此仓库的 worktree。")}
          </DialogDescription>
        </DialogHeader>
        <DialogScrollBody>
          <ul className="flex flex-col">
            {worktrees.map((worktree) => {
              // Opening needs a folder that is still there. Removal is offered for neither the
              // main worktree, which git won't remove, nor the current one, in which work goes on,
              // nor a locked one, which git keeps unless forced. A row whose folder is gone can
              // still have the remove button, as isGone plays no part in that check.
              const { path, branch, isMain, isCurrent, isLocked, isGone } = worktree;
              return (
                <li key={path} className="flex h-11 items-center gap-2 border-t border-line first:border-t-0">
                  <span className="flex min-w-0 flex-1 flex-col">
                    <span className="flex items-center gap-2">
                      <span className="truncate">{worktreeName(worktree)}</span>
                      {isMain && <Badge>{t("worktree.main", "主目录")}</Badge>}
                      {isGone && <Badge tone="warning">{t("worktree.gone", "文件夹已不存在")}</Badge>}
                      {isLocked && (
                        <Lock size={12} aria-label={t("worktree.locked", "已锁定")} className="text-muted" />
                      )}
                    </span>
                    <span title={path} className="truncate text-sm text-muted">
                      {branch ? `${branch} · ` : ""}
                      {shortenPath(path, 56)}
                    </span>
                  </span>
                  {!isGone && (
                    <IconButton
                      label={t("worktree.open", "打开文件夹")}
                      onClick={() => {
                        onOpenProjectPath(path);
                        // The dialog closes after the folder was handed over, so that it doesn't
                        // cover what opens.
                        onOpenChange(false);
                      }}
                    >
                      <FolderOpen size={16} />
                    </IconButton>
                  )}
                  {!isMain && !isCurrent && !isLocked && (
                    <IconButton
                      label={t("worktree.remove", "移除")}
                      disabled={actionKey !== null}
                      onClick={() => setRemoving(worktree)}
                    >
                      <Trash2 size={16} />
                    </IconButton>
                  )}
                </li>
              );
            })}
          </ul>
        </DialogScrollBody>
        <DialogFooter>
          <Button icon={<Plus size={14} />} onClick={onCreate}>
            {t("context:codeWorkspace.newWorktree", "新建 worktree…")}
          </Button>
        </DialogFooter>
        <ConfirmDialog
          open={removing !== null}
          onOpenChange={(isOpen) => !isOpen && setRemoving(null)}
          variant="destructive"
          title={t("worktree.removeTitle", "移除 worktree「{{name}}」？", {
            name: removing ? worktreeName(removing) : "",
          })}
          description={t(
            "worktree.removeDescription",
            "文件夹会移到本机回收站，分支会保留。其中有未提交的更改时不会移除。",
          )}
          confirmText={t("worktree.remove", "移除")}
          onConfirm={() => removing && remove(removing)}
        />
      </DialogContent>
    </Dialog>
  );
}

/**
 * Where the path yields no file name, the whole path is the label, so that the row and the
 * confirmation still name something.
 */
export const worktreeName = ({ path }: Pick<GitWorktree, "path">) => fileNameOf(path) || path;
