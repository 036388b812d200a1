import { registerFileOpener } from "#src/opening/localFiles.ts";
import { pathBelow } from "#src/services/paths.ts";
import { useKivCodeStore } from "./useKivCodeStore.ts";

interface ShownPane {
  rootPath: string;
  tabScopeKey: string;
}

const panes = new Set<ShownPane>();

/** The pane shows the files below its root that others open, until the answered function is called. */
export function showCodePane(pane: ShownPane): () => void {
  panes.add(pane);
  return () => void panes.delete(pane);
}

export function takeOpenedFiles(): void {
  registerFileOpener((filePath, { tabScopeKey, line, endLine }) => {
    const around = [...panes].filter(
      (pane) => pane.tabScopeKey === tabScopeKey && pathBelow(pane.rootPath, filePath) !== undefined,
    );
    // of a folder and one in it, the inner one is meant
    const pane = around.toSorted((one, other) => other.rootPath.length - one.rootPath.length)[0];
    if (!pane) return false;
    useKivCodeStore
      .getState()
      .setPendingReveal(pane.rootPath, { filePath, line, endLine, requestId: Date.now() });
    return true;
  });
}
