import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { fileNameOf, isAbsolutePath, pathBelow } from "#src/services/paths.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import { resolveSpaceExecutionControl } from "#src/spaces/runLocation.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { openFolderInSpace } from "./localFiles.ts";
import { resolveWorkFolder } from "./workFolder.ts";

export const REMOTE_FOLDER_TYPE = "remotefolder";

/** Where a workspace works on another of the person's devices; nothing where that is this one. */
export function resolveRemoteFolder(spaceId: string | null | undefined): string | undefined {
  const { isRemoteViewer, workingDir } = resolveSpaceExecutionControl(spaceId);
  return (isRemoteViewer && workingDir) || undefined;
}

export function useRemoteFolder(spaceId: string | null | undefined): string | undefined {
  // both say where it works
  useDeviceStore();
  return useSpaceStore(() => resolveRemoteFolder(spaceId));
}

/** Shows where the agent of a conversation works. On another device there is only something to look at. */
export function openWorkFolder(context: TabContext): void {
  const { spaceId, tabScopeKey } = context;
  const folder = resolveWorkFolder(spaceId, tabScopeKey);
  if (folder) openFolderInSpace(folder, context);
  else if (spaceId) openRemoteFolder(spaceId, tabScopeKey);
}

/** The way to a file in the folder of a workspace that works on another device; nothing for what can't be seen here. */
export function resolveRemoteFile(spaceId: string | null | undefined, path: string): string | undefined {
  const folder = resolveRemoteFolder(spaceId);
  if (!folder) return undefined;
  const whole = isAbsolutePath(path) ? path : `${folder}/${path}`;
  return pathBelow(folder, whole) === undefined ? undefined : whole;
}

export function openRemoteFolder(spaceId: string, tabScopeKey: string, file_path?: string): void {
  const path = resolveRemoteFolder(spaceId);
  if (!path) return;
  const title = fileNameOf(path) || path;
  const meta = { path, ...(file_path && { file_path }) };
  openTab(tabScopeKey, { type: REMOTE_FOLDER_TYPE, id: spaceId, title, meta });
}
