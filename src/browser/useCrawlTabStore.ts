import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

/** What the embedded browser keeps for a space: its own cookies, history and open pages. */
export interface Crawlspace {
  id: string;
}

interface CrawlTabState {
  crawlspaceBySpace: Readonly<Record<string, Crawlspace>>;
  getSpaceCrawlspace(spaceId: string): Crawlspace | undefined;
  purgeCrawlspaceData(crawlspaceId: string): void;
}

export const useCrawlTabStore = create<CrawlTabState>()((set, get) => ({
  crawlspaceBySpace: {},
  getSpaceCrawlspace: (spaceId) => get().crawlspaceBySpace[spaceId],
  purgeCrawlspaceData: (crawlspaceId) =>
    set((state) => ({
      crawlspaceBySpace: Object.fromEntries(
        Object.entries(state.crawlspaceBySpace).filter(([, { id }]) => id !== crawlspaceId),
      ),
    })),
}));

registerStoreReset("crawl-tabs", useCrawlTabStore);
