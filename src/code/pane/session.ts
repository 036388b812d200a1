import { type ById, keepEntries, mapValues, without } from "#src/services/byId.ts";
import { normalizeSlashPath } from "#src/services/paths.ts";
import {
  insertBeside,
  keepParts,
  readSplit,
  type SplitNode,
  splitKeys,
  type SplitSide,
} from "#src/shell/splits.ts";

/** What somebody has open of a folder with code, and how it lies beside each other. Each change answers a new one. */
export interface CodeWorkspaceSession {
  groupsById: ById<EditorGroup>;
  /** How the groups lie beside each other; null without any. */
  layout: SplitNode | null;
  activeGroupId: string | null;
  /** Ids of groups that stay, also without an open file. */
  pinnedGroupIds: readonly string[];
  expandedDirs: readonly string[];
  /** The last one first. */
  recentlyClosedFiles: readonly string[];
  /** The file that each group shows to be looked at, until the next one takes its place. */
  previewFilesByGroup: ById<string>;
  /** The groups that show that file, not one of their open ones. */
  previewActiveByGroup: ById<true>;
}

export interface EditorGroup {
  id: string;
  /** The open files in the order of their tabs. */
  openFiles: readonly string[];
  activeFile: string | null;
}

/** A session as it may come from the storage; the oldest ones had no groups. */
export type StoredSession = Partial<CodeWorkspaceSession & Omit<EditorGroup, "id">>;

export const EMPTY_SESSION: CodeWorkspaceSession = {
  groupsById: {},
  layout: null,
  activeGroupId: null,
  pinnedGroupIds: [],
  expandedDirs: [],
  recentlyClosedFiles: [],
  previewFilesByGroup: {},
  previewActiveByGroup: {},
};

const FIRST_GROUP = "editor-main";
const MOST_CLOSED_FILES = 20;

/** A folder's path in the form in which two names of one path are the same. */
export function normalizeKivCodeRootKey(path: string): string {
  const normal = normalizeSlashPath(path);
  // Windows knows no difference between "C:/Work" and "c:/work"
  return /^[a-z]:/i.test(normal) ? normal.toLowerCase() : normal;
}

export function normalizeWorkspaceSession(session: StoredSession): CodeWorkspaceSession {
  const groups = normalizeWorkspaceGroups(session);
  const previewFilesByGroup = keepEntries(
    session.previewFilesByGroup ?? {},
    (id, path) => Boolean(path) && groups.groupsById[id]?.openFiles.includes(path) === false,
  );
  return {
    ...groups,
    previewFilesByGroup,
    previewActiveByGroup: keepEntries(
      session.previewActiveByGroup ?? {},
      (id, isActive) => isActive && id in previewFilesByGroup,
    ),
    expandedDirs: distinct(session.expandedDirs),
    recentlyClosedFiles: distinct(session.recentlyClosedFiles).slice(0, MOST_CLOSED_FILES),
  };
}

type Groups = Pick<CodeWorkspaceSession, "groupsById" | "layout" | "activeGroupId" | "pinnedGroupIds">;

/** Groups without a file or without a place go, and what stands beside them takes their room. */
function normalizeWorkspaceGroups(session: StoredSession): Groups {
  const { openFiles = [], activeFile = null } = session;
  const stored = Object.values(session.groupsById ?? {});
  const isOldForm = stored.length === 0;
  const groups = isOldForm ? [{ id: FIRST_GROUP, openFiles, activeFile }] : stored;
  const byId = new Map(groups.map((group) => [group.id, normalizeGroup(group)]));
  const pinned = distinct(session.pinnedGroupIds).filter((id) => byId.has(id));
  const isLive = (id: string) => pinned.includes(id) || (byId.get(id)?.openFiles.length ?? 0) > 0;

  const layout = readSplit(session.layout) ?? (isOldForm ? { key: FIRST_GROUP } : undefined);
  const kept = layout && keepParts(layout, isLive);
  if (!kept) return EMPTY_SESSION;
  const ids = splitKeys(kept);
  return {
    groupsById: Object.fromEntries(ids.map((id) => [id, byId.get(id)!])),
    layout: kept,
    activeGroupId: ids.find((id) => id === session.activeGroupId) ?? ids[0]!,
    pinnedGroupIds: pinned.filter((id) => ids.includes(id)),
  };
}

function normalizeGroup({ id, openFiles, activeFile }: EditorGroup): EditorGroup {
  const files = distinct(openFiles);
  return { id, openFiles: files, activeFile: activeFile && files.includes(activeFile) ? activeFile : null };
}

const distinct = (values: unknown): string[] =>
  Array.isArray(values)
    ? [...new Set(values.filter((value): value is string => typeof value === "string" && value !== ""))]
    : [];

/** The file that a group shows. */
export function shownFile(session: CodeWorkspaceSession, groupId: string): string | null {
  const preview = session.previewActiveByGroup[groupId] && session.previewFilesByGroup[groupId];
  return preview || (session.groupsById[groupId]?.activeFile ?? null);
}

/** In how many groups a file has a tab. */
export const countTabs = ({ groupsById, previewFilesByGroup }: CodeWorkspaceSession, path: string): number =>
  Object.values(groupsById).filter(
    ({ id, openFiles }) => openFiles.includes(path) || previewFilesByGroup[id] === path,
  ).length;

/** A tab to stay, in the group that is in use where none is named. */
export function openFile(
  session: CodeWorkspaceSession,
  path: string,
  groupId = session.activeGroupId,
): CodeWorkspaceSession {
  const group = groupId ? session.groupsById[groupId] : undefined;
  if (!group) return normalizeWorkspaceSession({ ...session, openFiles: [path], activeFile: path });
  const { openFiles, activeFile } = group;
  const place = activeFile ? openFiles.indexOf(activeFile) + 1 : openFiles.length;
  const files = openFiles.includes(path) ? openFiles : openFiles.toSpliced(place, 0, path);
  const isPreview = session.previewFilesByGroup[group.id] === path;
  return normalizeWorkspaceSession({
    ...(isPreview ? withPreview(session, group.id, null, false) : session),
    ...inGroup(session, { ...group, openFiles: files, activeFile: path }),
    // without its preview the group had nothing to stay for
    layout: session.layout,
    activeGroupId: group.id,
    previewActiveByGroup: without(session.previewActiveByGroup, group.id),
  });
}

/** Goes to the file's tab, or shows it until the next one comes. */
export function lookAtFile(
  session: CodeWorkspaceSession,
  path: string,
  groupId = session.activeGroupId,
): CodeWorkspaceSession {
  const group = groupId ? session.groupsById[groupId] : undefined;
  if (group?.openFiles.includes(path)) return openFile(session, path, group.id);
  const place = group
    ? session
    : { ...session, groupsById: { [FIRST_GROUP]: EMPTY_GROUP }, layout: { key: FIRST_GROUP } };
  return {
    ...withPreview(place, group?.id ?? FIRST_GROUP, path, true),
    activeGroupId: group?.id ?? FIRST_GROUP,
  };
}

const EMPTY_GROUP: EditorGroup = { id: FIRST_GROUP, openFiles: [], activeFile: null };

/** Has a group show a file to be looked at. A group that shows one stays as long as it does. */
export function withPreview(
  session: CodeWorkspaceSession,
  groupId: string,
  path: string | null,
  isActive: boolean,
): CodeWorkspaceSession {
  const group = session.groupsById[groupId];
  if (!group) return session;
  const { previewFilesByGroup, previewActiveByGroup, pinnedGroupIds } = session;
  if (!path || group.openFiles.includes(path))
    return normalizeWorkspaceSession({
      ...session,
      pinnedGroupIds: pinnedGroupIds.filter((id) => id !== groupId || !previewFilesByGroup[groupId]),
      previewFilesByGroup: without(previewFilesByGroup, groupId),
      previewActiveByGroup: without(previewActiveByGroup, groupId),
    });
  return normalizeWorkspaceSession({
    ...session,
    pinnedGroupIds: [...pinnedGroupIds, groupId],
    previewFilesByGroup: { ...previewFilesByGroup, [groupId]: path },
    previewActiveByGroup: isActive
      ? { ...previewActiveByGroup, [groupId]: true }
      : without(previewActiveByGroup, groupId),
  });
}

/** The tab that takes its place shows next. What nobody has open any more can be found among the closed ones. */
export function closeFile(
  session: CodeWorkspaceSession,
  groupId: string,
  path: string,
): CodeWorkspaceSession {
  const group = session.groupsById[groupId];
  const place = group?.openFiles.indexOf(path) ?? -1;
  if (!group || place < 0) return session;
  const openFiles = group.openFiles.toSpliced(place, 1);
  const activeFile =
    group.activeFile === path ? (openFiles[place] ?? openFiles.at(-1) ?? null) : group.activeFile;
  const closed = { ...session, ...inGroup(session, { ...group, openFiles, activeFile }) };
  if (!activeFile && closed.previewFilesByGroup[groupId])
    closed.previewActiveByGroup = { ...closed.previewActiveByGroup, [groupId]: true };
  const isOpenElsewhere = countTabs(closed, path) > 0;
  return normalizeWorkspaceSession(isOpenElsewhere ? closed : withClosed(closed, path));
}

/** The file that was only looked at. */
export function closePreview(session: CodeWorkspaceSession, groupId: string): CodeWorkspaceSession {
  const path = session.previewFilesByGroup[groupId];
  if (!path) return session;
  const closed = withPreview(session, groupId, null, false);
  return countTabs(closed, path) > 0 ? closed : normalizeWorkspaceSession(withClosed(closed, path));
}

const withClosed = (session: CodeWorkspaceSession, path: string): CodeWorkspaceSession => ({
  ...session,
  recentlyClosedFiles: [path, ...session.recentlyClosedFiles.filter((other) => other !== path)],
});

export type TabPosition = "before" | "after";

/** Moves a file to another place in its strip, or into another group. */
export function moveFileToGroup(
  session: CodeWorkspaceSession,
  sourceGroupId: string,
  targetGroupId: string,
  path: string,
  targetPath: string | null = null,
  position: TabPosition = "after",
): CodeWorkspaceSession {
  const source = session.groupsById[sourceGroupId];
  const target = session.groupsById[targetGroupId];
  if (!source?.openFiles.includes(path) || !target) return session;
  if (source === target) {
    if (!targetPath || targetPath === path) return session;
    const openFiles = withFileAt(source.openFiles, path, targetPath, position);
    return normalizeWorkspaceSession({ ...session, ...inGroup(session, { ...source, openFiles }) });
  }
  const openFiles = withFileAt(target.openFiles, path, targetPath, position);
  const left = closeFile(session, sourceGroupId, path);
  return normalizeWorkspaceSession({
    ...left,
    recentlyClosedFiles: session.recentlyClosedFiles,
    // also where it was the source's last file: the group goes, and the target stays
    layout: session.layout,
    groupsById: { ...left.groupsById, [targetGroupId]: { ...target, openFiles, activeFile: path } },
    activeGroupId: targetGroupId,
    previewActiveByGroup: without(left.previewActiveByGroup, targetGroupId),
  });
}

function withFileAt(
  files: readonly string[],
  path: string,
  targetPath: string | null,
  position: TabPosition,
): readonly string[] {
  if (targetPath === path && files.includes(path)) return files;
  const others = files.filter((file) => file !== path);
  const target = targetPath ? others.indexOf(targetPath) : -1;
  if (target < 0) return [...others, path];
  return others.toSpliced(position === "after" ? target + 1 : target, 0, path);
}

/** Into a group of its own beside another one, which may be its own. */
export function splitFileToNewGroup(
  session: CodeWorkspaceSession,
  sourceGroupId: string,
  besideGroupId: string,
  path: string,
  side: SplitSide,
): CodeWorkspaceSession {
  const source = session.groupsById[sourceGroupId];
  const { layout } = session;
  if (!source?.openFiles.includes(path) || !layout || !splitKeys(layout).includes(besideGroupId))
    return session;
  const id = `editor-${crypto.randomUUID()}`;
  const left = closeFile(session, sourceGroupId, path);
  return normalizeWorkspaceSession({
    ...left,
    recentlyClosedFiles: session.recentlyClosedFiles,
    groupsById: { ...left.groupsById, [id]: { id, openFiles: [path], activeFile: path } },
    layout: insertBeside(layout, besideGroupId, id, side),
    activeGroupId: id,
  });
}

/** The session without files and folders that were deleted. */
export function withoutPaths(session: CodeWorkspaceSession, paths: readonly string[]): CodeWorkspaceSession {
  const gone = distinct(paths.map((path) => normalizeKivCodeRootKey(path).replace(/\/+$/, "")));
  if (gone.length === 0) return session;
  const stays = (path: string) => {
    const key = normalizeKivCodeRootKey(path);
    return !gone.some((other) => key === other || key.startsWith(`${other}/`));
  };
  const previewFilesByGroup = keepEntries(session.previewFilesByGroup, (_id, path) => stays(path));
  return normalizeWorkspaceSession({
    ...session,
    groupsById: mapValues(session.groupsById, (group) => ({
      ...group,
      openFiles: group.openFiles.filter(stays),
    })),
    pinnedGroupIds: session.pinnedGroupIds.filter(
      (id) => !session.previewFilesByGroup[id] || previewFilesByGroup[id],
    ),
    expandedDirs: session.expandedDirs.filter(stays),
    recentlyClosedFiles: session.recentlyClosedFiles.filter(stays),
    previewFilesByGroup,
  });
}

/** The session after files and folders have got another name or place. */
export function withMovedPaths(
  session: CodeWorkspaceSession,
  newPathOf: (path: string) => string,
): CodeWorkspaceSession {
  return normalizeWorkspaceSession({
    ...session,
    groupsById: mapValues(session.groupsById, ({ id, openFiles, activeFile }) => ({
      id,
      openFiles: openFiles.map(newPathOf),
      activeFile: activeFile && newPathOf(activeFile),
    })),
    expandedDirs: session.expandedDirs.map(newPathOf),
    recentlyClosedFiles: session.recentlyClosedFiles.map(newPathOf),
    previewFilesByGroup: mapValues(session.previewFilesByGroup, newPathOf),
  });
}

const inGroup = (session: CodeWorkspaceSession, group: EditorGroup) => ({
  groupsById: { ...session.groupsById, [group.id]: group },
});
