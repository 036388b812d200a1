/*
 * Shows a folder's changes in three views: an agent's turn, what is uncommitted, and the history.
 * The view picks one source of changes; a tree is built from them and the files are put in the
 * tree's order, and that one array serves the continuous diff, the search, the header and
 * scrolling by index. Requests from outside and search hits are noted during render, where they
 * adjust view, selection and folding, and an effect scrolls afterwards, when the rows have been
 * rendered.
 */
import { ArrowLeft, ChevronDown, ChevronUp, Columns2, FileDiff, PanelLeft, Search } from "lucide-react";
import { type ReactNode, useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { GitCommit } from "#protocol/host/git.ts";
import { norvane } from "#src/bridge/host.ts";
import { openLocalFileInSpace } from "#src/opening/localFiles.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Input } from "#src/ui/input.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useKeptScroll } from "#src/ui/useKeptScroll.ts";
import type { VirtualListHandle } from "#src/ui/virtualList.tsx";
import type { ChangesView } from "../changesTab.ts";
import { WorkdirPaneShell } from "../../folder/workdirPaneShell.tsx";
import { useCodeGitStatus } from "../gitStatus.ts";
import { type ChangeAction, ChangeActionButton, ChangesFileTree } from "../changesFileTree.tsx";
import { buildChangesTree, type ChangesNode, filesBelow } from "../changesTree.ts";
import { KivCodeDiffView } from "../diff/codeDiffView.tsx";
import { canBeDiscarded, canBeEdited } from "../fileStatus.ts";
import { formatGitError } from "../gitErrors.ts";
import { ChangedLineCount } from "../marks.tsx";
import { RawDiffDialog } from "../rawDiffDialog.tsx";
import { openFileAction, useChangeActions } from "../useGitActions.tsx";
import { joinPath } from "../worktrees/location.ts";
import { diffRequestOf, type ShownChange } from "./changedFiles.ts";
import { CommitList, useCommits } from "./commitList.tsx";
import { ContinuousChangesDiff } from "./continuousChangesDiff.tsx";
import { type ChangesPageSearch, useChangesPageSearch } from "./useChangesPageSearch.ts";
import { useLineSum } from "./useLineSum.ts";
import {
  type ShownChanges,
  useAgentChanges,
  useAgentName,
  useCommitChanges,
  useUncommittedChanges,
} from "./useShownChanges.ts";

export interface CodeChangesPaneProps {
  rootPath: string;
  /**
   * Only needed for opening a file; the changes themselves are found by rootPath.
   */
  spaceId: string | null;
  /**
   * Together with contextTabKey it names the place under which the view and the scroll position
   * are kept, so the pair has to stay the same for a tab and differ between tabs.
   */
  tabScopeKey: string;
  contextTabKey: string;
  isPaneActive: boolean;
  sessionId: string | null;
  initialView: ChangesView;
  /** The last message of the agent's turn; missing for its latest. */
  agentTurnEndMessageId: string | undefined;
  /** Somebody wants to see this, in a tab that may be open already. */
  requestedView: ChangesView | undefined;
  /**
   * Below the root, like ShownChange.path, with which it is compared. A path that isn't among the
   * files scrolls nowhere.
   */
  requestedRelativePath: string | undefined;
  /** The request's id: another one for each. */
  viewIntentId: string | undefined;
}

/** The width below which the list or the changes have room, not both. */
const LEAST_FOR_BOTH_PX = 640;
/**
 * One shared array, because a fresh one on each render would count as new files and rebuild the
 * tree and the order each time.
 */
const NO_FILES: readonly ShownChange[] = [];

/** What has changed in a folder: by an agent, since the last commit, or in earlier ones. */
export default function CodeChangesPane(props: CodeChangesPaneProps) {
  const { rootPath, spaceId, tabScopeKey, contextTabKey, sessionId, viewIntentId } = props;
  const { t } = useTranslation(["context", "kivcode"]);
  const place = `${tabScopeKey}/${contextTabKey}`;
  // A request wins over the view kept for this tab, and that one over the initial view. The
  // function form reads the window's memory only on the first render.
  const [view, setView] = useState<ChangesView>(
    () => props.requestedView ?? (readFromWindow(`${place}/view`) as ChangesView) ?? props.initialView,
  );
  const [selectedPath, setSelectedPath] = useState<string | null>(null);
  // Holds paths of folded files, so files that turn up later start unfolded.
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  // Empty means that nobody has chosen yet; the first commit of the list is then taken.
  const [chosen, setChosen] = useState<readonly GitCommit[]>([]);
  // The file that fills the pane by itself; null shows all files below each other.
  const [alonePath, setAlonePath] = useState<string | null>(null);
  const [isNarrow, setNarrow] = useState(false);
  // Only matters while the pane is narrow; otherwise the list and the changes stand side by side.
  const [isListInFront, setListInFront] = useState(false);
  const [showsText, setShowsText] = useState(false);
  const list = useRef<VirtualListHandle>(null);
  const scroller = useKeptScroll(`${place}/${view}`);

  const status = useCodeGitStatus(rootPath, { assumeRepo: true });
  // Hooks must run on each render, so the sources of all views are called and told by their last
  // argument whether their view is the one shown.
  const uncommitted = useUncommittedChanges(rootPath, status, view === "uncommitted");
  const {
    commits,
    error: historyError,
    loadMore,
  } = useCommits(rootPath, status.branchMeta.head, view === "history" && status.isGitRepo);
  // Before the commits are there this is an empty list, and so is what useCommitChanges gets.
  const compared = chosen.length > 0 ? chosen : (commits ?? []).slice(0, 1);
  const committed = useCommitChanges(rootPath, view === "history" ? compared : []);
  const byAgent = useAgentChanges(rootPath, sessionId, props.agentTurnEndMessageId, view === "agent");
  const agentName = useAgentName();
  // In the history, a repository without commits is an empty result and not one that is still
  // loading. An error also comes with an empty list, since NoChanges takes missing files for
  // loading and would show its spinner in place of the error.
  const shown: ShownChanges =
    view === "uncommitted"
      ? uncommitted
      : view === "agent"
        ? byAgent
        : commits?.length === 0
          ? { files: NO_FILES }
          : historyError
            ? { files: NO_FILES, error: historyError }
            : committed;
  const nodes = useMemo(() => buildChangesTree(rootPath, shown.files ?? NO_FILES), [rootPath, shown.files]);
  // below each other as in the tree
  const files = useMemo(() => inOrder(shown.files ?? NO_FILES, nodes), [shown.files, nodes]);
  const search = useChangesPageSearch({ rootPath, files, enabled: files.length > 0 });
  const actions = useChangeActions(rootPath);

  // Selection and the file shown alone belong to the files of the view being left, so they are
  // cleared. The folded paths and the chosen commits stay.
  const go = (next: ChangesView) => {
    setView(next);
    keepInWindow(`${place}/view`, next);
    setSelectedPath(null);
    setAlonePath(null);
    // who looks into the past first says where
    setListInFront(next === "history");
  };
  // The index in files is also the row in the list, which is why both must have the same order.
  // While a file is shown alone there is no list, and the call does nothing.
  const scrollToFile = (path: string, align: "start" | "auto" = "start") => {
    const at = files.findIndex((file) => file.path === path);
    if (at >= 0) list.current?.scrollTo(at, align);
  };
  // Makes a new set from the latest one: React wouldn't notice a change within the old set, and
  // two calls in a row both count.
  const unfold = (path: string) =>
    setCollapsed((before) => new Set([...before].filter((other) => other !== path)));
  const select = (path: string) => {
    setSelectedPath(path);
    unfold(path);
    setListInFront(false);
    // Whoever looks at one file alone stays in that mode and gets the other file there.
    if (alonePath !== null) setAlonePath(path);
    // what was folded or hidden has its place a moment later
    requestAnimationFrame(() => scrollToFile(path));
  };

  const [answeredIntent, setAnsweredIntent] = useState<string>();
  // Setting state during render makes React render again at once. The id is noted first, so the
  // next pass finds it answered and the loop ends. Comparing ids and not views lets the same view
  // be asked for twice.
  if (viewIntentId && viewIntentId !== answeredIntent) {
    setAnsweredIntent(viewIntentId);
    // This has to come before the path is selected, because go clears the selection.
    if (props.requestedView && props.requestedView !== view) go(props.requestedView);
    if (props.requestedRelativePath) setSelectedPath(props.requestedRelativePath);
  }
  // a file that somebody asked for comes into sight once the changes are there
  const [awaited, setAwaited] = useState<string>();
  // Waits for at least one file and happens once for each request, so a later refresh doesn't pull
  // the reader back to the requested file.
  if (viewIntentId && awaited !== viewIntentId && files.length > 0) setAwaited(viewIntentId);
  // As an effect event it sees the files of the latest render without being a dependency; the
  // effect below runs only when another request is due.
  const showAwaited = useEffectEvent((_request: string) => {
    if (props.requestedRelativePath) scrollToFile(props.requestedRelativePath);
  });
  useEffect(() => {
    if (awaited) showAwaited(awaited);
  }, [awaited]);

  const { searchHit } = search;
  // 0 stands for no hit followed yet, and the effect below does nothing for it.
  const [followedHit, setFollowedHit] = useState(0);
  // The id is compared and not the path, so a second hit in the same file is followed too. The
  // file is unfolded and the single view left here, during render, because the scroll that follows
  // needs the list.
  if (searchHit && searchHit.requestId !== followedHit) {
    setFollowedHit(searchHit.requestId);
    if (collapsed.has(searchHit.path)) unfold(searchHit.path);
    setAlonePath(null);
  }
  const showHit = useEffectEvent((_request: number) => {
    // its row then brings itself into sight
    if (searchHit) scrollToFile(searchHit.path, "auto");
  });
  useEffect(() => {
    if (followedHit > 0) showHit(followedHit);
  }, [followedHit]);

  // React calls the returned function when the element goes away. The empty dependency list keeps
  // this ref the same; a new function on each render would end the observer and start another.
  const measure = useCallback((element: HTMLElement | null) => {
    if (!element) return undefined;
    // At 639 pixels the pane is narrow, at 640 it isn't. A width of 0 is ignored, so a hidden pane
    // keeps its last layout.
    const observer = new ResizeObserver(() => {
      // out of sight it has no width
      if (element.clientWidth > 0) setNarrow(element.clientWidth < LEAST_FOR_BOTH_PX);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  // A failure arrives as a result with a message, which goes into a toast.
  const openFile = (path: string) =>
    void openLocalFileInSpace(spaceId, joinPath(rootPath, path), { rootPath, tabScopeKey }).then(
      (result) => !result.ok && toast.error(result.message),
    );
  const fileOf = (path: string) => files.find((file) => file.path === path);
  const actionsOfFile = (file: ShownChange): ChangeAction[] => {
    const whole = joinPath(rootPath, file.path);
    // The status maps are keyed by full path, hence the join, while the actions take paths below
    // the root.
    const [isStaged, isUnstaged] = [status.stagedStatus, status.unstagedStatus].map((map) => map.has(whole));
    // A path in an old commit may also have changes now. Without this check its row in the history
    // would offer to stage or discard those.
    const isNow = view !== "history";
    // A file that is both staged and unstaged gets discard and stage but no unstage, which appears
    // once nothing unstaged is left. A conflict is in neither map, so its letter is what brings
    // the stage action.
    return [
      ...(canBeEdited(file) ? [openFileAction(() => openFile(file.path))] : []),
      ...(isNow && isUnstaged && canBeDiscarded(file) ? [actions.discard([file.path])] : []),
      // whoever has solved a conflict stages the file
      ...(isNow && (isUnstaged || file.status === "U") ? [actions.stage([file.path])] : []),
      ...(isNow && isStaged && !isUnstaged ? [actions.unstage([file.path])] : []),
    ];
  };

  // When the file drops out of the changes this becomes undefined and all files are shown again.
  // alonePath is kept, so the file comes back alone if it returns.
  const alone = alonePath === null ? undefined : fileOf(alonePath);
  const isHistory = view === "history";
  // In a narrow pane the list also needs something to list; otherwise the message about missing
  // changes would be hidden behind an empty list.
  const isListShown = isNarrow ? isListInFront && files.length + (commits?.length ?? 0) > 0 : true;
  // The agent's view is offered only with a session and a bridge that can read the changes of a
  // turn.
  const views = [
    ...(sessionId && norvane()?.agentEngine?.readTurnChanges
      ? [{ value: "agent" as const, label: <span className="max-w-24 truncate">{agentName}</span> }]
      : []),
    { value: "uncommitted" as const, label: t("codeWorkspace.uncommitted", "未提交") },
    { value: "history" as const, label: t("codeWorkspace.history", "历史") },
  ];
  const chooser = (
    <SegmentedControl
      aria-label={t("codeWorkspace.changes", "更改")}
      value={view}
      onValueChange={go}
      options={views}
      className="m-2 w-auto! [&>*]:flex-auto"
    />
  );

  // A false isGitRepo isn't enough: the status must not be loading and its revision must be above
  // 0, or the message could show too early. The agent's view goes on, since mergeAgentFileOps
  // works from the steps without git. The return stands below all hooks, whose order must not
  // change.
  if (!status.isGitRepo && !status.isLoading && view !== "agent" && status.statusRevision > 0)
    return (
      <EmptyState
        className="m-auto"
        icon={<FileDiff size={28} strokeWidth={1.5} aria-hidden />}
        title={t("codeWorkspace.noRepository", "这个文件夹不是 Git 仓库")}
        description={t("codeWorkspace.noRepositoryHint", "在终端中运行 git init 后，这里会显示更改。")}
      />
    );
  // The chooser moves out of the sidebar in a narrow pane, where the sidebar can be hidden. The
  // key of the continuous diff holds the view and, in the history, the hashes: another comparison
  // starts with a new list, while refreshed files of the same one keep theirs.
  return (
    <WorkdirPaneShell
      ref={measure}
      header={isNarrow && chooser}
      isSidebarShown={isListShown}
      contentVisible={!(isNarrow && isListShown)}
      sidebar={
        <>
          {!isNarrow && chooser}
          {isHistory ? (
            commits && (
              <CommitList
                commits={commits}
                selected={compared.map(({ hash }) => hash)}
                loadMore={loadMore}
                onSelect={(commit, isSecond) => {
                  // Pairs with compared and not with chosen, so a second commit can be added to
                  // the one shown by default. With commits c3, c2, c1 and nothing chosen, adding
                  // c1 gives c3 and c1; adding c2 after that keeps c3 and replaces c1.
                  setChosen(isSecond ? twoOf(commits, compared[0], commit) : [commit]);
                  setAlonePath(null);
                  setListInFront(false);
                }}
              />
            )
          ) : (
            <FileTree
              nodes={nodes}
              selectedPath={selectedPath}
              onSelect={select}
              actionsOf={(node) => {
                // Folders get no actions here.
                const file = node.type === "file" && fileOf(node.path);
                return file ? actionsOfFile(file) : [];
              }}
            />
          )}
        </>
      }
    >
      <ChangesHeader
        rootPath={rootPath}
        files={files}
        search={search}
        lead={
          alone ? (
            <IconButton
              label={t("codeWorkspace.allFiles", "返回所有文件")}
              onClick={() => setAlonePath(null)}
            >
              <ArrowLeft size={16} />
            </IconButton>
          ) : (
            isNarrow &&
            (files.length > 0 || isHistory) && (
              <IconButton
                label={isHistory ? t("codeWorkspace.commits", "提交") : t("codeWorkspace.files", "文件")}
                onClick={() => setListInFront(true)}
              >
                <PanelLeft size={16} />
              </IconButton>
            )
          )
        }
        title={alone?.path}
        onFoldAll={() => setCollapsed(new Set(files.map(({ path }) => path)))}
        onUnfoldAll={() => setCollapsed(new Set())}
        onShowText={view === "uncommitted" ? () => setShowsText(true) : undefined}
      />
      {alone ? (
        <KivCodeDiffView {...diffRequestOf(rootPath, alone)} />
      ) : files.length > 0 ? (
        <ContinuousChangesDiff
          key={`${view}/${compared.map(({ hash }) => (isHistory ? hash : "")).join()}`}
          rootPath={rootPath}
          files={files}
          selectedPath={selectedPath}
          collapsed={collapsed}
          onToggle={(path) => {
            // A new set again, as the old one is also what the list was rendered with.
            if (collapsed.has(path)) unfold(path);
            else setCollapsed(new Set([...collapsed, path]));
          }}
          searchTarget={searchHit}
          query={search.hits.length > 0 ? search.query : ""}
          renderActions={(file) => (
            <>
              {!isNarrow && !file.texts && !file.withoutLines && (
                <ChangeActionButton
                  label={t("codeWorkspace.sideBySide", "单独对比")}
                  icon={<Columns2 size={14} />}
                  onAction={() => {
                    // Selected as well, so that the tree marks the file that is shown alone.
                    setSelectedPath(file.path);
                    setAlonePath(file.path);
                  }}
                />
              )}
              {actionsOfFile(file).map((action) => (
                <ChangeActionButton key={action.label} {...action} />
              ))}
            </>
          )}
          listRef={list}
          scrollerRef={scroller}
        />
      ) : (
        <NoChanges
          view={view}
          hasCommits={isHistory && (commits?.length ?? 0) > 0}
          isLoading={shown.files === undefined}
          error={shown.error}
        />
      )}
      {actions.dialog}
      <RawDiffDialog rootPath={rootPath} open={showsText} onOpenChange={setShowsText} />
    </WorkdirPaneShell>
  );
}

/** The newer one first, as they stand in the list. */
function twoOf(commits: readonly GitCommit[], one: GitCommit | undefined, other: GitCommit): GitCommit[] {
  // Adding the commit that is already chosen leaves just that one.
  if (!one || one.hash === other.hash) return [other];
  // A smaller index is further up in the list. With one at 2 and other at 0 the difference is
  // positive, so other comes first.
  return [one, other].toSorted((first, second) => commits.indexOf(first) - commits.indexOf(second));
}

function inOrder(files: readonly ShownChange[], nodes: readonly ChangesNode[]): readonly ShownChange[] {
  // The nodes must have been built from these same files. Each path below them is then found in
  // the map, which is what the assertion at the end relies on.
  const byPath = new Map(files.map((file) => [file.path, file]));
  return nodes.flatMap(filesBelow).map(({ path }) => byPath.get(path)!);
}

interface FileTreeProps {
  nodes: readonly ChangesNode[];
  selectedPath: string | null;
  onSelect: (path: string) => void;
  actionsOf: (node: ChangesNode) => readonly ChangeAction[];
}

function FileTree({ nodes, selectedPath, onSelect, actionsOf }: FileTreeProps) {
  const { t } = useTranslation("context");
  // Kept while the nodes are the same, so the tree doesn't get a new array on each render. The
  // single section has no label, count or actions of its own.
  const sections = useMemo(() => [{ id: "all" as const, nodes }], [nodes]);
  return (
    <ChangesFileTree
      aria-label={t("codeWorkspace.files", "文件")}
      sections={sections}
      isSelected={(node) => node.type === "file" && node.path === selectedPath}
      onPress={(node) => node.type === "file" && onSelect(node.path)}
      actionsOf={actionsOf}
      className="flex-1"
    />
  );
}

interface ChangesHeaderProps {
  rootPath: string;
  files: readonly ShownChange[];
  search: ChangesPageSearch;
  /**
   * Also decides whether the header appears when there are no files.
   */
  lead: ReactNode;
  /** What stands in place of how much has changed in all. */
  title: string | undefined;
  onFoldAll: () => void;
  onUnfoldAll: () => void;
  /**
   * Undefined takes the entry and the separator above it out of the menu.
   */
  onShowText: (() => void) | undefined;
}

function ChangesHeader({
  rootPath,
  files,
  search,
  lead,
  title,
  onFoldAll,
  onUnfoldAll,
  onShowText,
}: ChangesHeaderProps) {
  const { t } = useTranslation("context");
  const { hits, activeIndex, isIndexing, progress, hasQuery } = search;
  const sum = useLineSum(rootPath, files);
  const isEmpty = files.length === 0;
  // With a lead the header stays even without files: in a narrow pane showing the history, its
  // button is the way back to the commits.
  if (isEmpty && !lead) return null;
  // A title replaces both the file count and the line sum. While indexing, the search field counts
  // finished files; afterwards it counts hits from 1, so index 2 of 8 hits reads 3/8. Enter goes
  // forward and Shift+Enter back.
  return (
    <header className="flex h-10 shrink-0 items-center gap-1 border-b border-line pr-2 pl-2">
      {lead}
      {!isEmpty && (
        <>
          <span className="flex min-w-0 flex-1 items-center gap-2 px-2">
            <span className={cx("truncate", title ? "font-semibold" : "text-muted")}>
              {title ?? t("codeWorkspace.fileCount", "文件：{{count}}", { count: files.length })}
            </span>
            {!title && sum && <ChangedLineCount {...sum} />}
          </span>
          <Input
            value={search.query}
            onChange={({ target }) => search.setQuery(target.value)}
            onEnter={({ shiftKey }) => (shiftKey ? search.goPrev() : search.goNext())}
            onEscape={search.clear}
            aria-label={t("codeWorkspace.searchChanges", "在更改中查找")}
            placeholder={t("codeWorkspace.searchChanges", "在更改中查找")}
            type="search"
            icon={<Search />}
            trailing={
              hasQuery && (
                <span aria-live="polite" className="tabular-nums">
                  {isIndexing ? `${progress.done}/${progress.total}` : `${activeIndex + 1}/${hits.length}`}
                </span>
              )
            }
            boxClassName="max-w-52 min-w-24 flex-1"
          />
          {hits.length > 0 && (
            <>
              <IconButton
                size="small"
                label={t("codeWorkspace.previousHit", "上一处")}
                onClick={search.goPrev}
              >
                <ChevronUp size={14} />
              </IconButton>
              <IconButton size="small" label={t("codeWorkspace.nextHit", "下一处")} onClick={search.goNext}>
                <ChevronDown size={14} />
              </IconButton>
            </>
          )}
          <MoreMenu
            label={t("codeWorkspace.more", "更多")}
            entries={[
              { label: t("codeWorkspace.foldAll", "全部收起"), onSelect: onFoldAll },
              { label: t("codeWorkspace.unfoldAll", "全部展开"), onSelect: onUnfoldAll },
              onShowText && "separator",
              onShowText && { label: t("codeWorkspace.asText", "以文本查看…"), onSelect: onShowText },
            ]}
          />
        </>
      )}
    </header>
  );
}

interface NoChangesProps {
  view: ChangesView;
  /**
   * Tells a history without commits from a commit that changed nothing in this folder.
   */
  hasCommits: boolean;
  isLoading: boolean;
  error: unknown;
}

function NoChanges({ view, hasCommits, isLoading, error }: NoChangesProps) {
  const { t } = useTranslation("context");
  // Loading is looked at before the error, so an error is only seen when its source also gives a
  // list of files, even an empty one.
  if (isLoading) return <Spinner late size={20} className="m-auto text-muted" />;
  // The record type asks for a title for each view, so a view added to ChangesView won't compile
  // until it has one here.
  const titles: Record<ChangesView, string> = {
    agent: t("codeWorkspace.noAgentChanges", "Agent 在这一轮没有更改文件"),
    uncommitted: t("codeWorkspace.noChanges", "所有更改都已提交"),
    history: hasCommits
      ? t("codeWorkspace.nothingInFolder", "这里的文件没有更改")
      : t("codeWorkspace.noCommits", "还没有提交"),
  };
  return (
    <EmptyState
      className="m-auto"
      icon={<FileDiff size={28} strokeWidth={1.5} aria-hidden />}
      title={error ? formatGitError(error) : titles[view]}
    />
  );
}
