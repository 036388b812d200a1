/*
 * Registers what the code room offers to the rest of the window: tabs, git views, the text editor,
 * local folder rows, a file search and the following of moved folders. Much of the code behind
 * these is handed over as import functions, so that it loads when it is first needed. At the end,
 * drafts left by an earlier window are looked up in the background.
 */
import { countPlaces } from "#src/files/closing.ts";
import { registerTextEditor } from "#src/files/textEditor.ts";
import { loadAgain } from "#src/services/loadAgain.ts";
import { createLogger } from "#src/services/log.ts";
import { registerLocalItems } from "#src/shell/localItems.ts";
import { registerSearchSource } from "#src/shell/searchSources.ts";
import { registerFolderFollower } from "#src/spaces/moveFileTabs.ts";
import { late } from "#src/ui/late.ts";
import { listLeftFileDrafts } from "./documents/drafts.ts";
import { registerFileDraftsBucket } from "./documents/draftsBucket.ts";
import { registerChangesTab } from "./git/changesTab.ts";
import { registerFolderTabs } from "./folderTabs.ts";
import { registerGitViews } from "./pane/gitViews.ts";
import { holdFilesOfRoots } from "./folder/openInRoots.ts";
import { registerCodeTabs } from "./pane/registerCodeTabs.ts";
import { takeOpenedFiles } from "./pane/shownPanes.ts";
import { registerRemoteFolderTab } from "./remote/remoteFolderTab.ts";

const log = createLogger("Code");

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerFolderTabs();
  registerRemoteFolderTab();
  registerChangesTab();
  registerGitViews(() => import("./git/views.ts"));
  registerCodeTabs();
  holdFilesOfRoots();
  // Callers wait for the import as well as for the move itself.
  registerFolderFollower(async (from, to) =>
    (await import("./folder/moveOpenFiles.ts")).moveOpenFiles(from, to),
  );
  takeOpenedFiles();
  registerFileDraftsBucket();
  registerTextEditor(() => import("./editor/fileEditor.tsx"));
  // The module exports FolderRows by name, so it is wrapped into an object with a default export
  // for `late`.
  const FolderRows = late(async () => ({ default: (await import("./folderRows.tsx")).FolderRows }));
  registerLocalItems({ id: "folders", Rows: FolderRows });
  registerSearchSource({
    id: "files",
    label: "globalSearch:groups.files",
    find: async (words, signal) => (await import("./findFiles.ts")).findFiles(words, signal),
  });
  // Not awaited: start returns before the drafts are back, and a failure here is only logged.
  bringBackDrafts().catch((error) => log.warn("unsaved words come back with their files:", error));
}

/** A window that ended without a word left them. Their tabs say so before somebody looks there. */
async function bringBackDrafts(): Promise<void> {
  const left = await listLeftFileDrafts();
  const shown = left.filter(countPlaces);
  // Without a draft that has a place, the documents module isn't loaded for this.
  if (shown.length === 0) return;
  const { lookAtFile } = await loadAgain(() => import("./documents/documents.ts"));
  await Promise.all(shown.map(lookAtFile));
}
