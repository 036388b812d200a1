import { createElement, lazy } from "react";
import { text } from "#src/bridge/values.ts";
import { type ContextTabItem, contextRegistry } from "#src/shell/contextRegistry.ts";
import { FileIcon } from "./pane/fileIcon.tsx";

const load = () => import("./pane/filePane.tsx");
const FilePane = lazy(load);

/** Once a window. */
export function start(): void {
  contextRegistry.register({
    type: "file",
    appId: "kivfiles",
    backendAliases: ["kivfiles"],
    // what lies on this computer no server knows of
    persistOnly: true,
    keepAlive: true,
    transientMeta: ["line", "opened_at"],
    prefetch: load,
    // opened again, it leads to the line once more
    renderPane: (tab, { tabScopeKey }) =>
      createElement(FilePane, { key: `${tab.id}:${String(tab.meta?.["opened_at"])}`, tab, tabScopeKey }),
    getTabIcon: ({ id, title }) => createElement(FileIcon, { name: title ?? id }),
    appMeta: {
      idField: "file_path",
      resolve: (tab) => (localPathOf(tab) ? { current_file_path: localPathOf(tab) } : {}),
    },
    attachToChat: {
      refType: "code_file",
      buildRef: (tab) => {
        const path = localPathOf(tab);
        return path ? { resourceId: path, label: tab.title ?? path } : undefined;
      },
    },
  });
}

const localPathOf = ({ meta }: ContextTabItem) => text(meta?.["path"]);
