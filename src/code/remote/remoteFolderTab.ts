/*
 * Registers the tab type whose pane shows a remote folder, with the tab's id as the space and its
 * meta holding the root path and the shown file. A file chosen in the pane is handed to
 * keepShownFile, and the pane reads it back from the meta.
 */
import { Monitor } from "lucide-react";
import { createElement } from "react";
import { text } from "#src/bridge/values.ts";
import { REMOTE_FOLDER_TYPE } from "#src/opening/remoteFolder.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { type ContextTabItem, contextRegistry } from "#src/shell/contextRegistry.ts";
import { late } from "#src/ui/late.ts";
import { keepShownFile } from "../folderTabs.ts";

/**
 * Shared by the lazy component and the prefetch, so a prefetched module is the one that is drawn.
 */
const load = () => import("./remoteFolderPane.tsx");
const RemoteFolderPane = late(load);

/** Where a workspace works on another device stands in a tab, named by the workspace. */
export function registerRemoteFolderTab(): void {
  contextRegistry.register({
    type: REMOTE_FOLDER_TYPE,
    appId: REMOTE_FOLDER_TYPE,
    persistOnly: true,
    keepAlive: true,
    prefetch: load,
    // The root path is the key: another path mounts a new pane without the old one's state.
    renderPane: (tab, { tabScopeKey }) =>
      createElement(RemoteFolderPane, {
        key: pathOf(tab),
        spaceId: tab.id,
        rootPath: pathOf(tab),
        title: labelOf(tab),
        shownFile: text(tab.meta?.["file_path"]),
        onShowFile: (path) => keepShownFile(tab.tabKey, tabScopeKey, path),
        place: `${tabScopeKey}/${tab.tabKey}`,
      }),
    getTabLabel: labelOf,
    getTabIcon: () => createElement(Monitor),
    appMeta: {
      idField: "",
      resolve: (tab) => ({
        current_folder_path: pathOf(tab),
        current_file_path: text(tab.meta?.["file_path"]) ?? null,
      }),
    },
  });
}

const pathOf = ({ meta }: ContextTabItem) => text(meta?.["path"]) ?? "";

const labelOf = (tab: ContextTabItem) => tab.title || fileNameOf(pathOf(tab)) || pathOf(tab);
