/*
 * Connects files to the window by handing callbacks to the registries of its other parts. At the
 * start the host first learns the paths of the tabs already in the store; then the picture view,
 * the address opener, the file holder and the tab type are registered.
 */
import { createElement } from "react";
import { norvane } from "#src/bridge/host.ts";
import { text } from "#src/bridge/values.ts";
import { registerPreview } from "#src/opening/previewPort.ts";
import { createLogger } from "#src/services/log.ts";
import { late } from "#src/ui/late.ts";
import { registerPictureView } from "#src/ui/picture.tsx";
import { type ContextTabItem, contextRegistry } from "#src/shell/contextRegistry.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { mayCloseFile, registerFileHolder } from "./closing.ts";
import { FileIcon } from "./fileIcon.tsx";
import { tryOpenPreviewableDirectUrl, viewPicture } from "./openPreview.ts";
import { prefetchTextEditor } from "./textEditor.ts";

/**
 * Serves both the pane and the registry's `prefetch`. The editor's code starts loading beside the
 * pane's, not after it.
 */
const load = () => {
  prefetchTextEditor();
  return import("./pane/filePane.tsx");
};
const FilePane = late(load);

const log = createLogger("Files");

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  const { scopes } = useSpaceContextTabsStore.getState();
  // Tabs of all scopes count, not just those of one; a tab without a path drops out below through
  // the empty list.
  const tabs = Object.values(scopes).flatMap(({ items }) => Object.values(items));
  // Without a host, or without this method on it, nothing happens. A failure is only logged, so
  // the registrations don't depend on it.
  norvane()
    ?.fileSystem?.keepChosenFiles?.(tabs.flatMap((tab) => localPathOf(tab) ?? []))
    .catch((error) => log.warn("files that no tab shows stay open to Norvane:", error));
  registerPictureView(viewPicture);
  registerPreview((address) => /^https?:/i.test(address) && tryOpenPreviewableDirectUrl(address));
  registerFileHolder((path) => {
    // Reads the store anew at each call, as the `scopes` from the start would miss later tabs. A
    // file open in two scopes gives 2.
    const { scopes } = useSpaceContextTabsStore.getState();
    return Object.values(scopes).filter(({ items }) => items[contextRegistry.buildTabKey("file", path)])
      .length;
  });
  contextRegistry.register({
    type: "file",
    appId: "kivfiles",
    backendAliases: ["kivfiles"],
    // what lies on this computer no server knows of
    persistOnly: true,
    keepAlive: true,
    transientMeta: ["line", "part", "opened_at"],
    prefetch: load,
    // opened again, it leads to the line once more
    renderPane: (tab, context) =>
      createElement(FilePane, { key: String(tab.meta?.["opened_at"]), tab, context }),
    beforeClose: (tab) => mayCloseFile(tab.id),
    getTabIcon: ({ id, title }) => createElement(FileIcon, { name: title ?? id }),
    appMeta: {
      idField: "file_path",
      // A tab without a path adds no key at all, rather than an empty `current_file_path`.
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
