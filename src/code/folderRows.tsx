/*
 * Lists a workspace's folders as sidebar rows, leaving out those that the caller shows elsewhere.
 * Each row watches the health of its own folder, opens it in a tab when pressed and can take it
 * off the list.
 */
import { Folder, FolderX, X } from "lucide-react";
import { useTranslation } from "react-i18next";
import { isSamePath } from "#src/services/paths.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { useFolderHealth } from "#src/spaces/workingDirHealth.ts";
import { IconButton } from "#src/ui/button.tsx";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { openFolderTab } from "./folderTabs.ts";
import { removeFromFolders, useSpaceFolders } from "./spaceFolders.ts";
import type { ContextFolderEntry } from "./useContextFolderStore.ts";

export interface FolderRowsProps {
  place: TabContext;
  /** The folders that stand elsewhere on the page. */
  except?: readonly string[];
}

const NONE: readonly string[] = [];

/** The folders of this computer that were opened beside the tasks of a workspace, or added to it. */
export function FolderRows({ place, except = NONE }: FolderRowsProps) {
  // Without a workspace, the tab scope's key stands in to find the folders.
  const folders = useSpaceFolders(place.spaceId ?? place.tabScopeKey);
  // Paths are compared with `isSamePath`, not as plain strings, and a folder is dropped at its
  // first match.
  const shown = folders.filter(([, { rootPath }]) => !except.some((path) => isSamePath(path, rootPath)));
  return shown.map(([id, folder]) => (
    <FolderRow key={id} id={id} folder={folder} onOpen={() => openFolderTab(folder.rootPath, place)} />
  ));
}

/**
 * A component of its own, as the health hook has to be called once per folder and the number of
 * folders varies.
 */
function FolderRow({ id, folder, onOpen }: { id: string; folder: ContextFolderEntry; onOpen: () => void }) {
  const { t } = useTranslation("context");
  const { status } = useFolderHealth(folder.rootPath);
  // Other states, such as a folder that isn't allowed yet, look like a normal row. A missing one
  // can still be pressed, which leads to the pane where it can be looked for again.
  const isGone = status === "missing";
  return (
    <SidebarRow
      label={folder.title}
      leading={isGone ? <FolderX /> : <Folder />}
      trailing={
        <span title={folder.rootPath} className="max-w-60 truncate">
          {isGone ? t("folder.status.pathInvalid", "已失效") : folder.rootPath}
        </span>
      }
      actions={
        <IconButton
          size="small"
          label={t("folder.actions.remove", "从列表移除")}
          onClick={() => removeFromFolders(id)}
        >
          <X size={14} />
        </IconButton>
      }
      onClick={onOpen}
    />
  );
}
