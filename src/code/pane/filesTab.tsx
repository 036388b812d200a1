/*
 * Draws a button that looks for files, a toolbar, and below them either the folder tree or the
 * list of changed files. The expanded folders are read from the workspace session under
 * `sessionKey` and written back to it, so they outlive this component. `shownFile` and
 * `revealPath` come from outside; while rendering, both are compared with the last value seen, and
 * a new path is selected and revealed in the tree. Creating, moving and deleting begin in the tree
 * and come back through callbacks, which open the new file or bring tabs, documents and sessions
 * in line with the changed paths.
 */
import { CopyMinus, FilePlus, FolderPlus, RefreshCw, Search } from "lucide-react";
import { type ComponentType, useEffect, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { listUnsavedResources } from "#src/shell/unsavedResources.ts";
import { moveFileTabs } from "#src/spaces/moveFileTabs.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Keys } from "#src/ui/keys.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { keysOf } from "#src/ui/shortcuts.ts";
import type { GitFlowSwitch } from "../folder/codeView.ts";
import { ChangedDot, GitLetter, statusColor } from "../git/marks.tsx";
import type { useCodeGitStatus } from "../git/gitStatus.ts";
import { FolderTree, TreeOnItsWay } from "../tree/folderTree.tsx";
import { type Creation, folderForNew, isBelow, movedPath } from "../tree/treeRows.ts";
import { UnsavedDot } from "../tree/unsavedDot.tsx";
import { useFolderTree } from "../tree/useFolderTree.ts";
import { readWorkspaceSession, sessionsOfFolder, useKivCodeStore } from "./useKivCodeStore.ts";
import { changedFolders } from "./changedFolders.ts";
import type { GitViewProps, OpenFileHow } from "./gitViews.ts";
import { countTabs, openFile, withMovedPaths } from "./session.ts";

export interface FilesTabProps extends GitViewProps {
  /**
   * Names the session in the store whose expanded folders and tabs belong to this sidebar. It is
   * also part of the tree's `place`.
   */
  sessionKey: string;
  shownFile: string | null;
  /**
   * Wider than in `GitViewProps` by an optional `line`. Because it is optional, the same function
   * can still be handed on to `ChangedFiles`.
   */
  onOpenFile: (path: string, how?: OpenFileHow & { line?: number }) => void;
  git: ReturnType<typeof useCodeGitStatus>;
  /**
   * While this is undefined, the switch between all and changed files is left out and the tree
   * shows.
   */
  ChangedFiles: ComponentType<GitViewProps> | undefined;
  /** The path of something in the folder to show first. */
  revealPath: string | undefined;
  /**
   * Undefined leaves out the menu "More", which has this switch as its one entry.
   */
  gitFlowSwitch: GitFlowSwitch | undefined;
  /** Called when somebody looks for a file by its name. */
  onFind: () => void;
  /**
   * Called from an effect once the listing of the root has an error, so that the owner can check
   * the folder again.
   */
  onLost: () => void;
}

/** The files of the folder, all or those that changed. */
export function FilesTab({
  sessionKey,
  shownFile,
  git,
  ChangedFiles,
  revealPath,
  gitFlowSwitch,
  onFind,
  onLost,
  ...viewProps
}: FilesTabProps) {
  // `viewProps` holds just what `GitViewProps` asks for, since the other props were taken out by
  // name. A prop added to `FilesTabProps` has to be taken out there too, or it reaches
  // `ChangedFiles`.
  const { rootPath, onOpenFile } = viewProps;
  const { t } = useTranslation(["kivcode", "context"]);
  const changeWorkspaceSession = useKivCodeStore((state) => state.changeWorkspaceSession);
  const pruneWorkspaceSessionPaths = useKivCodeStore((state) => state.pruneWorkspaceSessionPaths);
  const tree = useFolderTree(rootPath, {
    // Reads the store at the moment of the call, without a subscription, so a change of the
    // session doesn't render this component through here.
    read: () => readWorkspaceSession(useKivCodeStore.getState(), sessionKey).expandedDirs,
    // Returning `now` itself leaves the session untouched when the list is the same. Order counts:
    // "/a", "/b" differs from "/b", "/a". A path can't contain the character that joins them, so
    // two different lists never look equal.
    keep: (paths) =>
      changeWorkspaceSession(sessionKey, (now) =>
        now.expandedDirs.join("\0") === paths.join("\0") ? now : { ...now, expandedDirs: paths },
      ),
  });
  const isLost = tree.listings.get(rootPath)?.error !== undefined;
  // The owner is told in an effect because its callback may set state, which mustn't happen while
  // this component renders. If `onLost` is a new function on a later render and the root is still
  // lost, it is called again.
  useEffect(() => {
    if (isLost) onLost();
  }, [isLost, onLost]);
  const [view, setView] = useState<"all" | "changed">("all");
  // Starts at the shown file and follows it, but a click in the tree moves it without opening
  // anything here. New files and folders are placed according to it.
  const [selectedPath, setSelectedPath] = useState(shownFile);
  const [creation, setCreation] = useState<Creation | null>(null);
  const { gitStatus } = git;
  const ofFolders = useMemo(() => changedFolders(rootPath, gitStatus), [rootPath, gitStatus]);
  // If `ChangedFiles` goes away while `view` is still "changed", the tree shows again instead of
  // nothing.
  const isChanged = view === "changed" && ChangedFiles !== undefined;

  // Starts with the current file, so mounting selects that file but doesn't unfold the tree down
  // to it. `revealed` starts empty, so a `revealPath` that is there from the start is revealed at
  // once.
  const [followed, setFollowed] = useState(shownFile);
  const [revealed, setRevealed] = useState<string>();
  // An empty path changes nothing: when the last file closes, the selection stays where it was.
  const reveal = (path: string | null | undefined) => {
    if (!path) return;
    setSelectedPath(path);
    tree.reveal(path);
  };
  // State is set during render, so React renders again before anything with the old selection is
  // painted. `setFollowed` has to go along with it, or the condition would stay true and the
  // rendering would never end.
  if (shownFile !== followed) {
    setFollowed(shownFile);
    reveal(shownFile);
  }
  // Comes after the check for the shown file, so when both change in one render, the selection
  // ends at `revealPath`. Asking for the same path twice in a row reveals it only once.
  if (revealPath !== revealed) {
    setRevealed(revealPath);
    reveal(revealPath);
  }

  // The row for the new name lives in the tree, so the view goes back to "all" first. The target
  // folder is unfolded to bring that row into sight; the root is never marked as expanded here.
  const create = (mode: Creation["mode"]) => {
    setView("all");
    const directory = folderForNew(tree, selectedPath);
    if (directory !== rootPath) tree.setExpanded(directory, true);
    setCreation({ mode, directory });
  };
  // Carries a move over to what is open. Documents move first, then the tabs of single files, then
  // the sessions of this folder; what `moveDocuments` hands back runs last, when the sessions
  // already name the new paths. With /p/a.ts moved to /p/lib/a.ts, `followed` becomes the new
  // path, so the check during render finds no difference once `shownFile` changes too, and /p/lib
  // isn't unfolded.
  const follow = async (from: string, to: string) => {
    const { moveDocuments } = await import("../documents/documents.ts");
    const newPathOf = (path: string) => movedPath(path, from, to);
    const forgetOld = moveDocuments(newPathOf);
    moveFileTabs(from, to);
    // it stays in sight, and the folder into which it went stays closed
    if (shownFile) setFollowed(newPathOf(shownFile));
    // other tasks may have it open, too
    for (const key of sessionsOfFolder(rootPath))
      changeWorkspaceSession(key, (now) => withMovedPaths(now, newPathOf));
    await forgetOld();
  };
  // Takes the tabs of a deleted file or folder out of the session, except those with unsaved text.
  // The session is read before pruning, because afterwards `countTabs` would find none of them.
  // Say /p/src is deleted while a.ts and b.ts in it are open and only a.ts is unsaved: both are
  // pruned, then a.ts opens again. Unsaved files without a tab in this session aren't opened.
  const forget = (path: string) => {
    const session = readWorkspaceSession(useKivCodeStore.getState(), sessionKey);
    const unsaved = listUnsavedResources().filter(
      ({ type, id }) => type === "file" && (id === path || isBelow(path, id)) && countTabs(session, id) > 0,
    );
    pruneWorkspaceSessionPaths(sessionKey, [path]);
    // unsaved words stay in sight
    for (const { id } of unsaved) changeWorkspaceSession(sessionKey, (now) => openFile(now, id));
  };

  return (
    <>
      <button
        type="button"
        aria-label={t("quickOpen.placeholder", "按名称查找文件")}
        onClick={onFind}
        className="mx-2 flex h-7 shrink-0 items-center gap-2 rounded-control bg-hover px-2 text-sm text-muted hover:bg-selected"
      >
        <Search size={14} aria-hidden className="shrink-0" />
        <span className="min-w-0 flex-1 truncate text-left">
          {t("fileTree.searchPlaceholder", "搜索文件…")}
        </span>
        <span className="shrink-0 text-xs text-faint">
          <Keys>{keysOf("code.quickOpen") ?? "Mod+P"}</Keys>
        </span>
      </button>
      <div className="flex h-9 shrink-0 items-center gap-0.5 px-2">
        {ChangedFiles && (
          <SegmentedControl
            aria-label={t("sidebar.filesSection", "目录")}
            value={view}
            onValueChange={setView}
            options={[
              { value: "all", label: t("fileTree.all", "全部") },
              {
                value: "changed",
                label: (
                  <span className="truncate">
                    {t("fileTree.changed", "更改")}{" "}
                    {gitStatus.size > 0 && (
                      <b className="tabular-nums">{gitStatus.size > 999 ? "999+" : gitStatus.size}</b>
                    )}
                  </span>
                ),
              },
            ]}
            className="min-w-0 shrink"
          />
        )}
        <span className="flex-1" />
        <IconButton size="small" label={t("fileOps.newFile", "新建文件")} onClick={() => create("file")}>
          <FilePlus size={14} />
        </IconButton>
        <IconButton
          size="small"
          label={t("fileOps.newFolder", "新建文件夹")}
          onClick={() => create("folder")}
        >
          <FolderPlus size={14} />
        </IconButton>
        {!isChanged && (
          <IconButton
            size="small"
            label={t("fileTree.collapseAll", "全部折叠")}
            disabled={tree.expanded.size === 0}
            onClick={tree.collapseAll}
          >
            <CopyMinus size={14} />
          </IconButton>
        )}
        <IconButton
          size="small"
          label={t("toolbar.refresh", "刷新")}
          disabled={tree.isRefreshing}
          onClick={() => void Promise.all([tree.refresh(), git.refresh()])}
        >
          <RefreshCw
            size={14}
            className={cx(tree.isRefreshing && "animate-turn motion-reduce:animate-none")}
          />
        </IconButton>
        {gitFlowSwitch && (
          <MoreMenu
            size="small"
            label={t("fileTree.more", "更多")}
            entries={[
              {
                label: t("context:folder.labels.gitFlowMode", "代码项目视图"),
                checked: gitFlowSwitch.checked,
                onSelect: () => gitFlowSwitch.onChange(!gitFlowSwitch.checked),
              },
            ]}
          />
        )}
      </div>
      {isChanged ? (
        <LateParts fallback={<Spinner late size={16} className="m-auto text-muted" />}>
          <ChangedFiles {...viewProps} />
        </LateParts>
      ) : tree.isLoading ? (
        <TreeOnItsWay aria-label={t("sidebar.filesSection", "目录")} />
      ) : (
        <FolderTree
          tree={tree}
          place={`${sessionKey}/tree`}
          aria-label={t("sidebar.filesSection", "目录")}
          selectedPath={selectedPath}
          onSelect={setSelectedPath}
          onOpen={({ path }) => onOpenFile(path)}
          onPreview={({ path }) => onOpenFile(path, { stays: true })}
          creation={creation}
          onCreationChange={setCreation}
          onCreated={(path) => onOpenFile(path, { stays: true, line: 1 })}
          onMoved={follow}
          onDeleted={forget}
          toneOf={({ path, isDirectory }) => {
            // Only files take a colour; a folder, or a file without a git status, yields undefined
            // and keeps its usual one.
            const letter = isDirectory ? undefined : gitStatus.get(path);
            return letter && statusColor(letter);
          }}
          renderTrailing={({ path, isDirectory }) => {
            // Folders are looked up in `ofFolders` and files in `gitStatus`, so a row has a dot or
            // a letter but never both. For the other kind the value is false, which React draws as
            // nothing.
            const letters = isDirectory && ofFolders.get(path);
            const letter = !isDirectory && gitStatus.get(path);
            return (
              <>
                {!isDirectory && <UnsavedDot path={path} />}
                {letter && <GitLetter letter={letter} />}
                {letters && <ChangedDot letters={letters} />}
              </>
            );
          }}
          className="flex-1"
        />
      )}
    </>
  );
}
