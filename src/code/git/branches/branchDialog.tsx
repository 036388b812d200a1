/*
 * Lets a person switch to another branch or create one, with a form for each in the same dialog.
 * Both go through one git runner, whose action key disables the buttons while something runs. A
 * switch may come back with a question instead of a result: the branch's name is then kept, a
 * confirmation opens, and the same checkout runs again with consent to stash. The dialog closes
 * once a switch or a creation has succeeded.
 */
import { GitBranch } from "lucide-react";
import { type FormEvent, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { norvane } from "#src/bridge/host.ts";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useCodeGitStatus } from "../gitStatus.ts";
import { checkoutSessionBranch, newBranchName } from "../checkout.ts";
import { localizeGitErrorText } from "../gitErrors.ts";
import { useGitChanges } from "../useGitChanges.ts";
import { useGitRunner } from "../useGitActions.tsx";

export interface BranchDialogProps {
  rootPath: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** Goes to a branch, or makes one. */
export function BranchDialog({ rootPath, open, onOpenChange }: BranchDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="flex max-w-[560px] flex-col gap-4">
        <BranchSection rootPath={rootPath} onDone={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  );
}

/**
 * Holds all state of the two forms. It calls onDone after success only, so that after a failure
 * the input is still there to be corrected.
 */
function BranchSection({ rootPath, onDone }: { rootPath: string; onDone: () => void }) {
  const { t } = useTranslation("kivcode");
  const { branch, changeRevision } = useCodeGitStatus(rootPath);
  // The revision from the git status is passed as the refresh token, which ties the list of
  // branches and files to changes in the repository.
  const changes = useGitChanges({ rootPath, currentBranch: branch, refreshToken: changeRevision });
  const { branches, files, currentBranchName, isLoaded } = changes;
  const { actionKey, runGitAction } = useGitRunner(rootPath);
  // Undefined until the person picks something, which lets the preselection follow the list as it
  // loads.
  const [wanted, setWanted] = useState<string>();
  const [newBranch, setNewBranch] = useState("");
  const [base, setBase] = useState<string>();
  // The branch whose checkout waits for consent to stash. It also says whether the confirmation is
  // open, null meaning closed.
  const [awaitingStash, setAwaitingStash] = useState<string | null>(null);
  const isBusy = actionKey !== null;
  const others = branches.filter(({ name }) => name !== currentBranchName);
  // With main, dev and fix and main checked out, others holds dev and fix, and dev is chosen until
  // another is picked. With no other branch it is undefined, which disables the button.
  const chosen = wanted ?? others[0]?.name;
  // Waits for the load, as an empty list before that would hide the form for switching too early.
  const isOnlyOne = isLoaded && others.length === 0;
  const nameField = useRef<HTMLInputElement>(null);
  // Focus moves just when it isn't in a form already, so nobody who has begun to type is
  // interrupted.
  useEffect(() => {
    // the field that had the focus is gone
    if (isOnlyOne && !document.activeElement?.closest("form")) nameField.current?.focus();
  }, [isOnlyOne]);

  // Resolves to true only if the switch really happened; a question that is still open counts as
  // false. The form calls it without consent, the confirmation with it.
  const checkout = async (name: string, confirmedStash: boolean): Promise<boolean> => {
    const count = (isWanted: (file: (typeof files)[number]) => boolean) => files.filter(isWanted).length;
    // Set inside the action and read after it, since the runner's answer can't tell a question
    // from a finished switch.
    let needsStash = false;
    const isDone = await runGitAction(
      "checkout",
      async () => {
        // The counts may overlap: a single file with both staged and unstaged changes counts once
        // in each of the two, yet once in dirtyFileCount.
        const result = await checkoutSessionBranch({
          rootPath,
          branch: name,
          stagedCount: count(({ staged }) => staged),
          unstagedCount: count(({ unstaged }) => unstaged),
          dirtyFileCount: files.length,
          untrackedCount: count(({ untracked }) => untracked),
          conflictCount: count(({ conflict }) => conflict),
          confirmedStash,
        });
        // The question is looked for only after success is ruled out.
        if (result.success) return { success: true };
        needsStash = result.needsStashConfirm === true;
        // a question is no failure
        return needsStash
          ? { success: true }
          : { success: false, error: "error" in result ? result.error : "" };
      },
      confirmedStash
        ? t(
            "gitFlow.stashedAndSwitched",
            "已切换到分支「{{branch}}」。之前的更改在 stash 中，在终端运行 git stash pop 即可取回。",
            { branch: name },
          )
        : t("gitFlow.checkoutSuccess", "已切换到分支「{{branch}}」", { branch: name }),
      {
        area: "branch-dialog",
        // A function, because needsStash is still false when these options are built and gets its
        // value during the run.
        isQuiet: () => needsStash,
        // What arrives is the failed result object returned above, hence the cast to something
        // with an error text.
        formatError: (error) => localizeGitErrorText((error as { error: string }).error),
      },
    );
    // The question has to be tested first: it was reported as a success, so isDone alone would
    // close the dialog without any switch.
    if (needsStash) setAwaitingStash(name);
    else if (isDone) onDone();
    return isDone && !needsStash;
  };

  const create = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // The input is turned into a usable branch name first; if nothing is left of it, the person is
    // told and git isn't called.
    const name = newBranchName(newBranch);
    if (!name) {
      toast.error(t("gitFlow.newBranchRequired", "请输入新分支的名称"), {
        title: t("gitFlow.errorTitle", "Git 操作失败"),
      });
      return;
    }
    // A start point is sent only if a base was picked. The select shows the current branch until
    // then, but that is display and isn't passed on.
    const isMade = await runGitAction(
      "create-branch",
      () =>
        norvane()?.git?.checkoutBranch?.(rootPath, {
          branch: name,
          create: true,
          ...(base && { startPoint: base }),
        }),
      t("gitFlow.createBranchSuccess", "分支「{{branch}}」已创建", { branch: name }),
      { area: "branch-dialog" },
    );
    if (isMade) onDone();
  };

  // Turns branches into options for both selects, the name being value and label alike.
  const names = (list: typeof branches) => list.map(({ name }) => ({ value: name, label: name }));
  return (
    <>
      <DialogHeader>
        <DialogTitle className="flex items-center gap-2">
          <GitBranch size={16} aria-hidden className="shrink-0" />
          {t("gitFlow.branchSection", "分支")}
          <span className="truncate font-normal text-muted">{currentBranchName}</span>
        </DialogTitle>
        <DialogDescription>
          {t("gitFlow.branchDialogDesc", "切换到已有分支，或新建一个分支。")}
        </DialogDescription>
      </DialogHeader>
      {/* there from the start: else the focus begins in the name of a new branch, and Enter makes one */}
      {!isOnlyOne && (
        <form
          className="flex items-end gap-2"
          onSubmit={(event) => {
            event.preventDefault();
            // Starts without consent, so uncommitted work leads to the question before anything is
            // stashed.
            if (chosen) void checkout(chosen, false);
          }}
        >
          <Field label={t("gitFlow.checkoutBranch", "切换到")} className="flex-1">
            <Select
              value={chosen}
              onValueChange={setWanted}
              options={names(others)}
              placeholder={t("gitFlow.selectBranch", "选择分支")}
              className="w-full"
            />
          </Field>
          <Button
            type="submit"
            disabled={isBusy || !chosen}
            loading={actionKey === "checkout"}
            className="mb-1"
          >
            {t("gitFlow.checkout", "切换")}
          </Button>
        </form>
      )}
      <form className="flex flex-wrap items-end gap-2" onSubmit={(event) => void create(event)}>
        <Field label={t("gitFlow.newBranch", "新分支")} className="min-w-40 flex-1">
          <Input
            ref={nameField}
            value={newBranch}
            onChange={({ target }) => setNewBranch(target.value)}
            placeholder={t("gitFlow.newBranchPlaceholder", "分支名称")}
            spellCheck={false}
          />
        </Field>
        {branches.length > 0 && (
          <Field label={t("gitFlow.baseBranch", "基于")} className="max-w-48">
            <Select
              value={base ?? currentBranchName}
              onValueChange={setBase}
              options={names(branches)}
              placeholder={t("gitFlow.selectBaseBranch", "选择起始分支")}
              className="w-full"
            />
          </Field>
        )}
        <Button
          type="submit"
          variant="primary"
          disabled={isBusy}
          loading={actionKey === "create-branch"}
          className="mb-1"
        >
          {t("gitFlow.createBranch", "创建分支")}
        </Button>
      </form>
      <ConfirmDialog
        open={awaitingStash !== null}
        onOpenChange={(isOpen) => !isOpen && setAwaitingStash(null)}
        title={t("gitFlow.checkoutQuestion", "切换到「{{branch}}」？", { branch: awaitingStash ?? "" })}
        description={t("gitFlow.stashAndCheckout", "有尚未提交的更改。要将它们保存到 stash 并切换分支吗？")}
        confirmText={t("gitFlow.stashAndSwitch", "保存并切换")}
        isLoading={isBusy}
        onConfirm={async () => {
          // The error makes the promise of onConfirm reject, so a switch that failed isn't
          // reported to the confirmation as done.
          if (awaitingStash && !(await checkout(awaitingStash, true))) throw new Error("the branch stays");
        }}
      />
    </>
  );
}
