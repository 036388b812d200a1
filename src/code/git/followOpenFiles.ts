import { norvane } from "#src/bridge/host.ts";
import { normalizeSlashPath, pathBelow } from "#src/services/paths.ts";
import { withMovedPaths, withoutPaths } from "../pane/session.ts";
import { movedPath } from "../tree/treeRows.ts";
import {
  getKivCodeWorkspaceSessionKey,
  readWorkspaceSession,
  useKivCodeStore,
} from "../pane/useKivCodeStore.ts";

/**
 * A conversation works in another working tree now: the files that are open of the last one are open there, too, as far
 * as it has them. Whoever was there before finds it as they left it.
 */
export async function followOpenFiles(
  scopeKey: string,
  previousRoot: string,
  nextRoot: string,
): Promise<void> {
  const [from, to] = [normalizeSlashPath(previousRoot), normalizeSlashPath(nextRoot)];
  const key = getKivCodeWorkspaceSessionKey(scopeKey, to);
  const state = useKivCodeStore.getState();
  if (state.workspaceSessionsByKey[key]?.layout) return;
  const session = readWorkspaceSession(state, getKivCodeWorkspaceSessionKey(scopeKey, from));
  const newPathOf = (path: string) => (pathBelow(to, path) ? path : movedPath(path, from, to));
  const open = [
    ...Object.values(session.groupsById).flatMap(({ openFiles }) => openFiles),
    ...Object.values(session.previewFilesByGroup),
  ].map(newPathOf);
  const isThere = async (path: string) => (await norvane()?.fileSystem?.pathExists?.(path))?.exists === true;
  const missing = (await Promise.all(open.map(async (path) => ((await isThere(path)) ? [] : path)))).flat();
  state.changeWorkspaceSession(key, () => withoutPaths(withMovedPaths(session, newPathOf), missing));
}
