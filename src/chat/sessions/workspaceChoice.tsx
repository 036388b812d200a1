import { Folder, FolderOpen, Plus } from "lucide-react";
import { useTranslation } from "react-i18next";
import { resolveRunLocation } from "#src/spaces/runLocation.ts";
import { folderToTellApart } from "#src/spaces/sameNames.ts";
import { useCreateSpaceDialogStore } from "#src/spaces/useCreateSpaceDialogStore.ts";
import { isProject, useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
import { Choice } from "./choices/choice.tsx";
import { moveNewTask, moveNewTaskToFolder } from "./newTask.ts";

/** Chooses the workspace in which a new task is done. */
export function WorkspaceChoice({ spaceId }: { spaceId: string }) {
  const { t } = useTranslation(["chat", "space"]);
  const spaces = useSpaceStore((state) => state.spaces);
  const current = spaces.find(({ id }) => id === spaceId);
  // for a project each member works in one place
  if (!current || isProject(current)) return null;
  // an agent works where the workspace's folder is
  const workspaces = workspacesOf(spaces, current.organization_id).filter(
    ({ id }) => id === spaceId || resolveRunLocation({ spaceId: id }) !== "remote",
  );
  return (
    <Choice
      label={t("newTask.workspace", "在哪个工作空间")}
      icon={<Folder size={14} />}
      current={workspaces.find(({ id }) => id === spaceId)?.name}
      entries={[
        {
          label: t("newTask.openFolder", "打开文件夹…"),
          icon: <FolderOpen />,
          onSelect: () => void moveNewTaskToFolder(spaceId),
        },
        "separator",
        ...workspaces.map((workspace) => ({
          label: workspace.name,
          suffix: folderToTellApart(workspace, workspaces),
          checked: workspace.id === spaceId,
          exclusive: true,
          onSelect: () => moveNewTask(spaceId, workspace.id),
        })),
        "separator",
        {
          label: t("space:create.title", "创建工作空间"),
          icon: <Plus />,
          onSelect: () => useCreateSpaceDialogStore.getState().openCreate((id) => moveNewTask(spaceId, id)),
        },
      ]}
    />
  );
}
