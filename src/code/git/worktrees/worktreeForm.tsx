/*
 * Draws the fields for a new worktree: the branch, whether it is to be created, its base, and the
 * folder behind a line that unfolds. It keeps no state of its own; values come in as props, and
 * changes go out through callbacks or the setters of the location object. The switch decides which
 * control edits the branch, a text field for a new name or a list of existing ones.
 */
import { ChevronDown, ChevronRight, FolderOpen } from "lucide-react";
import { useTranslation } from "react-i18next";
import { norvane } from "#src/bridge/host.ts";
import { shortenPath } from "#src/services/paths.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";
import { Switch } from "#src/ui/switch.tsx";
import type { WorktreeLocation } from "./useWorktreeLocation.ts";

export interface WorktreeFormProps {
  /**
   * One value for two controls: free text while createBranch is true, otherwise one of
   * branchNames. For the lists an empty string is turned into undefined, so that the placeholder
   * shows.
   */
  branch: string;
  onBranchChange: (branch: string) => void;
  createBranch: boolean;
  /**
   * The owner has to clear branch along with this, or the text typed for a new branch would be
   * given to the list as its selection.
   */
  onCreateBranchChange: (createBranch: boolean) => void;
  /**
   * Its field shows only for a new branch and only if there are branches to start from.
   */
  baseBranch: string;
  onBaseBranchChange: (branch: string) => void;
  branchNames: readonly string[];
  location: WorktreeLocation;
  /**
   * Locks the controls that would change the request; the line with the path can still be unfolded
   * to look at it.
   */
  disabled: boolean;
}

export function WorktreeForm({
  branch,
  onBranchChange,
  createBranch,
  onCreateBranchChange,
  baseBranch,
  onBaseBranchChange,
  branchNames,
  location,
  disabled,
}: WorktreeFormProps) {
  const { t } = useTranslation("context");
  const options = branchNames.map((name) => ({ value: name, label: name }));
  const chooseParent = async () => {
    // No host method, no answer and an empty list all leave parent undefined, and the location
    // then stays as it was. Of several folders only the first would count. The parent's text field
    // is read-only, so this dialog is the one way to change it in the form.
    const [parent] =
      (await norvane()?.showOpenDialog?.({
        properties: ["openDirectory"],
        defaultFolder: location.parent,
      })) ?? [];
    if (parent) location.setParent(parent);
  };
  // The capital letter matters: JSX takes a lowercase tag for an HTML element instead of a
  // variable that holds a component.
  const Chevron = location.locationOpen ? ChevronDown : ChevronRight;
  return (
    <div className="flex flex-col gap-3">
      <Field label={t("codeWorkspace.branch", "分支")}>
        {createBranch ? (
          <Input
            value={branch}
            onChange={({ target }) => onBranchChange(target.value)}
            placeholder={t("codeWorkspace.branchPlaceholder", "新分支的名称")}
            spellCheck={false}
            disabled={disabled}
          />
        ) : (
          <Select
            value={branch || undefined}
            onValueChange={onBranchChange}
            options={options}
            placeholder={t("codeWorkspace.selectBranch", "选择分支")}
            disabled={disabled}
            className="w-full"
          />
        )}
      </Field>
      <label className="flex items-center justify-between gap-2">
        {t("codeWorkspace.createBranch", "为关联 worktree 新建分支")}
        <Switch checked={createBranch} onCheckedChange={onCreateBranchChange} disabled={disabled} />
      </label>
      {createBranch && options.length > 0 && (
        <Field label={t("codeWorkspace.baseBranch", "基于")}>
          <Select
            value={baseBranch || undefined}
            onValueChange={onBaseBranchChange}
            options={options}
            placeholder={t("codeWorkspace.selectBranch", "选择分支")}
            disabled={disabled}
            className="w-full"
          />
        </Field>
      )}
      <div className="flex flex-col gap-2">
        <Button
          variant="quiet"
          size="small"
          aria-expanded={location.locationOpen}
          title={location.fullPath}
          icon={<Chevron size={14} />}
          onClick={() => location.setLocationOpen(!location.locationOpen)}
          className="-ml-2 w-fit"
        >
          <span className="truncate">{shortenPath(location.fullPath, 48)}</span>
        </Button>
        {location.locationOpen && (
          <>
            <Field label={t("codeWorkspace.parentFolder", "上级文件夹")}>
              <Input
                value={location.parent}
                readOnly
                trailing={
                  <IconButton
                    size="small"
                    label={t("codeWorkspace.chooseFolder", "选择文件夹")}
                    disabled={disabled}
                    onClick={() => void chooseParent()}
                  >
                    <FolderOpen size={14} />
                  </IconButton>
                }
              />
            </Field>
            <Field label={t("codeWorkspace.folderName", "文件夹名称")}>
              <Input
                value={location.folderName}
                onChange={({ target }) => location.setFolderName(target.value)}
                spellCheck={false}
                disabled={disabled}
              />
            </Field>
          </>
        )}
      </div>
    </div>
  );
}
