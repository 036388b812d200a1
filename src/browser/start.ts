import { setCrawlspaceResolver } from "#src/spaces/useSpaceStore.ts";
import { useCrawlTabStore } from "./useCrawlTabStore.ts";

/** Once a window. */
export function start(): void {
  setCrawlspaceResolver((spaceId) => useCrawlTabStore.getState().getSpaceCrawlspace(spaceId)?.id);
}
