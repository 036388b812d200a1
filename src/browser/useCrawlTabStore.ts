/*
 * Keeps the crawlspace of each space in a store and drops it once the space is gone. The reset
 * action hears a space's id while purging goes by the crawlspace's own id, so the one is looked up
 * before the other is called.
 */
import { create } from "zustand";
import { type ById, keepEntries } from "#src/services/byId.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";

/** What the embedded browser keeps for a space: its own cookies, history and open pages. */
export interface Crawlspace {
  id: string;
}

interface CrawlTabState {
  crawlspaceBySpace: ById<Crawlspace>;
  getSpaceCrawlspace(spaceId: string): Crawlspace | undefined;
  purgeCrawlspaceData(crawlspaceId: string): void;
}

export const useCrawlTabStore = create<CrawlTabState>()((set, get) => ({
  crawlspaceBySpace: {},
  getSpaceCrawlspace: (spaceId) => get().crawlspaceBySpace[spaceId],
  // Goes through all spaces, so an entry leaves wherever this crawlspace stands.
  purgeCrawlspaceData: (crawlspaceId) =>
    set((state) =>
      changeOnly(state, {
        crawlspaceBySpace: keepEntries(state.crawlspaceBySpace, (_space, { id }) => id !== crawlspaceId),
      }),
    ),
}));

registerStoreReset("crawl-tabs", useCrawlTabStore);
registerResetAction("crawl-tabs", "spaceGone", (spaceId) => {
  const { getSpaceCrawlspace, purgeCrawlspaceData } = useCrawlTabStore.getState();
  // A space without an entry leaves the store untouched.
  const crawlspace = getSpaceCrawlspace(spaceId);
  if (crawlspace) purgeCrawlspaceData(crawlspace.id);
});
