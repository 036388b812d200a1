import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { isRecord } from "#src/bridge/values.ts";
import type { WorkFolder } from "../chooseFolder.ts";
import { noteFullStorage, PERSIST_KEYS } from "#src/services/persist.ts";

/**
 * The workspaces as the server last told them. Without a connection a start shows these: the conversations and files in
 * them lie on this computer.
 */
export function keepSpaces(organizationId: string, spaces: readonly WorkspaceRecord[]): void {
  write(PERSIST_KEYS.spaces, { ...read(PERSIST_KEYS.spaces), [organizationId]: spaces });
  noteFolders(spaces);
}

/**
 * A workspace that comes back to a device finds the folder again in which it worked there, also after a sign-out: the
 * files still lie in it.
 */
function noteFolders(spaces: readonly WorkspaceRecord[]): void {
  const known = read(PERSIST_KEYS.workFolders);
  const isNews = ({ id, device_id: deviceId, working_dir: path }: WorkspaceRecord) =>
    deviceId && path && (known[folderKey(id, deviceId)] as Partial<WorkFolder> | undefined)?.path !== path;
  const news = spaces
    .filter(isNews)
    .map(({ id, device_id: deviceId, working_dir: path, working_dir_type: type }) => [
      folderKey(id, deviceId!),
      { path, type },
    ]);
  if (news.length > 0) write(PERSIST_KEYS.workFolders, { ...known, ...Object.fromEntries(news) });
}

export const folderLeftOn = (deviceId: string, spaceId: string) =>
  read(PERSIST_KEYS.workFolders)[folderKey(spaceId, deviceId)] as WorkFolder | undefined;

const folderKey = (spaceId: string, deviceId: string) => `${spaceId}@${deviceId}`;

export function keptSpaces(organizationId: string): readonly WorkspaceRecord[] {
  const spaces = read(PERSIST_KEYS.spaces)[organizationId];
  return Array.isArray(spaces) ? (spaces as WorkspaceRecord[]) : [];
}

function write(key: string, all: object): void {
  try {
    localStorage.setItem(key, JSON.stringify(all));
  } catch {
    noteFullStorage();
  }
}

function read(key: string): Record<string, unknown> {
  try {
    const all: unknown = JSON.parse(localStorage.getItem(key) ?? "null");
    return isRecord(all) ? all : {};
  } catch {
    return {};
  }
}
