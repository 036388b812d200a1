import type { TurnSummary } from "#protocol/agent/timeline.ts";
import { norvane } from "#src/bridge/host.ts";
import { fileNameOf, isSamePath, normalizeSlashPath, pathBelow } from "#src/services/paths.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";

/** The fields in which tabs name files and folders of this computer. */
const PATHS = ["path", "working_dir", "file_path"];

/** Tabs name their files by whole paths: those of a file or folder that was renamed or moved follow it. */
export function moveFileTabs(from: string, to: string): void {
  const { scopes, replaceTabKey, syncOpenResourceTabTitle } = useSpaceContextTabsStore.getState();
  const target = normalizeSlashPath(to);
  const moved = (value: unknown) => {
    if (typeof value !== "string") return value;
    const below = pathBelow(from, value);
    if (below) return `${target}/${below}`;
    return isSamePath(from, value) ? target : value;
  };
  for (const [scopeKey, { items }] of Object.entries(scopes))
    for (const { tabKey, type, title, meta = {} } of Object.values(items)) {
      const path = moved(meta["path"]);
      if (typeof path !== "string" || path === meta["path"]) continue;
      const next = Object.entries(meta).map(([name, value]) => [
        name,
        PATHS.includes(name) ? moved(value) : value,
      ]);
      replaceTabKey(scopeKey, tabKey, `${type}:${path}`, path, Object.fromEntries(next));
      // it may have been opened under a name of its own
      if (title === fileNameOf(String(meta["path"])))
        syncOpenResourceTabTitle({ type, id: path, title: fileNameOf(path) });
    }
}

/** Takes along what it holds of the files in a folder, and answers how to forget what lay under the old names. */
type FolderFollower = (from: string, to: string) => Promise<() => Promise<unknown>>;

const followers: FolderFollower[] = [];

export const registerFolderFollower = (follower: FolderFollower): void => void followers.push(follower);

/** Leads tabs to where a file or folder lies now that somebody else has moved. */
export async function followMoved(from: string, to: string): Promise<void> {
  const forgetting = await Promise.all(followers.map((follow) => follow(from, to)));
  moveFileTabs(from, to);
  await Promise.all(forgetting.map((forgetOld) => forgetOld()));
}

/** Leads tabs to the files that an agent has moved, but for those in whose old place another one lies by now. */
export async function followMovedFiles(files: TurnSummary["files"]): Promise<void> {
  const { scopes } = useSpaceContextTabsStore.getState();
  const open = new Set(
    Object.values(scopes).flatMap(({ items }) => Object.values(items).map(({ meta }) => meta?.["path"])),
  );
  for (const { file, movedTo } of files) {
    if (!movedTo || !open.has(normalizeSlashPath(file))) continue;
    const found = await norvane()?.fileSystem?.pathExists?.(file);
    if (found?.success && !found.exists) await followMoved(file, movedTo);
  }
}
