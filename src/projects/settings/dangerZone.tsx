/*
 * Offers archiving, restoring and trashing of a project to its owner or to an admin of the
 * organisation. Archiving and trashing share one path: unsaved work is settled first, then the
 * request is sent, the page is left and the list of spaces is loaded again. Restoring takes a
 * shorter path, which stays on the page. One busy flag disables the buttons of both rows while a
 * request runs.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { PROJECT, type ProjectRecord } from "#protocol/api/project.ts";
import { useHasRole } from "#src/accounts/ownRole.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { type DirtyExitChoice, settleUnsavedWork } from "#src/shell/dirtyExitConfirm.ts";
import { discardWithSpace } from "#src/shell/spaceDeletion.ts";
import { listUnsavedResourcesForSpace } from "#src/shell/unsavedResources.ts";
import { leaveProject } from "#src/spaces/useProjectStore.ts";
import { reloadSpaces } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { NameConfirmDialog } from "#src/ui/nameConfirmDialog.tsx";
import { ListCard, SettingsRow } from "#src/ui/page.tsx";
import { toast } from "#src/ui/toast.tsx";

/** Puts the project away: archived it can be read, in the trash it waits for 30 days. */
export function ProjectDangerZone({ project }: { project: ProjectRecord }) {
  const { t } = useTranslation(["project", "space"]);
  const [isAsking, setIsAsking] = useState(false);
  const [isBusy, setIsBusy] = useState(false);
  const runsOrganization = useHasRole("admin");
  // The return stands below the hooks, since React needs the same hooks in the same order on each
  // render. An owner passes without the organisation role, and an admin passes with whatever role
  // they have in the project.
  if (project.my_role !== "owner" && !runsOrganization) return null;

  // Takes the request as a function so that nothing is sent before the unsaved work is settled.
  // The answer is handed on to it, because trashing proceeds differently after "discard".
  const change = async (request: (choice: DirtyExitChoice) => Promise<unknown>, done: string) => {
    setIsBusy(true);
    try {
      const choice = await settleUnsavedWork({
        resources: listUnsavedResourcesForSpace(project.id),
        reason: "space-delete",
        spaceName: project.name,
      });
      // Cancelling ends quietly: no request, no message, and the finally block enables the buttons
      // again.
      if (choice === "cancel") return;
      await request(choice);
      toast.success(done);
      // Comes after the request has succeeded, so a failed one leaves the person on the project's
      // page.
      leaveProject();
      await reloadSpaces(project.organization_id);
    } catch (error) {
      toast.error(failureText(error, t("task.actionFailed", "操作失败，请重试")));
      // The message is already on screen; throwing again lets the caller know that the action
      // failed. The trash dialog receives that rejection through the promise it gets from
      // onConfirm.
      throw error;
    } finally {
      setIsBusy(false);
    }
  };
  // No dialog waits for this result, so the rejection that change passes on is swallowed here,
  // after its message was shown.
  const archive = () =>
    change(
      () => apiService.call(PROJECT.ARCHIVE(project.id), { method: "POST" }),
      t("danger.archived", "Project 已归档"),
    ).catch(() => undefined);
  // Reloading the spaces is what brings in the record without is_archived, and with it the other
  // title and button. Failures are caught here, so the flag is reset on both paths.
  const restore = async () => {
    setIsBusy(true);
    try {
      await apiService.call(PROJECT.RESTORE(project.id), { method: "POST" });
      await reloadSpaces(project.organization_id);
    } catch (error) {
      toast.error(failureText(error, t("task.actionFailed", "操作失败，请重试")));
    }
    setIsBusy(false);
  };
  const trash = () => {
    // Kept as a function because after "discard" it is discardWithSpace that receives it, along
    // with the project's id. With another answer that isn't "cancel" it is called directly.
    const request = () => apiService.call(PROJECT.TRASH(project.id), { method: "POST" });
    return change(
      (choice) => (choice === "discard" ? discardWithSpace(project.id, request) : request()),
      t("danger.trashed", "Project 已移入回收站"),
    );
  };
  return (
    <ListCard title={t("space:danger.title", "危险操作")}>
      <li>
        <SettingsRow
          title={project.is_archived ? t("others.archived", "已归档") : t("danger.archive", "归档 Project")}
          hint={t("danger.archiveHint", "所有内容保留，但不能再修改。组织管理员可以恢复。")}
        >
          <Button disabled={isBusy} onClick={() => void (project.is_archived ? restore() : archive())}>
            {project.is_archived ? t("others.restore", "恢复") : t("danger.archiveAction", "归档")}
          </Button>
        </SettingsRow>
      </li>
      <li>
        <SettingsRow
          title={t("danger.trash", "删除 Project")}
          hint={t("danger.trashHint", "移入回收站，30 天内可以恢复。")}
        >
          <Button variant="danger" disabled={isBusy} onClick={() => setIsAsking(true)}>
            {t("danger.trashAction", "删除…")}
          </Button>
        </SettingsRow>
      </li>
      <NameConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        name={project.name}
        title={t("danger.trashTitle", "删除「{{name}}」？", { name: project.name })}
        items={[
          t("danger.itemMembers", "所有成员都不能再打开它"),
          t("danger.itemAssets", "其中的资产随它一起进入回收站，恢复后仍在原处"),
          t("danger.itemFolders", "成员电脑上的工作目录不受影响"),
        ]}
        inputLabel={t("danger.inputLabel", "请输入 Project 名称以确认：")}
        confirmText={t("danger.trash", "删除 Project")}
        onConfirm={trash}
      />
    </ListCard>
  );
}
