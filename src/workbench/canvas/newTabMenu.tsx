/*
 * Offers two ways to begin a tab. One button goes to the home page of its tab scope; the other
 * opens a menu built from useNewTabEntries. That hook gathers the quick actions of the place,
 * drops those whose app is disabled, and adds the working folder and the file chooser around them.
 * Choosing an entry runs its onSelect, which hands the same context on to the command that opens
 * the tab.
 */
import { FileText, FolderOpen, Plus } from "lucide-react";
import { useTranslation } from "react-i18next";
import { openWorkFolder, useRemoteFolder } from "#src/opening/remoteFolder.ts";
import { useWorkFolder } from "#src/opening/workFolder.ts";
import { useIsAppEnabled } from "#src/resources/appSettings.ts";
import { contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import { tabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { type MenuAction, MenuEntries } from "#src/ui/menuEntries.tsx";
import { keysOf } from "#src/ui/shortcuts.ts";
import { openHome } from "../home/homeTabs.ts";
import { beginTab, canOpenFiles, openChosenFile, quickActionsIn } from "./tabCommands.ts";

/** "+" beside the tabs of a task: a page with all that can be begun there. Where no tab is open, it shows already. */
export function NewTabButton({ context }: { context: TabContext }) {
  const { t } = useTranslation("context");
  return (
    <IconButton
      label={t("label.newTab", "新标签")}
      data-new-tab=""
      onClick={() => {
        // Read from the store at the click, so the button needn't follow the tabs. With an empty
        // order the page is on screen already, and the keyboard only moves to its first app entry,
        // if there is one.
        const isEmpty = tabScope(context.tabScopeKey).order.length === 0;
        if (isEmpty) document.querySelector<HTMLElement>("[data-app-entry]")?.focus();
        else openHome(context);
      }}
    >
      <Plus size={16} />
    </IconButton>
  );
}

/** "+" beside the tabs of a Drive, whose first tab is its home: what people can begin or open there. */
export function NewTabMenu({ context }: { context: TabContext }) {
  const { t } = useTranslation("context");
  const entries = useNewTabEntries(context);
  // Without entries there is no button either, as its menu would open empty.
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

export interface NewTabEntry extends Pick<MenuAction, "icon"> {
  id: string;
  label: string;
  onSelect: () => unknown;
  shortcut?: string | undefined;
}

/** The folder of the workspace, what the rooms offer, and any file. */
export function useNewTabEntries(context: TabContext): NewTabEntry[] {
  const { t } = useTranslation("context");
  const { spaceId } = context;
  const remoteFolder = useRemoteFolder(spaceId);
  // The folder found for this tab scope wins; the remote one counts only where that is null or
  // undefined.
  const folder = useWorkFolder(spaceId, context.tabScopeKey) ?? remoteFolder;
  const name = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === spaceId)?.name);
  const isAppEnabled = useIsAppEnabled(spaceId);
  // Narrows the list twice: quickActionsIn has already left out what needs a workspace when
  // spaceId is null, and here go the apps that are switched off.
  const actions = quickActionsIn(context).filter(({ appId }) => isAppEnabled(appId));
  const entries = actions.map((action): NewTabEntry => ({
    id: action.type,
    label: t(action.shortLabelKey),
    icon: action.icon,
    shortcut: keysOf(`tabs.begin.${action.type}`),
    onSelect: () => beginTab(action, context),
  }));
  // Put in front of the quick actions, and only if a pane for folders is registered; a folder
  // alone isn't enough.
  if (folder && contextRegistry.getHandler("kivfolder"))
    entries.unshift({
      id: "workspace",
      label: t("tab.agentWorkingDir", { name, defaultValue: "{{name}}的目录" }),
      icon: <FolderOpen size={16} />,
      onSelect: () => openWorkFolder(context),
    });
  // Comes last. With both extras and the actions note and sketch, the ids run workspace, note,
  // sketch, file.
  if (canOpenFiles())
    entries.push({
      id: "file",
      label: t("tab.openFile", "打开文件…"),
      icon: <FileText size={16} />,
      shortcut: keysOf("tabs.open"),
      onSelect: () => openChosenFile(context),
    });
  return entries;
}
