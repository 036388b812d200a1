/*
 * Runs git actions from the interface and reports their outcome. The runner takes a key and a
 * function, marks the key as running, waits for the outcome, then either logs and shows the error
 * or refreshes the git status and shows a toast where one is due. On top of it, the second hook
 * builds menu entries for stage, unstage and discard that share one running state, so all three
 * are disabled while one works. Stage and unstage start at once; discard first passes through a
 * confirmation dialog, which the caller has to render.
 */
import { FileSymlink, Minus, Plus, Undo2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { GitActionOutcome, PathsTaken } from "#protocol/host/git.ts";
import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import { refreshCodeGitStatus } from "./gitStatus.ts";
import type { ChangeAction } from "./changesFileTree.tsx";
import { settled } from "./checkout.ts";
import { logGitActionFailure } from "./failureLog.ts";
import { formatGitError } from "./gitErrors.ts";

export interface GitActionOptions {
  /** Whether to say that it has worked, only where nothing else shows that. */
  showSuccessToast?: boolean;
  /** Asked at the end: it came to a question, of which the caller tells. */
  isQuiet?: () => boolean;
  formatError?: (error: unknown) => string;
  /** The place's name in the log. */
  area?: "workflow" | "branch-dialog";
}

type GitAction = () => Promise<GitActionOutcome<Partial<PathsTaken>>> | undefined;

/** Runs what people do with git here, one after the other, and says how it went. */
export function useGitRunner(rootPath: string) {
  const [actionKey, setActionKey] = useState<string | null>(null);
  async function runGitAction(
    key: string,
    action: GitAction,
    successText: string,
    {
      showSuccessToast = true,
      isQuiet = () => false,
      formatError = formatGitError,
      area = "workflow",
    }: GitActionOptions = {},
  ): Promise<boolean> {
    setActionKey(key);
    try {
      const outcome = await settled(action);
      if (!outcome.success) {
        logGitActionFailure(`${area}:${key}`, rootPath, [], outcome);
        toast.error(formatError(outcome), { title: i18n.t("kivcode:gitFlow.errorTitle", "Git 操作失败") });
        return false;
      }
      // A quiet end counts as success, but skips the refresh as well as the toast.
      if (isQuiet()) return true;
      // Awaited before the key is cleared in finally, so the entries stay disabled until the
      // refresh is over. A refresh that reports no success doesn't turn the action into a failure;
      // it is logged and changes the words of the toast.
      const isFresh = await refreshCodeGitStatus(rootPath);
      if (!isFresh) logGitActionFailure(`${area}:${key}:refresh`, rootPath, [], "");
      // An explicit count wins over the list: with no count and two skipped paths the number is 2,
      // with neither it is 0.
      const skipped = outcome.skippedCount ?? outcome.skippedPaths?.length ?? 0;
      const text = skipped > 0 ? skippedText(key, skipped) : successText;
      // Skipped paths and a stale status are told even with showSuccessToast false, as stage and
      // unstage pass it: a skippedCount of 2 still brings up a toast.
      if (showSuccessToast || skipped > 0 || !isFresh)
        toast.success(isFresh ? text : notRefreshedText(text), {
          title: i18n.t("kivcode:gitFlow.successTitle", "Git"),
        });
      return true;
    } finally {
      setActionKey(null);
    }
  }
  return { actionKey, runGitAction };
}

function skippedText(key: string, count: number): string {
  if (key === "discard") return i18n.t("kivcode:discard.skipped", "子模块保持不变：{{count}}", { count });
  // Any other key, not only "stage", gets the wording for staging.
  return key.startsWith("unstage")
    ? i18n.t("kivcode:gitFlow.unstageSkippedDenied", "已取消暂存。无权访问而跳过的路径：{{count}}", { count })
    : i18n.t("kivcode:gitFlow.stageSkippedDenied", "已暂存。无权访问而跳过的路径：{{count}}", { count });
}

const notRefreshedText = (action: string) =>
  i18n.t("kivcode:gitFlow.actionSucceededRefreshFailed", "{{action}}，但 Git 状态未能刷新。", { action });

/** Stage, unstage and discard, for files and folders by their paths below the root. */
export function useChangeActions(rootPath: string) {
  const { t } = useTranslation("kivcode");
  const { actionKey, runGitAction } = useGitRunner(rootPath);
  // The list is also the dialog's open state: paths open it, and closing sets it back to empty.
  const [discarding, setDiscarding] = useState<readonly string[]>([]);
  const git = () => norvane()?.git;
  const disabled = actionKey !== null;
  const QUIET = { showSuccessToast: false };

  const stage = (paths: readonly string[]): ChangeAction => ({
    label: t("contextMenu.stageFile", "暂存更改"),
    icon: <Plus size={14} />,
    disabled,
    onAction: () => void runGitAction("stage", () => git()?.stage?.(rootPath, paths), "", QUIET),
  });
  const unstage = (paths: readonly string[]): ChangeAction => ({
    label: t("contextMenu.unstageFile", "取消暂存"),
    icon: <Minus size={14} />,
    disabled,
    onAction: () => void runGitAction("unstage", () => git()?.unstage?.(rootPath, paths), "", QUIET),
  });
  const discard = (paths: readonly string[]): ChangeAction => ({
    label: t("contextMenu.discardChanges", "放弃更改"),
    icon: <Undo2 size={14} />,
    disabled,
    danger: true,
    onAction: () => setDiscarding(paths),
  });
  // One path is named in the title; three leave two in others, so the title gives the count 3.
  const [first = "", ...others] = discarding;
  const dialog = (
    <ConfirmDialog
      open={discarding.length > 0}
      onOpenChange={(isOpen) => !isOpen && setDiscarding([])}
      variant="destructive"
      title={
        others.length === 0
          ? t("discard.title", "放弃对「{{name}}」的更改？", { name: first || rootPath })
          : t("discard.titleMany", "放弃对 {{count}} 项的更改？", { count: discarding.length })
      }
      description={t(
        "discard.description",
        "文件会恢复到已暂存或上次提交的内容，现在的内容会移到本机回收站。",
      )}
      confirmText={t("contextMenu.discardChanges", "放弃更改")}
      onConfirm={() =>
        runGitAction(
          "discard",
          () => git()?.discard?.(rootPath, discarding),
          t("discard.done", "更改已放弃，原来的内容在本机回收站里"),
        )
      }
    />
  );
  return { stage, unstage, discard, dialog, isBusy: disabled };
}

export const openFileAction = (onAction: () => void): ChangeAction => ({
  label: i18n.t("kivcode:contextMenu.openFile", "打开文件"),
  icon: <FileSymlink size={14} />,
  onAction,
});
