/*
 * Joins the file tree, the search and one shown file in a `WorkdirPaneShell`, and decides which of
 * them has room. The shown file belongs to the parent: opening, moving and deleting go up through
 * `onShowFile` and come back as `shownFile`, while selection, search and sidebar state live here.
 * The tree is read again when the folder's refresh token changes in the store, and a failed read
 * of the root is reported through `onLost`.
 */
import { useCallback, useEffect, useEffectEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { openLocalFileInSpace } from "#src/opening/localFiles.ts";
import { isUnsaved } from "#src/shell/unsavedResources.ts";
import { moveFileTabs } from "#src/spaces/moveFileTabs.ts";
import { FolderTree, TreeOnItsWay } from "../tree/folderTree.tsx";
import { type Creation, folderForNew, isBelow, movedPath } from "../tree/treeRows.ts";
import { fileTabKey, UnsavedDot } from "../tree/unsavedDot.tsx";
import { inWindow, useFolderTree } from "../tree/useFolderTree.ts";
import { folderEntry, useContextFolderStore } from "../useContextFolderStore.ts";
import type { GitFlowSwitch } from "./codeView.ts";
import { FileSearch } from "./fileSearch.tsx";
import type { KivFolderPaneProps } from "./folderPane.tsx";
import { FolderPaneHeader } from "./folderPaneHeader.tsx";
import { ShownFile } from "./shownFile.tsx";
import { WorkdirPaneShell } from "./workdirPaneShell.tsx";

export interface FolderViewProps extends Omit<KivFolderPaneProps, "preferredView"> {
  gitFlowSwitch: GitFlowSwitch | undefined;
  /** Called when the folder can't be read any more. */
  onLost: () => void;
}

/** The width below which the tree or a file has room, not both. */
const LEAST_FOR_BOTH_PX = 640;

/** The files of a folder, and beside them the one that was pressed last. */
export function FolderView({
  rootPath,
  kind,
  title,
  revealPath,
  shownFile,
  onShowFile,
  spaceId,
  resourceId,
  contextScopeKey,
  contextTabKey,
  isPaneActive,
  gitFlowSwitch,
  onLost,
}: FolderViewProps) {
  const { t } = useTranslation("context");
  // Names this tab in its scope, so two tabs of one folder remember their open directories
  // separately.
  const place = `${contextScopeKey}/${contextTabKey}`;
  const tree = useFolderTree(rootPath, inWindow(`${place}/open`));
  const [selectedPath, setSelectedPath] = useState<string | null>(shownFile ?? null);
  const [creation, setCreation] = useState<Creation | null>(null);
  // The file created last. It must be set together with showing the file, because `ShownFile`
  // reads `isNew` once, when it mounts.
  const [newFile, setNewFile] = useState<string>();
  const [isSearching, setSearching] = useState(false);
  const [isNarrow, setNarrow] = useState(false);
  const [isCollapsed, setCollapsed] = useState(false);
  // For narrow panes, where the tree or the file shows; `isCollapsed` is its counterpart for wide
  // ones.
  const [isTreeInFront, setTreeInFront] = useState(false);

  // An error in a directory further down doesn't count: the root's own listing decides.
  const isLost = tree.listings.get(rootPath)?.error !== undefined;
  useEffect(() => {
    if (isLost) onLost();
  }, [isLost, onLost]);

  // An effect event sees the latest `tree`, so the subscription below needn't be renewed whenever
  // the tree changes.
  const readAgain = useEffectEvent(() => void tree.refresh());
  useEffect(() => {
    const tokenIn = (state: Parameters<typeof folderEntry>[0]) =>
      folderEntry(state, resourceId)?.refreshToken;
    return useContextFolderStore.subscribe((state, before) => {
      // The store tells of changes to other folders, too; comparing the tokens keeps those from
      // causing a read.
      if (tokenIn(state) !== tokenIn(before)) readAgain();
    });
  }, [resourceId]);

  const [revealed, setRevealed] = useState<string>();
  // State is set while rendering, so the selection is right before anything is painted.
  // Remembering the path in `revealed` ends the repetition, and later selections by the person
  // aren't overwritten until another path arrives.
  if (revealPath && revealPath !== revealed) {
    setRevealed(revealPath);
    setSelectedPath(revealPath);
    tree.reveal(revealPath);
  }

  // The identity must stay the same between renders, or React would detach the ref and build a new
  // observer each time. The returned function disconnects it when the element goes.
  const measure = useCallback((element: HTMLElement | null) => {
    if (!element) return undefined;
    const observer = new ResizeObserver(() => {
      // out of sight it has no width
      if (element.clientWidth > 0) setNarrow(element.clientWidth < LEAST_FOR_BOTH_PX);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  // Without a file the tree always shows. With one, a pane of 600 px is narrow and shows the tree
  // if it was brought to the front; one of 800 px shows both unless the sidebar is collapsed.
  const isTreeShown = !shownFile || (isNarrow ? isTreeInFront : !isCollapsed);
  // Sets both flags, so the choice still holds when the pane crosses the width limit.
  const showTree = (isShown: boolean) => {
    setTreeInFront(isShown);
    setCollapsed(!isShown);
  };
  const show = (path: string) => {
    setSelectedPath(path);
    // Brings the file forward in a narrow pane; `isCollapsed` is left alone, so a wide pane keeps
    // its tree.
    setTreeInFront(false);
    onShowFile(path);
  };
  const create = (mode: Creation["mode"]) => {
    // The row for the new name is part of the tree, so the tree has to be in sight, not replaced
    // by the search, and the target directory expanded.
    showTree(true);
    setSearching(false);
    const directory = folderForNew(tree, selectedPath);
    if (directory !== rootPath) tree.setExpanded(directory, true);
    setCreation({ mode, directory });
  };
  const openInTab = (path: string) =>
    void openLocalFileInSpace(spaceId, path, { rootPath, tabScopeKey: contextScopeKey });

  const label = t("folder.labels.files", { title, defaultValue: "「{{title}}」中的文件" });
  return (
    <WorkdirPaneShell
      ref={measure}
      header={
        <FolderPaneHeader
          {...{ rootPath, kind, title, gitFlowSwitch }}
          isRefreshing={tree.isRefreshing}
          onRefresh={() => void tree.refresh()}
          onStartNewFile={() => create("file")}
          onStartNewFolder={() => create("folder")}
          searchActive={isSearching && isTreeShown}
          onToggleSearch={() => {
            showTree(true);
            // If the search is on but hidden, `!(true && false)` keeps it on and the press merely
            // reveals it. If it is in sight, the result is false and the tree returns. Both values
            // are those from before `showTree`.
            setSearching(!(isSearching && isTreeShown));
          }}
          sidebarCollapsed={!isTreeShown}
          onToggleSidebar={shownFile ? () => showTree(!isTreeShown) : undefined}
        />
      }
      isSidebarShown={isTreeShown}
      contentVisible={shownFile !== undefined && !(isNarrow && isTreeShown)}
      sidebar={
        isSearching ? (
          <FileSearch rootPath={rootPath} onOpen={show} onClose={() => setSearching(false)} />
        ) : tree.isLoading ? (
          <TreeOnItsWay aria-label={label} />
        ) : (
          <FolderTree
            tree={tree}
            place={`${place}/tree`}
            aria-label={label}
            selectedPath={selectedPath}
            onSelect={setSelectedPath}
            onOpen={({ path }) => show(path)}
            onPreview={({ path }) => openInTab(path)}
            creation={creation}
            onCreationChange={setCreation}
            onCreated={(path) => {
              setNewFile(path);
              show(path);
            }}
            onMoved={async (from, to) => {
              // Documents move first, so tabs and the shown file find them under the new path. The
              // old names are forgotten last, when nothing here shows them.
              const { moveDocuments } = await import("../documents/documents.ts");
              const forgetOld = moveDocuments((path) => movedPath(path, from, to));
              moveFileTabs(from, to);
              if (shownFile) onShowFile(movedPath(shownFile, from, to));
              await forgetOld();
            }}
            onDeleted={(path) => {
              // Deleting a directory above the shown file takes the file along, so both cases
              // count.
              const isGone = shownFile === path || (shownFile && isBelow(path, shownFile));
              // unsaved words stay in sight
              if (isGone && !isUnsaved(fileTabKey(shownFile))) onShowFile(undefined);
            }}
            renderTrailing={({ path, isDirectory }) => !isDirectory && <UnsavedDot path={path} />}
            className="flex-1"
          />
        )
      }
    >
      {shownFile && (
        <ShownFile
          key={shownFile}
          path={shownFile}
          rootPath={rootPath}
          isNew={shownFile === newFile}
          context={{ spaceId, tabScopeKey: contextScopeKey }}
          isPaneActive={isPaneActive}
        />
      )}
    </WorkdirPaneShell>
  );
}
