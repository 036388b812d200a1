/*
 * Shows the dialog for a new worktree and carries out its submission. The outer component owns the
 * submitting flag, because it must block closing as well; the inner one holds the entries and
 * takes the folder from the location hook. On submit the entries go to the create-and-switch call,
 * whose result either becomes a translated message for onError, with the dialog left open, or goes
 * to onCreated, after which the dialog closes.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { formatGitError } from "../gitErrors.ts";
import {
  type CreateWorktreeResult,
  createWorktreeAndSwitch,
  type WorktreeRefusal,
} from "./createWorktree.ts";
import { useWorktreeLocation } from "./useWorktreeLocation.ts";
import { WorktreeForm } from "./worktreeForm.tsx";

export interface CreateWorktreeDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The main worktree's folder: new ones go beside it. */
  repoRoot: string;
  currentBranch: string;
  branchNames: readonly string[];
  existingWorktreePaths: readonly string[];
  sessionId: string;
  spaceId: string | null;
  tabScopeKey: string;
  /** Where the conversation works now. */
  previousRootPath: string;
  /**
   * Also called when the worktree was made but the session couldn't move there; created.switched
   * tells the two apart.
   */
  onCreated: (created: Extract<CreateWorktreeResult, { ok: true }>) => void;
  onError: (message: string) => void;
}

/** Makes a folder with a branch of its own, in which the conversation goes on. */
export function CreateWorktreeDialog({ open, onOpenChange, ...rest }: CreateWorktreeDialogProps) {
  // While this is true, the dialog's own wishes to close, such as after Escape, are ignored, so
  // the form stays mounted until the host has answered.
  const [isSubmitting, setSubmitting] = useState(false);
  return (
    <Dialog open={open} onOpenChange={(next) => !isSubmitting && onOpenChange(next)}>
      <DialogContent
        data-testid="code-workspace-create-worktree-dialog"
        className="flex max-w-[440px] flex-col gap-4"
      >
        {/* begins anew whenever it opens */}
        <CreateWorktree
          {...rest}
          isSubmitting={isSubmitting}
          onSubmitting={setSubmitting}
          onClose={() => onOpenChange(false)}
        />
      </DialogContent>
    </Dialog>
  );
}

interface CreateWorktreeProps extends Omit<CreateWorktreeDialogProps, "open" | "onOpenChange"> {
  isSubmitting: boolean;
  onSubmitting: (isSubmitting: boolean) => void;
  onClose: () => void;
}

function CreateWorktree({
  repoRoot,
  currentBranch,
  branchNames,
  existingWorktreePaths,
  sessionId,
  spaceId,
  tabScopeKey,
  previousRootPath,
  onCreated,
  onError,
  isSubmitting,
  onSubmitting,
  onClose,
}: CreateWorktreeProps) {
  const { t } = useTranslation("context");
  const [branch, setBranch] = useState("");
  // The current branch is only the starting value: if it changes while the dialog is open, the
  // choice stays.
  const [baseBranch, setBaseBranch] = useState(currentBranch);
  const [createBranch, setCreateBranch] = useState(true);
  // Until a name is typed the suggestion follows the base branch: an empty name with base "main"
  // suggests a folder "main", or "main-2" if that one is in use.
  const location = useWorktreeLocation({
    repoRoot,
    branch: branch.trim() || baseBranch || currentBranch || "branch",
    existingPaths: existingWorktreePaths,
    resetKey: repoRoot,
  });

  const submit = async () => {
    onSubmitting(true);
    try {
      const result = await createWorktreeAndSwitch({
        sessionId,
        spaceId,
        tabScopeKey,
        repoRoot,
        previousRootPath,
        path: location.fullPath,
        branch,
        createBranch,
        baseBranch,
        existingBranchNames: branchNames,
      });
      // Returning before onClose keeps the entries on screen for another attempt; the finally
      // block unlocks the form either way.
      if (!result.ok) return onError(failureOf(result));
      onCreated(result);
      // This goes straight to onOpenChange(false), past the dialog's check of isSubmitting, which
      // is still true here.
      onClose();
    } finally {
      onSubmitting(false);
    }
  };
  // It may stand below submit, as submit runs only on an event, when the render has long set this
  // constant.
  const failureOf = (result: Extract<CreateWorktreeResult, { ok: false }>): string => {
    if (result.phase === "ipc")
      return t("codeWorkspace.bindReason.ipcUnavailable", "本地能力未就绪，请稍后重试");
    if (result.phase === "create")
      return (
        formatGitError(result.error) || t("codeWorkspace.createWorktreeFailed", "创建关联 worktree 失败")
      );
    // The Record type makes the compiler demand a text for each refusal, so a new reason can't be
    // forgotten here. Functions leave the translation to the one that is needed.
    const reasons: Record<WorktreeRefusal, () => string> = {
      branch_not_found: () =>
        t(
          "codeWorkspace.refusal.branchNotFound",
          "分支还不存在。请打开「为关联 worktree 新建分支」，或改成已有分支名。",
          { branch: branch.trim() },
        ),
      branch_exists: () =>
        t("codeWorkspace.refusal.branchExists", "分支「{{branch}}」已存在，请换一个名称。", {
          branch: branch.trim(),
        }),
      branch_required: () => t("codeWorkspace.refusal.required", "请先填写必填项"),
      path_required: () => t("codeWorkspace.refusal.required", "请先填写必填项"),
    };
    return reasons[result.reason]();
  };

  return (
    <form
      className="contents"
      onSubmit={(event) => {
        // Otherwise the browser would send the form itself and load the page anew.
        event.preventDefault();
        // Enter in a field sends the form too, so a locked button alone isn't what prevents a
        // second creation.
        if (!isSubmitting) void submit();
      }}
    >
      <DialogHeader>
        <DialogTitle>{t("codeWorkspace.createWorktreeTitle", "新增关联 worktree")}</DialogTitle>
        <DialogDescription>
          {t(
            "codeWorkspace.createWorktreeDesc",
            "会为当前仓库新建一个关联 worktree，并切到当前对话。工作空间主目录不变。",
          )}
        </DialogDescription>
      </DialogHeader>
      <WorktreeForm
        branch={branch}
        onBranchChange={setBranch}
        createBranch={createBranch}
        onCreateBranchChange={(next) => {
          setCreateBranch(next);
          // A name from one mode hardly fits the other: an existing branch would be refused as a
          // new one, and a new name isn't in the list to select from.
          setBranch("");
        }}
        baseBranch={baseBranch}
        onBaseBranchChange={setBaseBranch}
        branchNames={branchNames}
        location={location}
        disabled={isSubmitting}
      />
      <DialogFooter>
        <Button disabled={isSubmitting} onClick={onClose}>
          {t("codeWorkspace.cancel", "取消")}
        </Button>
        <Button
          type="submit"
          variant="primary"
          loading={isSubmitting}
          data-testid="code-workspace-create-and-switch"
        >
          {t("codeWorkspace.createAndSwitch", "创建并切换")}
        </Button>
      </DialogFooter>
    </form>
  );
}
