import { isDetachedIMWindow } from "#src/im/detachedWindow.ts";
import { logger } from "#src/services/log.ts";
import { contextRegistry, parseTabKey } from "#src/shell/contextRegistry.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";

/** Loads in the background what the first screen shows next, so that its tabs open without a pause. */

let hasStarted = false;

/** The panes of the tabs that were active when the window was last closed. */
export function prefetchPersistedTabPanes(): void {
  if (hasStarted || isDetachedIMWindow()) return;
  hasStarted = true;

  const scopes = Object.values(useSpaceContextTabsStore.getState().scopes);
  const types = new Set(scopes.flatMap(({ activeKey }) => (activeKey && parseTabKey(activeKey)?.type) || []));
  const started = [...types].filter(prefetchPane);
  if (started.length > 0) logger.debug("[prefetchTabPanes] 并行预热活动 Tab chunk", started);
}

function prefetchPane(type: string): boolean {
  const prefetch = contextRegistry.getHandler(type)?.prefetch;
  prefetch?.().catch((error) => logger.debug("[prefetchTabPanes] chunk 预热失败", type, error));
  return Boolean(prefetch);
}
