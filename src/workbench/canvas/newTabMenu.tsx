import { FileText, FolderOpen, Plus } from "lucide-react";
import { useTranslation } from "react-i18next";
import { openFolderInSpace } from "#src/opening/localFiles.ts";
import { useWorkFolder } from "#src/opening/workFolder.ts";
import { contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { type MenuAction, MenuEntries } from "#src/ui/menuEntries.tsx";
import { keysOf } from "#src/ui/shortcuts.ts";
import { beginTab, canOpenFiles, openChosenFile, quickActionsIn } from "./tabCommands.ts";

/** "+" beside the tabs: what people can begin or open there. */
export function NewTabMenu({ context }: { context: TabContext }) {
  const { t } = useTranslation("context");
  const entries = useNewTabEntries(context);
  if (entries.length === 0) return null;
  return (
    <Menu>
      <MenuTrigger>
        <IconButton label={t("label.newTab", "新标签")}>
          <Plus size={16} />
        </IconButton>
      </MenuTrigger>
      <MenuContent align="start">
        <MenuEntries entries={entries} />
      </MenuContent>
    </Menu>
  );
}

/** The folder of the workspace, what the rooms offer, and any file. */
export function useNewTabEntries(context: TabContext): MenuAction[] {
  const { t } = useTranslation("context");
  const { spaceId } = context;
  const folder = useWorkFolder(spaceId, context.tabScopeKey);
  const name = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === spaceId)?.name);
  const entries: MenuAction[] = quickActionsIn(context).map((action) => ({
    label: t(action.shortLabelKey),
    icon: action.icon,
    shortcut: keysOf(`tabs.begin.${action.type}`),
    onSelect: () => void beginTab(action, context),
  }));
  if (folder && contextRegistry.getHandler("kivfolder"))
    entries.unshift({
      label: t("tab.agentWorkingDir", { name, defaultValue: "{{name}}的目录" }),
      icon: <FolderOpen size={16} />,
      onSelect: () => void openFolderInSpace(folder, context),
    });
  if (canOpenFiles())
    entries.push({
      label: t("tab.openFile", "打开文件…"),
      icon: <FileText size={16} />,
      shortcut: keysOf("tabs.open"),
      onSelect: () => void openChosenFile(context),
    });
  return entries;
}
