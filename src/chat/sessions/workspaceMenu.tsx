import { Folder, FolderOpen } from "lucide-react";
import type { ReactElement } from "react";
import { useTranslation } from "react-i18next";
import { openFolder } from "#src/spaces/openFolder.ts";
import { resolveRunLocation } from "#src/spaces/runLocation.ts";
import { folderToTellApart } from "#src/spaces/sameNames.ts";
import { useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries, type MenuEntry } from "#src/ui/menuEntries.tsx";
import { toast } from "#src/ui/toast.tsx";

/** The organisation's workspaces whose folder is on this computer, and the way to another folder. */
export function useWorkspaceEntries(
  organizationId: string,
  onChoose: (workspaceId: string) => void,
): MenuEntry[] {
  const { t } = useTranslation("chat");
  const spaces = useSpaceStore((state) => state.spaces);
  const chooseFolder = async () => {
    try {
      const workspaceId = await openFolder();
      if (workspaceId) onChoose(workspaceId);
    } catch (error) {
      toast.error((error as Error).message);
    }
  };
  return [
    { heading: t("newTask.workspace", "在哪个工作空间") },
    ...workspacesOf(spaces, organizationId)
      .filter(({ id }) => resolveRunLocation({ spaceId: id }) !== "remote")
      .map((workspace) => ({
        label: workspace.name,
        suffix: folderToTellApart(workspace, spaces),
        icon: <Folder />,
        onSelect: () => onChoose(workspace.id),
      })),
    "separator",
    {
      label: t("newTask.openFolder", "打开文件夹…"),
      icon: <FolderOpen />,
      onSelect: () => void chooseFolder(),
    },
  ];
}

interface WorkspaceMenuProps {
  organizationId: string;
  onChoose: (workspaceId: string) => void;
  /** The button that opens the menu. */
  children: ReactElement;
}

/** Asks in which workspace something shall go on. */
export function WorkspaceMenu({ organizationId, onChoose, children }: WorkspaceMenuProps) {
  const entries = useWorkspaceEntries(organizationId, onChoose);
  return (
    <Menu>
      <MenuTrigger>{children}</MenuTrigger>
      <MenuContent align="end">
        <MenuEntries entries={entries} />
      </MenuContent>
    </Menu>
  );
}
