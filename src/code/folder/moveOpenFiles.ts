import { normalizeSlashPath } from "#src/services/paths.ts";
import { moveDocuments } from "../documents/documents.ts";
import { withMovedPaths } from "../pane/session.ts";
import { movedPath } from "../tree/treeRows.ts";
import { getKivCodeWorkspaceSessionKey, sessionsOfFolder, useKivCodeStore } from "../pane/useKivCodeStore.ts";

/**
 * A folder lies elsewhere now: what people have open in it goes along, with their unsaved words. Answers how to forget it
 * under its old names, once nobody shows them any more.
 */
export function moveOpenFiles(from: string, to: string): () => Promise<void> {
  const [before, after] = [normalizeSlashPath(from), normalizeSlashPath(to)];
  const newPathOf = (path: string) => movedPath(path, before, after);
  const forgetOld = moveDocuments(newPathOf);
  const { workspaceSessionsByKey, changeWorkspaceSession } = useKivCodeStore.getState();
  for (const key of sessionsOfFolder(from)) {
    const scopeKey = key.slice(0, -getKivCodeWorkspaceSessionKey("", from).length);
    changeWorkspaceSession(getKivCodeWorkspaceSessionKey(scopeKey, to), () =>
      withMovedPaths(workspaceSessionsByKey[key]!, newPathOf),
    );
  }
  return forgetOld;
}
