/*
 * Teaches the context registry how a tab that shows a folder is drawn, labelled, restored, created
 * and selected, and offers functions that open such a tab, move it and keep its shown file. The
 * folder store holds the entry of each folder added here, and its folder id serves as the tab's
 * id, while the tab's meta repeats path and kind and adds what is on view. Opening runs from
 * openFolderTab, which picks the view, to openExecutionRootTab, which adds the store entry before
 * it builds the tab from the id. The pane reports its file back through keepShownFile, which
 * writes it into the meta that the next render reads.
 */
import { Folder, FolderOpen } from "lucide-react";
import { createElement } from "react";
import { text } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";
import { fileNameOf, isSamePath, normalizeSlashPath, pathBelow } from "#src/services/paths.ts";
import { type ContextTabItem, contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { chooseWorkFolder } from "#src/spaces/chooseFolder.ts";
import { resolveSpaceWorkingDir, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { late } from "#src/ui/late.ts";
import { mayCloseRoot } from "./folder/openInRoots.ts";
import { folderEntry, useContextFolderStore } from "./useContextFolderStore.ts";
import { useKivCodeStore } from "./pane/useKivCodeStore.ts";

/**
 * One import function serves both the lazy pane and the registry's prefetch. A module is evaluated
 * once, so a prefetch that came first leaves the pane nothing more to fetch.
 */
const load = () => import("./folder/folderPane.tsx");
const KivFolderPane = late(load);

/** Folders of this computer stand in tabs. */
export function registerFolderTabs(): void {
  contextRegistry.register({
    type: "kivfolder",
    appId: "kivfolder",
    backendAliases: ["folder"],
    persistOnly: true,
    keepAlive: true,
    transientMeta: ["reveal_path"],
    prefetch: load,
    // Everything the pane shows is read from the tab's meta at each render, so a change to the
    // pane has to go through the tabs store to last.
    renderPane(tab, { spaceId, tabScopeKey, isPaneActive }) {
      // Meta can come from a saved session, so the value is checked below against the two known
      // views; anything else becomes undefined.
      const view = text(tab.meta?.["preferredView"]);
      return createElement(KivFolderPane, {
        rootPath: pathOf(tab) ?? "",
        kind: tab.meta?.["kind"] === "sandbox" ? "sandbox" : "user",
        title: labelOf(tab),
        revealPath: text(tab.meta?.["reveal_path"]),
        shownFile: shownFileOf(tab),
        // The tab key and its scope are bound here, so the pane itself needs to hand over just the
        // path, or undefined when no file shows.
        onShowFile: (path) => keepShownFile(tab.tabKey, tabScopeKey, path),
        preferredView: view === "code" || view === "folder" ? view : undefined,
        spaceId,
        resourceId: tab.id,
        contextScopeKey: tabScopeKey,
        contextTabKey: tab.tabKey,
        isPaneActive,
      });
    },
    getTabLabel: labelOf,
    getTabIcon: () => createElement(FolderOpen),
    // The comparison is with undefined and not for truth, so that an empty relative path would
    // still count as lying within the folder.
    holds: (tab, { type, id }) => type === "file" && pathBelow(pathOf(tab) ?? "", id) !== undefined,
    // For a restored tab the folder store has the last word on title, path and kind, while the
    // rest of the saved meta, such as file_path, stays. Without a store entry the saved item is
    // returned unchanged.
    resolveTabItem(id, { persistedItem }) {
      const entry = entryOf(id);
      if (!persistedItem || !entry) return persistedItem;
      const { rootPath, kind, title } = entry;
      return { ...persistedItem, title, meta: { ...persistedItem.meta, path: rootPath, kind } };
    },
    appMeta: {
      idField: "",
      // The kind decides under which key the path goes: a user folder "/a/b" with no file open
      // gives current_folder_path "/a/b" and current_file_path null, a sandbox gives sandbox_path
      // instead.
      resolve(tab) {
        const path = pathOf(tab);
        if (!path) return {};
        const folder = tab.meta?.["kind"] === "sandbox" ? "sandbox_path" : "current_folder_path";
        // The file selected in the code pane comes before the one kept in the tab. The lookup is
        // by the exact path string, so the path must be spelled as it was when the git context was
        // stored.
        const ofCode = useKivCodeStore.getState().gitContextByPath[path]?.selectedFile;
        return { [folder]: path, current_file_path: ofCode ?? shownFileOf(tab) ?? null };
      },
    },
    attachToChat: {
      refType: "folder",
      // The reference names the folder by its path, not by the folder id that the tab uses. A tab
      // without a path yields no reference.
      buildRef(tab) {
        const path = pathOf(tab);
        const kind = tab.meta?.["kind"] ?? "user";
        return path ? { resourceId: path, label: labelOf(tab), meta: { kind } } : undefined;
      },
    },

    // Leaves the store untouched when the chooser yields no path, and answers undefined. Otherwise
    // the folder is added first, because the id of the new tab comes from the store.
    async create({ spaceId, tabScopeKey }) {
      const rootPath = (await chooseWorkFolder(resolveSpaceWorkingDir(spaceId)))?.path;
      if (!rootPath) return undefined;
      const title = titleOf(rootPath);
      const folders = useContextFolderStore.getState();
      const { folderId } = folders.addUserFolder(spaceId ?? tabScopeKey, { rootPath, kind: "user", title });
      return { id: folderId, title };
    },
    quickAction: {
      icon: createElement(Folder, { size: 16 }),
      labelKey: "context:folder.labels.openFolder",
      shortLabelKey: "context:folder.labels.openFolder",
    },
    // The tab's own path comes first and the store's entry stands in for it. Selection takes the
    // same way as opening, so the workspace's own folder may come up in the code view.
    onSelect(tab, context) {
      const path = pathOf(tab) ?? entryOf(tab.id)?.rootPath;
      if (path) openFolderTab(path, context, text(tab.meta?.["reveal_path"]));
    },
    onRefresh: ({ id }) => useContextFolderStore.getState().refreshFolder(id),
    beforeClose: (tab, { tabScopeKey }) => mayCloseRoot(tabScopeKey, pathOf(tab) ?? ""),
  });
}

/** Shows a folder beside what the person works on; the one in which the workspace works as what it is. */
export function openFolderTab(path: string, { spaceId, tabScopeKey }: TabContext, revealPath?: string): void {
  // Without a space id nothing is found, and the view below then falls to "folder".
  const space = useSpaceStore.getState().spaces.find(({ id }) => id === spaceId);
  const workingDir = resolveSpaceWorkingDir(spaceId);
  // The check for undefined comes first, as a workspace need not have a working folder to compare
  // with.
  const isRoot = workingDir !== undefined && isSamePath(workingDir, path);
  // The code view needs three things at once: the path is the workspace's own folder, the
  // workspace is of type "code", and a handler for "kivcode" is registered. A folder below the
  // working folder fails the first test and opens as a plain folder.
  const view =
    isRoot && space?.working_dir_type === "code" && contextRegistry.getHandler("kivcode") ? "code" : "folder";
  openExecutionRootTab({ workingDir: path, view, tabScopeKey, spaceId, revealPath });
}

export interface ExecutionRoot {
  workingDir: string;
  /**
   * Decides the type of tab and also its identity: "code" is known by its path, "folder" by an id
   * from the folder store.
   */
  view: "code" | "folder";
  tabScopeKey: string;
  /**
   * When null, the tab scope's key takes its place as the owner in the folder store.
   */
  spaceId: string | null;
  revealPath?: string | undefined;
}

export function openExecutionRootTab({
  workingDir,
  view,
  tabScopeKey,
  spaceId,
  revealPath,
}: ExecutionRoot): void {
  // Normalized before anything else, since the path becomes a tab's id or a stored root, and two
  // spellings would otherwise count as two folders. An empty result opens nothing.
  const rootPath = normalizeSlashPath(workingDir);
  if (!rootPath) return;
  const title = titleOf(rootPath);
  // An absent or empty revealPath adds no key at all, so it can't overwrite one in the meta merged
  // further down.
  const meta = { path: rootPath, ...(revealPath && { reveal_path: revealPath }) };
  if (view === "code")
    return openTab(tabScopeKey, {
      type: "kivcode",
      id: rootPath,
      title,
      meta: { ...meta, preferredView: "code" },
    });
  const { addSpaceFolder } = useContextFolderStore.getState();
  const { folderId } = addSpaceFolder(spaceId ?? tabScopeKey, { rootPath, kind: "user", title });
  // Undefined if the folder has no tab in this scope yet; spreading that adds nothing. In the meta
  // below the old values go first, so file_path survives while path and kind are set anew.
  const open = tabScope(tabScopeKey).items[contextRegistry.buildTabKey("kivfolder", folderId)];
  openTab(tabScopeKey, {
    type: "kivfolder",
    id: folderId,
    title,
    // an open one goes on showing what it shows
    meta: { ...open?.meta, ...meta, kind: "user" },
  });
}

/** Leads a folder's tab to where the person has shown that the folder lies now. */
export function relocateFolderTab(
  folderId: string,
  path: string,
  { spaceId, tabScopeKey }: TabContext,
): void {
  const folders = useContextFolderStore.getState();
  const rootPath = normalizeSlashPath(path);
  const title = titleOf(rootPath);
  // If the store has no folder to relocate under this id, the new place is added as a folder of
  // its own, so there is an id to go on with either way.
  const newId =
    folders.relocateUserFolder(folderId, rootPath, title)?.newFolderId ??
    folders.addSpaceFolder(spaceId ?? tabScopeKey, { rootPath, kind: "user", title }).folderId;
  // The key is built from the id, so a new id means a new key, and the tab has to be moved from
  // one to the other. The array has exactly two ids, which is why neither key can be undefined
  // below.
  const [oldKey, newKey] = [folderId, newId].map((id) => contextRegistry.buildTabKey("kivfolder", id));
  useSpaceContextTabsStore
    .getState()
    .replaceTabKey(tabScopeKey, oldKey!, newKey!, newId, { path: rootPath, kind: "user" });
}

/**
 * Keeps which file shows with the tab, so that it is there after a restart, and the agent knows where the person is.
 */
export function keepShownFile(tabKey: string, scopeKey: string, path: string | undefined): void {
  const { items } = tabScope(scopeKey);
  const tab = items[tabKey];
  // The pane may report after its tab was closed; going on would open the tab again.
  if (!tab) return;
  const { type, id, title, meta } = tab;
  // An undefined path replaces the former file_path, so a file that no longer shows isn't brought
  // back.
  const next = { ...meta, file_path: path };
  // Opening under the same type and id is how the meta of the existing tab is replaced.
  useSpaceContextTabsStore
    .getState()
    .openResourceTab(scopeKey, { type, id, ...(title && { title }), meta: next, silent: true });
}

const shownFileOf = ({ meta }: ContextTabItem) => text(meta?.["file_path"]);

/**
 * Reads the store at the moment of the call and subscribes to nothing, so it suits handlers but
 * wouldn't make a component render again.
 */
const entryOf = (folderId: string) => folderEntry(useContextFolderStore.getState(), folderId);

const pathOf = ({ meta }: ContextTabItem) => text(meta?.["path"]);

/**
 * Where no file name can be taken from the path, the whole path becomes the title, so it is never
 * empty for a path that isn't.
 */
const titleOf = (rootPath: string) => fileNameOf(rootPath) || rootPath;

function labelOf({ title, meta }: ContextTabItem): string {
  // A sandbox has one fixed label, whatever title its tab carries.
  if (meta?.["kind"] === "sandbox") return i18n.t("context:folder.labels.agentTitle", "工作空间");
  return title || i18n.t("context:folder.labels.defaultTitle", "文件夹");
}
