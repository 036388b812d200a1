import { setCrawlspaceResolver } from "#src/spaces/useSpaceStore.ts";
import { useCrawlTabStore } from "./useCrawlTabStore.ts";

/** Called once, when the window starts. */
export function start(): void {
  setCrawlspaceResolver((spaceId) => useCrawlTabStore.getState().getSpaceCrawlspace(spaceId)?.id);
}
