/*
 * Clears a deleted space out of the window's stores: scene, split, canvas layout, tabs and crawl
 * data. Unsaved work is dealt with before the layout and tabs go.
 */
import { useCrawlTabStore } from "#src/browser/useCrawlTabStore.ts";
import { createLogger } from "#src/services/log.ts";
import { recordRuntimeEvent } from "#src/shell/trace.ts";
import { handleUnsavedResources, listUnsavedResourcesForSpace } from "#src/shell/unsavedResources.ts";
import { useCanvasLayoutStore } from "#src/shell/useCanvasLayoutStore.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { spaceSceneKey, useSpaceSceneStore } from "#src/shell/useSpaceSceneStore.ts";
import { useSpaceSplitStore } from "#src/shell/useSpaceSplitStore.ts";

const log = createLogger("AppShellBridge");

/** Drops what the window keeps for a space that is gone, once nothing unsaved is lost with it. */
export async function cleanUpDeletedSpace(spaceId: string): Promise<void> {
  // Comes before the wait below, so the scene is no longer kept hot while unsaved work is being
  // settled.
  useSpaceSceneStore.getState().removeFromHot(spaceSceneKey(spaceId));
  try {
    const unsaved = listUnsavedResourcesForSpace(spaceId);
    if (unsaved.length > 0) await handleUnsavedResources(unsaved);
  } catch (error) {
    // A failure here must not stop the rest, or the stores would keep entries for a space that no
    // longer exists.
    log.warn("onSpaceDeleted dirty 保护失败，继续清理:", error);
  }
  useSpaceSplitStore.getState().clearSplit(spaceId);
  useCanvasLayoutStore.getState().clearSpaceLayout(spaceId);
  recordRuntimeEvent({
    system: "canvas",
    type: "split:removed",
    spaceId,
    detail: { reason: "space-deleted" },
  });
  useSpaceContextTabsStore.getState().clearSpaceTabs(spaceId);
  const { getSpaceCrawlspace, purgeCrawlspaceData } = useCrawlTabStore.getState();
  // The crawl data is filed under the crawlspace's own id, so that is looked up from the space
  // first; a space without one has nothing to purge.
  const crawlspace = getSpaceCrawlspace(spaceId);
  if (crawlspace) purgeCrawlspaceData(crawlspace.id);
}
