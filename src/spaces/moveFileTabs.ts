import { text } from "#src/bridge/values.ts";
import { normalizeSlashPath, pathBelow } from "#src/services/paths.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";

/** Tabs name their files by whole paths: those of a folder that was renamed or moved follow it. */
export function moveFileTabs(from: string, to: string): void {
  const { scopes, replaceTabKey } = useSpaceContextTabsStore.getState();
  const folder = normalizeSlashPath(to);
  for (const [scopeKey, { items }] of Object.entries(scopes))
    for (const { tabKey, type, meta } of Object.values(items)) {
      const below = pathBelow(from, text(meta?.["path"]) ?? "");
      if (!below) continue;
      const path = `${folder}/${below}`;
      replaceTabKey(scopeKey, tabKey, `${type}:${path}`, path, { ...meta, path, working_dir: folder });
    }
}
