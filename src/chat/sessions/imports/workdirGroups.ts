import type { ImportSource, ScannedExternalSession, ScannedSource } from "#protocol/host/import.ts";
import { fileNameOf, isSamePath, normalizeSlashPath, pathBelow } from "#src/services/paths.ts";

/** What another program talked about in one folder. */
export interface ImportWorkdirGroup {
  key: string;
  source: ImportSource;
  /** The folder's path; empty for what has none any more. */
  cwd: string;
  isRepository: boolean;
  /** The conversations of the folder, the newest first. */
  sessions: readonly ScannedExternalSession[];
}

export const importSessionKey = (source: ImportSource, sourceSessionId: string) =>
  `${source}::${sourceSessionId}`;

/** The folders with the newest conversations first; what has none comes last. */
export function groupsOf(source: ImportSource, scanned: ScannedSource): ImportWorkdirGroup[] {
  const groups = scanned.workspaces.map(({ cwd, isRepository, sessions }) => ({
    key: `${source}::${normalizeSlashPath(cwd)}`,
    source,
    cwd,
    isRepository,
    sessions: sessions.toSorted(newestFirst),
  }));
  const orphans = scanned.orphanSessions.toSorted(newestFirst);
  const last = { key: `${source}::__orphan__`, source, cwd: "", isRepository: false, sessions: orphans };
  return [
    ...groups.toSorted((one, other) => newestFirst(one.sessions[0], other.sessions[0])),
    ...(orphans.length > 0 ? [last] : []),
  ];
}

const newestFirst = (one?: ScannedExternalSession, other?: ScannedExternalSession) =>
  (other?.updatedAt ?? "").localeCompare(one?.updatedAt ?? "");

/** The groups in which the words stand: all conversations of a folder that has them in its path, else single ones. */
export function filterGroups(groups: readonly ImportWorkdirGroup[], words: string): ImportWorkdirGroup[] {
  const sought = words.trim().toLowerCase();
  if (!sought) return [...groups];
  return groups.flatMap((group) => {
    if (group.cwd.toLowerCase().includes(sought)) return [group];
    const sessions = group.sessions.filter(({ title }) => title.toLowerCase().includes(sought));
    return sessions.length > 0 ? [{ ...group, sessions }] : [];
  });
}

interface Workspace {
  id: string;
  name: string;
  working_dir?: string | undefined;
}

/** The workspace that works in this folder, or else in the nearest one around it. */
export function matchExistingWorkspace<Space extends Workspace>(
  folder: string,
  spaces: readonly Space[],
): Space | undefined {
  const exact = spaces.find(({ working_dir: place }) => place && isSamePath(place, folder));
  if (exact) return exact;
  const around = spaces.filter(({ working_dir: place }) => place && pathBelow(place, folder));
  return around.toSorted((one, other) => lengthOf(other) - lengthOf(one))[0];
}

const lengthOf = ({ working_dir = "" }: Workspace) => normalizeSlashPath(working_dir).length;

/** Outer folders first: what lies in one that gets a workspace goes there, too. */
export const outerFirst = (groups: readonly ImportWorkdirGroup[]): ImportWorkdirGroup[] =>
  groups.toSorted((one, other) => normalizeSlashPath(one.cwd).length - normalizeSlashPath(other.cwd).length);

/** The workspaces that an import of these groups makes. Their ids are those of no workspace yet. */
export function newWorkspaces(
  groups: readonly ImportWorkdirGroup[],
  spaces: readonly Workspace[],
): Workspace[] {
  const made: Workspace[] = [];
  for (const { cwd } of outerFirst(groups))
    if (cwd && !matchExistingWorkspace(cwd, [...spaces, ...made]))
      made.push({ id: `new:${cwd}`, name: workdirDisplayName(cwd), working_dir: cwd });
  return made;
}

export const workdirDisplayName = (folder: string) => fileNameOf(folder) || folder;
