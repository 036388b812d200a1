import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { isRecord } from "#src/bridge/values.ts";
import { noteFullStorage, PERSIST_KEYS } from "#src/services/persist.ts";

/**
 * The workspaces as the server last told them. Without a connection a start shows these: the conversations and files in
 * them lie on this computer.
 */
export function keepSpaces(organizationId: string, spaces: readonly WorkspaceRecord[]): void {
  write(PERSIST_KEYS.spaces, { ...read(PERSIST_KEYS.spaces), [organizationId]: spaces });
}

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
