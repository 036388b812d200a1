import { norvane } from "#src/bridge/host.ts";
import { openCodeChangesTab } from "./changesTab.ts";
import type { GitViewProps, OpenFileHow } from "../pane/gitViews.ts";
import type { StatusLetter } from "./fileStatus.ts";
import { joinPath } from "./worktrees/location.ts";

/**
 * Shows a changed file in the editor. What has gone, and what is a folder on the disk, only has changes to show: a
 * repository within this one, or a link to a folder.
 */
export async function openChange(
  { rootPath, spaceId, tabScopeKey, onOpenFile }: GitViewProps,
  { path, status }: { path: string; status: StatusLetter },
  how: OpenFileHow = { withChanges: true },
): Promise<void> {
  const whole = joinPath(rootPath, path);
  const isFolder = async () => (await norvane()?.fileSystem?.pathExists?.(whole))?.isDirectory === true;
  if (status === "D" || (await isFolder()))
    openCodeChangesTab({ tabScopeKey, rootPath, spaceId, focusRelativePath: path });
  else onOpenFile(whole, how);
}
