import type { ChatSession } from "#protocol/api/chat.ts";
import type { ExternalArchiveRef } from "#protocol/host/import.ts";
import { inSessionOrder, lastActivity } from "#src/chat/runtime/sessionOrder.ts";
import type { ById } from "#src/services/byId.ts";
import { compareNames } from "#src/services/names.ts";
import type { WorkspaceListSortMode } from "#src/shell/useSpaceViewPrefsStore.ts";
import { forkBranchKey, groupForkedSessions } from "./forks.tsx";

/** The rows of the sidebar's list, from top to bottom. */
export type SessionListItem =
  | { type: "pinned_header"; isCollapsed: boolean }
  | { type: "workspaces_header"; isCollapsed: boolean }
  | { type: "space_header"; space: ListedSpace; isCollapsed: boolean; count: number; hasMore: boolean }
  | { type: "session"; session: ChatSession; isFork: boolean; forkBranch?: ForkBranch }
  /** A conversation brought over from another program, and not gone on with yet. */
  | { type: "archive"; archive: ExternalArchiveRef }
  /** A workspace without sessions. */
  | { type: "no_sessions"; spaceId: string }
  /** Leads to the sessions before the last one that is listed; `isCut` while known ones are left out. */
  | { type: "load_more"; spaceId: string; isCut: boolean };

/** The forks below a session. */
interface ForkBranch {
  isCollapsed: boolean;
  childCount: number;
}

export interface ListedSpace {
  id: string;
  name: string;
}

export interface SessionListInput {
  spaces: readonly ListedSpace[];
  sessionsBySpaceId: ById<readonly ChatSession[]>;
  hasMoreBySpaceId: ById<boolean>;
  /** The newest first, also those that already go on in a session. */
  archives: readonly ExternalArchiveRef[];
  /** "pinned", "workspaces", or the id of a workspace. */
  collapsed: readonly string[];
  /** "given" leaves them as they are. */
  sortMode: WorkspaceListSortMode | "given";
  /** Workspaces whose sessions all show. Of the others the list begins with a few, so that the next one is near. */
  whole: readonly string[];
  /** Sessions that show in any case: the open one, and those that wait for the person. */
  wanted: readonly string[];
}

/** How many sessions each workspace shows at first, where there are several. */
const FIRST_SESSIONS = 10;

export const PINNED_GROUP = "pinned";
export const WORKSPACES_GROUP = "workspaces";

/** Each session stands in the list once: a pinned one above, any other in its workspace. */
export function buildSessionListItems({
  spaces,
  sessionsBySpaceId,
  hasMoreBySpaceId,
  archives,
  collapsed,
  sortMode,
  whole,
  wanted,
}: SessionListInput): SessionListItem[] {
  const items: SessionListItem[] = [];
  const isCollapsed = (group: string) => collapsed.includes(group);
  const all = spaces.flatMap(({ id }) => sessionsBySpaceId[id] ?? []);
  const { childrenByParentId, nestedChildIds } = groupForkedSessions(all);
  const isWanted = ({ id }: ChatSession) => wanted.includes(id);
  const listSessions = (sessions: readonly ChatSession[]) => {
    for (const session of sessions) {
      const forks = childrenByParentId.get(session.id) ?? [];
      const branch = { isCollapsed: isCollapsed(forkBranchKey(session.id)), childCount: forks.length };
      items.push({
        type: "session",
        session,
        isFork: false,
        ...(forks.length > 0 && { forkBranch: branch }),
      });
      for (const fork of branch.isCollapsed ? forks.filter(isWanted) : forks)
        items.push({ type: "session", session: fork, isFork: true });
    }
  };

  const ownRows = all.filter(({ id }) => !nestedChildIds.has(id));
  const pinned = inSessionOrder(ownRows.filter(({ is_pinned }) => is_pinned));
  if (pinned.length > 0) {
    items.push({ type: "pinned_header", isCollapsed: isCollapsed(PINNED_GROUP) });
    if (!isCollapsed(PINNED_GROUP)) listSessions(pinned);
  }

  items.push({ type: "workspaces_header", isCollapsed: isCollapsed(WORKSPACES_GROUP) });
  if (isCollapsed(WORKSPACES_GROUP)) return items;
  for (const space of sortSpaces(spaces, sessionsBySpaceId, sortMode)) {
    const known = sessionsBySpaceId[space.id];
    const sessions = (known ?? []).filter(({ id, is_pinned }) => !is_pinned && !nestedChildIds.has(id));
    const hasMore = hasMoreBySpaceId[space.id] === true;
    const group = { isCollapsed: isCollapsed(space.id), count: sessions.length, hasMore };
    items.push({ type: "space_header", space, ...group });
    if (group.isCollapsed) continue;
    const isWhole = spaces.length === 1 || whole.includes(space.id);
    const shown = sessions.filter(
      (session, at) =>
        isWhole ||
        at < FIRST_SESSIONS ||
        isWanted(session) ||
        childrenByParentId.get(session.id)?.some(isWanted),
    );
    listSessions(shown);
    const isCut = shown.length < sessions.length;
    const hasMoreSessions = isCut || hasMore;
    if (hasMoreSessions) items.push({ type: "load_more", spaceId: space.id, isCut });
    const waiting = archives.filter(
      ({ workspaceId, openedSessionIds }) => workspaceId === space.id && openedSessionIds.length === 0,
    );
    const listed = isWhole ? waiting : waiting.slice(0, FIRST_SESSIONS);
    for (const archive of listed) items.push({ type: "archive", archive });
    if (listed.length < waiting.length && !hasMoreSessions)
      items.push({ type: "load_more", spaceId: space.id, isCut: true });
    if (known?.length === 0 && !hasMoreSessions && waiting.length === 0)
      items.push({ type: "no_sessions", spaceId: space.id });
  }
  return items;
}

/** Workspaces in which nobody has said anything yet stand last, in the order of their names. */
function sortSpaces(
  spaces: readonly ListedSpace[],
  sessionsBySpaceId: ById<readonly ChatSession[]>,
  sortMode: SessionListInput["sortMode"],
): readonly ListedSpace[] {
  if (sortMode === "given") return spaces;
  const activity = new Map(
    spaces.map(({ id }) => [id, Math.max(0, ...(sessionsBySpaceId[id] ?? []).slice(0, 1).map(lastActivity))]),
  );
  return spaces.toSorted((one, other) => {
    const difference = sortMode === "activity" ? activity.get(other.id)! - activity.get(one.id)! : 0;
    return difference || compareNames(one.name, other.name);
  });
}

export function keyOfItem(item: SessionListItem): string {
  if (item.type === "session") return item.session.id;
  if (item.type === "space_header") return `space:${item.space.id}`;
  if (item.type === "archive") return `${item.archive.source}:${item.archive.sourceSessionId}`;
  return "spaceId" in item ? `${item.type}:${item.spaceId}` : item.type;
}

export const ROW_HEIGHT = 28;
const HEADING_HEIGHT = 36;

export const heightOfItem = ({ type }: SessionListItem): number =>
  type === "pinned_header" || type === "workspaces_header" ? HEADING_HEIGHT : ROW_HEIGHT;

export type SpaceHeader = Extract<SessionListItem, { type: "space_header" }>;

/**
 * Where a workspace's header belongs: from `top` on, down to the next place, the rows belong to this workspace or to
 * none.
 */
interface HeaderPlace {
  top: number;
  header: SpaceHeader | null;
}

/** Where a list's headings stand, reckoned once for each list: scrolling asks in every frame. */
export function placesOfHeaders(items: readonly SessionListItem[]): HeaderPlace[] {
  const places: HeaderPlace[] = [];
  let top = 0;
  for (const item of items) {
    if (item.type === "space_header") places.push({ top, header: item });
    else if (!["session", "archive", "load_more"].includes(item.type)) places.push({ top, header: null });
    top += heightOfItem(item);
  }
  return places;
}

/** The workspace whose sessions stand at the upper edge of the list, when its own row has scrolled away. */
export const headerAbove = (places: readonly HeaderPlace[], scrollTop: number): SpaceHeader | null =>
  places.findLast(({ top }) => top < scrollTop)?.header ?? null;
