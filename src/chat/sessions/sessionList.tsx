import { ArrowUpDown, Camera, ChevronRight, GalleryVerticalEnd, Plus, SquarePen } from "lucide-react";
import {
  type MouseEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from "react";
import { useTranslation } from "react-i18next";
import type { ChatSession } from "#protocol/api/chat.ts";
import type { ExternalArchiveRef } from "#protocol/host/import.ts";
import { agentsAtWork, namesOfTasks } from "#src/chat/runtime/agentsAtWork.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useWaitingSessions } from "#src/chat/runtime/waitingSessions.ts";
import { failureText } from "#src/services/failureText.ts";
import {
  useSpaceViewPrefsStore,
  viewKeyOf,
  type WorkspaceListSortMode,
} from "#src/shell/useSpaceViewPrefsStore.ts";
import { useSpaceActions } from "#src/spaces/spaceActions.tsx";
import { useCreateSpaceDialogStore } from "#src/spaces/useCreateSpaceDialogStore.ts";
import {
  resolveSpaceWorkingDir,
  type SpaceRecord,
  useSpaceStore,
  workspacesOf,
} from "#src/spaces/useSpaceStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { useInlineEdit } from "#src/ui/inlineEdit.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { ContextMenuEntries, MenuEntries, type MenuEntry } from "#src/ui/menuEntries.tsx";
import { SidebarHeading, SidebarNote } from "#src/ui/sidebarRow.tsx";
import { toast } from "#src/ui/toast.tsx";
import { VirtualList, type VirtualListHandle } from "#src/ui/virtualList.tsx";
import { useExternalArchives } from "./imports/queries.ts";
import {
  buildSessionListItems,
  headerAbove,
  heightOfItem,
  keyOfItem,
  PINNED_GROUP,
  placesOfHeaders,
  ROW_HEIGHT,
  type SessionListItem,
  type SpaceHeader,
  WORKSPACES_GROUP,
} from "./list/listItems.ts";
import { ArchiveRow } from "./list/archiveRow.tsx";
import { useRowKeys } from "./list/rowKeys.ts";
import { SessionRow } from "./list/sessionRow.tsx";
import { LoadMoreRow, SpaceGroupHeader } from "./list/spaceGroupHeader.tsx";
import { groupByTask, type NamedTask } from "./list/taskGroups.ts";
import { TaskRow } from "./list/taskRow.tsx";
import { useListedWorktrees } from "./list/worktrees.tsx";
import { openDraftConversation } from "./newTask.ts";
import { renameSession } from "./sessionActions.ts";
import { createManualCheckpoint } from "./timeline/createManualCheckpoint.ts";
import { useSessionMenu } from "./list/sessionMenu.tsx";

const CheckpointBrowseSheet = late(() => import("./timeline/checkpointBrowseSheet.tsx"));

/** The organisation's workspaces with their sessions, those that somebody pinned on top. */
export function SessionList({ organizationId, className }: { organizationId: string; className?: string }) {
  const { t } = useTranslation("chat");
  const [whole, showWhole] = useWhole();
  return (
    <Items
      organizationId={organizationId}
      items={useItems(organizationId, whole)}
      title={t("sessionList.spaceSectionTitle", "工作空间")}
      none={t("sessionList.noTasks", "还没有任务")}
      actions={<WorkspacesActions />}
      Header={SpaceGroupHeader}
      onShowWhole={showWhole}
      className={className}
    />
  );
}

interface ProjectSessionListProps {
  project: { id: string; organization_id: string };
  tasks: readonly NamedTask[];
  /** What stands beside the list's heading. */
  actions: ReactNode;
  className?: string;
}

/** The person's conversations in a project: below each task the work on it, then all others. */
export function ProjectSessionList({ project, tasks, actions, className }: ProjectSessionListProps) {
  const { t } = useTranslation("project");
  const [whole, showWhole] = useWhole();
  return (
    <Items
      organizationId={project.organization_id}
      items={useProjectItems(project, tasks, whole)}
      title={t("session.list", "对话")}
      none={t("kivchat:noConversations", "暂无会话")}
      actions={actions}
      Header={TaskRow}
      onShowWhole={showWhole}
      className={className}
    />
  );
}

/** The groups whose whole list shows. */
function useWhole() {
  const [whole, setWhole] = useState<readonly string[]>([]);
  const showWhole = useCallback((spaceId: string) => setWhole((others) => [...others, spaceId]), []);
  return [whole, showWhole] as const;
}

interface ItemsProps {
  organizationId: string;
  items: readonly SessionListItem[];
  title: string;
  /** Stands where a group, or the whole list, has no row. */
  none: string;
  actions: ReactNode;
  /** The name of a group. */
  Header: typeof SpaceGroupHeader;
  onShowWhole: (spaceId: string) => void;
  className?: string | undefined;
}

function Items({ organizationId, items, title, none, actions, Header, onShowWhole, className }: ItemsProps) {
  const { t } = useTranslation("chat");
  useListedWorktrees(items);
  const listRef = useRef<VirtualListHandle>(null);
  const toggleGroup = useSpaceViewPrefsStore((state) => state.toggleGroup);
  const toggle = useCallback(
    (group: string) => toggleGroup(organizationId, group),
    [organizationId, toggleGroup],
  );
  const menu = useRowMenu();
  const edit = useInlineEdit();
  const startEdit = useRef(edit.start);
  const rename = useCallback(({ id }: ChatSession) => {
    // the row of a task's run shows another name
    startEdit.current(useChatStore.getState().getSessionById(id)?.title ?? "", id);
  }, []);
  const save = async (name: string, sessionId: string | undefined) => {
    try {
      await renameSession(sessionId!, name);
    } catch (error) {
      toast.error(failureText(error, t("session.renameFailed", "重命名失败，请重试")));
      throw error;
    }
  };

  const drawItem = (item: SessionListItem) => {
    switch (item.type) {
      case "pinned_header":
        return (
          <SpaceSectionHeader isCollapsed={item.isCollapsed} onToggle={() => toggle(PINNED_GROUP)}>
            {t("sessionList.groupPinned", "置顶")}
          </SpaceSectionHeader>
        );
      case "workspaces_header":
        return (
          <SpaceSectionHeader
            isCollapsed={item.isCollapsed}
            onToggle={() => toggle(WORKSPACES_GROUP)}
            actions={actions}
          >
            {title}
          </SpaceSectionHeader>
        );
      case "space_header":
        return <Header item={item} onToggle={toggle} onMenu={menu.openForSpace} />;
      case "no_sessions":
        return <SidebarNote>{none}</SidebarNote>;
      case "archive":
        return <ArchiveRow organizationId={organizationId} archive={item.archive} />;
      case "load_more":
        return <LoadMoreRow item={item} onShowWhole={onShowWhole} />;
      case "session":
        return edit.state?.id === item.session.id ? (
          <input
            {...edit.getInputProps(save)}
            aria-label={t("session.renameInputLabel", "对话名称")}
            maxLength={500}
            className="h-7 w-full rounded-control border border-ring bg-control pr-2 pl-[31px] outline-none"
          />
        ) : (
          <SessionRow
            session={item.session}
            isFork={item.isFork}
            forkCount={item.forkBranch?.childCount ?? 0}
            areForksHidden={item.forkBranch?.isCollapsed ?? false}
            t={t}
            onRename={rename}
            onMenu={menu.openForSession}
            onToggle={toggle}
          />
        );
    }
  };

  const currentId = useChatStore((state) => state.currentSessionId);
  const openRow = items.findIndex((item) => item.type === "session" && item.session.id === currentId);
  // a new task has no row, and that of the open one may be folded away
  const entry = openRow >= 0 ? openRow : items.findIndex(({ type }) => type === "space_header");
  const spaceId = useSpaceStore((state) => state.selectedSpace?.id);
  const show = useEffectEvent((sessionId: string | null, inSpace: string | undefined) => {
    const isSought = (item: SessionListItem) =>
      sessionId === null
        ? item.type === "space_header" && item.space.id === inSpace
        : item.type === "session" && item.session.id === sessionId;
    const at = items.findIndex(isSought);
    if (at >= 0) listRef.current?.scrollTo(at);
  });
  // whoever comes from elsewhere finds where they are, also in a workspace that was just made
  useEffect(() => show(currentId, spaceId), [currentId, spaceId]);
  const rowKeys = useRowKeys({ listRef, count: items.length, entry });

  const headers = useMemo(() => placesOfHeaders(items), [items]);
  const [aboveId, setAboveId] = useState<string>();
  const isAbove = (item: SessionListItem) => item.type === "space_header" && item.space.id === aboveId;
  const above = aboveId === undefined ? undefined : (items.find(isAbove) as SpaceHeader | undefined);
  const toggleAbove = (spaceId: string) => {
    toggle(spaceId);
    listRef.current?.scrollTo(items.findIndex(isAbove));
  };
  return (
    <div
      className={cx("relative flex min-h-0 flex-col", className)}
      onScrollCapture={({ target }) =>
        setAboveId(headerAbove(headers, (target as HTMLElement).scrollTop)?.space.id)
      }
    >
      {above && (
        // the same row stands in the list, for those who don't look
        <div aria-hidden className="absolute inset-x-0 top-0 z-1 bg-background px-2">
          <Header item={above} onToggle={toggleAbove} onMenu={menu.openForSpace} />
        </div>
      )}
      <VirtualList
        {...rowKeys}
        items={items}
        keyOf={keyOfItem}
        rowHeight={heightOfItem}
        listRef={listRef}
        // the workspace's name sticks there and covers the first row
        coveredAbove={ROW_HEIGHT}
        className="flex-1 scroll-pt-7"
        listClassName="px-2 pb-2 outline-none"
        aria-label={t("sessionList.title", "对话")}
        role="group"
      >
        {drawItem}
      </VirtualList>
      <RowMenu {...menu} onRename={rename} />
    </div>
  );
}

const NONE: readonly ExternalArchiveRef[] = [];

function useItems(organizationId: string, whole: readonly string[]): SessionListItem[] {
  const currentId = useChatStore((state) => state.currentSessionId);
  const waiting = useWaitingSessions();
  const spaces = useSpaceStore((state) => state.spaces);
  const sessionsBySpaceId = useChatStore((state) => state.sessionsBySpaceId);
  const hasMoreBySpaceId = useChatStore((state) => state.hasMoreSessionsBySpaceId);
  const sortMode = useSpaceViewPrefsStore((state) => state.workspaceListSortMode);
  const collapsed = useSpaceViewPrefsStore((state) => state.collapsedGroups[viewKeyOf(organizationId)]);
  const { data: archives = NONE } = useExternalArchives(organizationId);
  return useMemo(
    () =>
      buildSessionListItems({
        spaces: workspacesOf(spaces, organizationId),
        sessionsBySpaceId,
        hasMoreBySpaceId,
        archives,
        collapsed: collapsed ?? [],
        sortMode,
        whole,
        wanted: currentId ? [...waiting, currentId] : waiting,
      }),
    [
      spaces,
      organizationId,
      sessionsBySpaceId,
      hasMoreBySpaceId,
      archives,
      collapsed,
      sortMode,
      whole,
      waiting,
      currentId,
    ],
  );
}

function useProjectItems(
  project: ProjectSessionListProps["project"],
  tasks: readonly NamedTask[],
  whole: readonly string[],
): SessionListItem[] {
  const { t } = useTranslation("project");
  const name = t("session.talks", "项目对话");
  const currentId = useChatStore((state) => state.currentSessionId);
  const sessions = useChatStore((state) => state.sessionsBySpaceId[project.id]);
  const hasMore = useChatStore((state) => state.hasMoreSessionsBySpaceId[project.id] === true);
  const collapsed = useSpaceViewPrefsStore(
    (state) => state.collapsedGroups[viewKeyOf(project.organization_id)],
  );
  return useMemo(() => {
    const { groups, sessionsByGroupId } = groupByTask({ id: project.id, name }, sessions ?? [], tasks);
    const items = buildSessionListItems({
      spaces: groups,
      sessionsBySpaceId: sessionsByGroupId,
      hasMoreBySpaceId: { [project.id]: hasMore },
      archives: NONE,
      collapsed: collapsed ?? [],
      sortMode: "given",
      whole,
      wanted: currentId ? [currentId] : [],
    });
    const last = items.at(-1)!;
    const isNothing = sessions !== undefined && last.type === "workspaces_header" && !last.isCollapsed;
    return isNothing ? [...items, { type: "no_sessions", spaceId: project.id }] : items;
  }, [project.id, name, sessions, tasks, hasMore, collapsed, whole, currentId]);
}

interface SpaceSectionHeaderProps {
  isCollapsed: boolean;
  onToggle: () => void;
  actions?: ReactNode;
  children: string;
}

function SpaceSectionHeader({ isCollapsed, onToggle, actions, children }: SpaceSectionHeaderProps) {
  return (
    // with the space above it, which the list measures
    <div className="flow-root">
      <SidebarHeading actions={actions}>
        <button
          type="button"
          aria-expanded={!isCollapsed}
          onClick={onToggle}
          className="flex max-w-full items-center gap-1"
        >
          <span className="truncate">{children}</span>
          {/* else nothing would say where the rows are */}
          {isCollapsed && <ChevronRight size={12} aria-hidden className="shrink-0" />}
        </button>
      </SidebarHeading>
    </div>
  );
}

function WorkspacesActions() {
  const { t } = useTranslation(["chat", "space"]);
  const { workspaceListSortMode, setWorkspaceListSortMode } = useSpaceViewPrefsStore();
  const openCreate = useCreateSpaceDialogStore((state) => state.openCreate);
  const sortBy = (mode: WorkspaceListSortMode, label: string): MenuEntry => ({
    label,
    checked: workspaceListSortMode === mode,
    exclusive: true,
    onSelect: () => setWorkspaceListSortMode(mode),
  });
  return (
    <>
      <Menu>
        <MenuTrigger>
          <IconButton size="small" label={t("sessionList.workspaceSortLabel", "工作空间排序")}>
            <ArrowUpDown size={14} />
          </IconButton>
        </MenuTrigger>
        <MenuContent align="end">
          <MenuEntries
            entries={[
              sortBy("activity", t("sessionList.workspaceSortByActivity", "按最近活跃")),
              sortBy("name", t("sessionList.workspaceSortByName", "按名称")),
            ]}
          />
        </MenuContent>
      </Menu>
      <IconButton size="small" label={t("space:create.title", "创建工作空间")} onClick={() => openCreate()}>
        <Plus size={14} />
      </IconButton>
    </>
  );
}

interface OpenRowMenu {
  sessionId?: string;
  spaceId?: string;
  at: { x: number; y: number };
}

/** The menu for all rows: what it is about is found out as it opens. */
function useRowMenu() {
  const [open, setOpen] = useState<OpenRowMenu | null>(null);
  const openForSession = useCallback(
    (event: MouseEvent, { id }: ChatSession) => setOpen({ sessionId: id, at: placeOf(event) }),
    [],
  );
  const openForSpace = useCallback(
    (event: MouseEvent, spaceId: string) => setOpen({ spaceId, at: placeOf(event) }),
    [],
  );
  return { open, openForSession, openForSpace, close: () => setOpen(null) };
}

/** The place of a menu: at the pointer; below the row for whoever opened it by a key. */
function placeOf(event: MouseEvent): OpenRowMenu["at"] {
  event.preventDefault();
  if (event.clientX || event.clientY) return { x: event.clientX, y: event.clientY };
  const { left, bottom } = event.currentTarget.getBoundingClientRect();
  return { x: left, y: bottom };
}

interface RowMenuProps {
  open: OpenRowMenu | null;
  close: () => void;
  onRename: (session: ChatSession) => void;
}

function tasksAtWorkIn(spaceId: string): string {
  const sessions = useChatStore.getState().sessionsBySpaceId[spaceId] ?? [];
  return namesOfTasks(agentsAtWork().filter((sessionId) => sessions.some(({ id }) => id === sessionId)));
}

function RowMenu({ open, close, onRename }: RowMenuProps) {
  const { t } = useTranslation("chat");
  const session = useChatStore((state) =>
    open?.sessionId ? state.getSessionById(open.sessionId) : undefined,
  );
  const space = useSpaceStore((state) => state.spaces.find(({ id }) => id === open?.spaceId));
  const sessionEntries = useSessionMenu(session, () => session && onRename(session), { isRow: true });
  const spaceActions = useSpaceActions({ tasksAtWorkIn });
  const [browsed, setBrowsed] = useState<SpaceRecord | null>(null);
  const folder = space && resolveSpaceWorkingDir(space.id);
  const entries = space
    ? [
        {
          label: t("sessionList.newSessionInSpace", "在此工作空间新建任务"),
          icon: <SquarePen />,
          onSelect: () => void openDraftConversation(space.id),
        },
        folder !== undefined && {
          label: t("checkpoint.manualSave", "保存文件快照"),
          icon: <Camera />,
          onSelect: () => void createManualCheckpoint(space.id, folder),
        },
        {
          label: t("checkpoint.browseEntry", "工作空间快照"),
          icon: <GalleryVerticalEnd />,
          onSelect: () => setBrowsed(space),
        },
        "separator" as const,
        ...spaceActions.entriesOf(space),
      ]
    : sessionEntries;
  return (
    <>
      <ContextMenu open={open !== null && entries.length > 0} anchorPosition={open?.at} onClose={close}>
        <ContextMenuEntries entries={entries} />
      </ContextMenu>
      {spaceActions.dialogs}
      {browsed && (
        <LateParts>
          <CheckpointBrowseSheet space={browsed} onClose={() => setBrowsed(null)} />
        </LateParts>
      )}
    </>
  );
}
