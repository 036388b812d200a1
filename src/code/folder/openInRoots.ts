import { text } from "#src/bridge/values.ts";
import { countPlaces, mayCloseFiles, registerFileHolder } from "#src/files/closing.ts";
import { pathBelow } from "#src/services/paths.ts";
import { listUnsavedResources } from "#src/shell/unsavedResources.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { countInWorkspace } from "../pane/useKivCodeStore.ts";

/** Tabs that show a folder, and in it files. */
const ROOT_TABS = new Set(["kivfolder", "kivcode"]);

/** The folders that are open keep the files that are open in them. */
export function holdFilesOfRoots(): void {
  registerFileHolder((path) =>
    Object.entries(useSpaceContextTabsStore.getState().scopes)
      .flatMap(([scopeKey, { items }]) =>
        Object.values(items).map(({ type, meta }) =>
          ROOT_TABS.has(type) ? countInRoot(scopeKey, text(meta?.["path"]) ?? "", path) : 0,
        ),
      )
      .reduce((sum, count) => sum + count, 0),
  );
}

/** What isn't saved stays in the tree when another file shows. */
const countInRoot = (scopeKey: string, rootPath: string, path: string) =>
  pathBelow(rootPath, path) ? countInWorkspace(scopeKey, rootPath, path) || 1 : 0;

/** Unsaved words would be nowhere in sight without the folder's tab. */
export const holdsUnsaved = (scopeKey: string, rootPath: string): boolean =>
  listUnsavedResources().some(({ type, id }) => {
    const count = type === "file" ? countInRoot(scopeKey, rootPath, id) : 0;
    return count > 0 && countPlaces(id) <= count;
  });

/** Asks before the tab of a folder closes, with all that is open in it. */
export function mayCloseRoot(scopeKey: string, rootPath: string): Promise<boolean> {
  const files = listUnsavedResources().filter(({ type }) => type === "file");
  const counts = files.map(({ id }) => [id, countInRoot(scopeKey, rootPath, id)] as const);
  return mayCloseFiles(new Map(counts.filter(([, count]) => count > 0)));
}
