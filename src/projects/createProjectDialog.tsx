/*
 * Collects a name and a description and creates a project with its workspace from them. Submitting
 * checks the organisation and the name, then creates, opens the new project, reports success and
 * closes, in that order. On failure the dialog stays open with what was typed. One busy flag
 * governs the fields, the buttons and the dialog itself while the request runs.
 */
import { type FormEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { accounts } from "#src/services/accountsPort.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { createProjectWithWorkspace } from "#src/spaces/projectWorkspaces.ts";
import { openProject } from "#src/spaces/useProjectStore.ts";
import { Button } from "#src/ui/button.tsx";
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { toast } from "#src/ui/toast.tsx";

/**
 * Limits what can be typed, before the trimming at submit, so the name sent is never longer than
 * this.
 */
export const PROJECT_NAME_LENGTH = 100;
export const PROJECT_DESCRIPTION_LENGTH = 2_000;

/** Names a new project. Its maker gets a workspace for it, too. */
export function CreateProjectDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation("project");
  const [name, setName] = useState("");
  const [description, setDescription] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  const submit = async (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would reload the page.
    event.preventDefault();
    // A second submit during a running request would create a second project.
    if (isBusy) return;
    // Read at submit and not when the dialog opens, so the project goes to the organisation
    // selected at that moment.
    const organizationId = accounts().organizationId();
    if (!organizationId) return void toast.error(t("createProjectDialog.selectOrganization", "请先选择组织"));
    // The button is disabled for a blank name already; this check holds for any other way the form
    // gets submitted. A name of spaces only counts as blank.
    if (!name.trim()) return void toast.error(t("createProjectDialog.nameRequired", "请输入 Project 名称"));
    setIsBusy(true);
    try {
      // Waits for the project id, which opening the project needs. If this throws, nothing is
      // opened and the dialog doesn't close.
      const projectId = await createProjectWithWorkspace({
        organization_id: organizationId,
        name: name.trim(),
        description: description.trim(),
      });
      openProject(projectId);
      toast.success(t("createProjectDialog.created", "Project 已创建"));
      onClose();
    } catch (error) {
      toast({
        title: t("createProjectDialog.createFailed", "Project 创建失败"),
        description: (error as Error).message,
        variant: "destructive",
      });
      // Released only after a failure, so that the user can try again with the same text. After
      // success the flag stays set, as onClose has already been called and nothing more should be
      // submitted.
      setIsBusy(false);
    }
  };
  // Only the description counts as written text for WritingDialog; a name alone, or a description
  // of blanks, doesn't.
  return (
    <WritingDialog
      onClose={onClose}
      isWritten={description.trim() !== ""}
      isBusy={isBusy}
      closeLabel={t("common:close", "关闭")}
    >
      <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-4">
        <DialogHeader>
          <DialogTitle>{t("createProjectDialog.title", "新建 Project")}</DialogTitle>
          <DialogDescription>
            {t(
              "createProjectDialog.introduction",
              "Project 用任务串起成员、Agent、讨论、资产与执行记录；Project 不拥有团队共享本地目录，也不会额外创建项目专属 Agent。",
            )}
          </DialogDescription>
        </DialogHeader>
        <Field label={t("createProjectDialog.nameLabel", "名称")}>
          <Input
            value={name}
            maxLength={PROJECT_NAME_LENGTH}
            disabled={isBusy}
            placeholder={t("createProjectDialog.namePlaceholder", "例如：发布准备")}
            onChange={({ target }) => setName(target.value)}
          />
        </Field>
        <Field
          label={t("createProjectDialog.descriptionLabel", "描述")}
          hint={t(
            "createProjectDialog.workspaceNotice",
            "创建后会为当前成员在该 Project 下新建私有执行工作空间，并绑定当前设备、准备默认工作目录；不会新建项目专属 Agent。Agent 产物会回流到 Project，并按团队权限共享。",
          )}
        >
          <Textarea
            rows={3}
            value={description}
            maxLength={PROJECT_DESCRIPTION_LENGTH}
            disabled={isBusy}
            placeholder={t("createProjectDialog.descriptionPlaceholder", "这个 Project 要一起完成什么？")}
            onChange={({ target }) => setDescription(target.value)}
          />
        </Field>
        <DialogFooter>
          <Button disabled={isBusy} onClick={onClose}>
            {t("createProjectDialog.cancel", "取消")}
          </Button>
          <Button type="submit" variant="primary" disabled={!name.trim()} loading={isBusy}>
            {t("createProjectDialog.create", "创建")}
          </Button>
        </DialogFooter>
      </form>
    </WritingDialog>
  );
}
