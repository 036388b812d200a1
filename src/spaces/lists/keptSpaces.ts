import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { isRecord } from "#src/bridge/values.ts";
import { noteFullStorage, PERSIST_KEYS } from "#src/services/persist.ts";

/**
 * The workspaces as the server last told them. Without a connection a start shows these: the conversations and files in
 * them lie on this computer.
 */
export function keepSpaces(organizationId: string, spaces: readonly WorkspaceRecord[]): void {
  try {
    localStorage.setItem(PERSIST_KEYS.spaces, JSON.stringify({ ...readAll(), [organizationId]: spaces }));
  } catch {
    noteFullStorage();
  }
}

export function keptSpaces(organizationId: string): readonly WorkspaceRecord[] {
  const spaces = readAll()[organizationId];
  return Array.isArray(spaces) ? (spaces as WorkspaceRecord[]) : [];
}

function readAll(): Record<string, unknown> {
  try {
    const all: unknown = JSON.parse(localStorage.getItem(PERSIST_KEYS.spaces) ?? "null");
    return isRecord(all) ? all : {};
  } catch {
    return {};
  }
}
