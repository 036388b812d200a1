/*
 * Keeps the latest queries and opened hits in a persisted store that is shared between windows.
 * Opening a hit puts it at the front of its list and drops its older copy, and the list is cut at
 * a fixed length. Events about resources then keep the stored hits current, by renaming or
 * removing them.
 */
import { create } from "zustand";
import { persist } from "zustand/middleware";
import type { UnifiedSearchResult } from "#protocol/api/search.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { onResourceEvent } from "#src/spaces/resourceEvents.ts";

/** What it takes to open a found thing again. */
export type OpenedHit = Pick<UnifiedSearchResult, "type" | "id" | "title"> &
  Partial<Pick<UnifiedSearchResult, "space_id" | "session_id" | "metadata">>;

export interface RecentlyOpened extends OpenedHit {
  organizationId: string;
  openedAt: string;
}

interface SearchMemory {
  /** The latest first, here as below. */
  queries: readonly string[];
  opened: readonly RecentlyOpened[];
  /** Remembers what somebody has found. */
  remember(hit: OpenedHit, organizationId: string, query: string): void;
  clearQueries(): void;
  clearOpened(organizationId: string): void;
}

/**
 * Holds for each list by itself; the opened hits of all organisations share the one limit.
 */
const MOST_KEPT = 30;

/** What the person has searched for and opened on this computer. */
export const useSearchMemory = create<SearchMemory>()(
  persist(
    (set) => ({
      queries: [],
      opened: [],
      // Picks the fields one by one, so that whatever else a search result carries isn't stored.
      remember: ({ type, id, title, space_id, session_id, metadata }, organizationId, query) =>
        set(({ queries, opened }) => {
          const openedAt = new Date().toISOString();
          const entry = { type, id, title, space_id, session_id, metadata, organizationId, openedAt };
          const others = opened.filter((other) => keyOf(other) !== keyOf(entry));
          // An empty query spreads nothing and leaves the queries as they are. With queries a, b,
          // c, remembering c gives c, a, b.
          return {
            opened: [entry, ...others].slice(0, MOST_KEPT),
            ...(query && {
              queries: [query, ...queries.filter((other) => other !== query)].slice(0, MOST_KEPT),
            }),
          };
        }),
      clearQueries: () => set({ queries: [] }),
      clearOpened: (organizationId) =>
        set(({ opened }) => ({ opened: opened.filter((entry) => entry.organizationId !== organizationId) })),
    }),
    withPersistSafety<SearchMemory>({ name: PERSIST_KEYS.search }),
  ),
);

registerStoreReset("search-memory", useSearchMemory);
shareBetweenWindows(useSearchMemory);

/** What has another name by now is called so, and what has gone isn't offered. */
onResourceEvent(null, ({ type, resource_id, title }) => {
  // Most events concern things never opened from here; they end at the check below without writing
  // to the store.
  const { opened } = useSearchMemory.getState();
  const isIt = (entry: RecentlyOpened) => entry.type === "resource" && entry.id === resource_id;
  const known = opened.find(isIt);
  if (!known) return;
  if (["resource_trashed", "resource_deleted"].includes(type))
    useSearchMemory.setState({ opened: opened.filter((entry) => !isIt(entry)) });
  else if (title && title !== known.title)
    useSearchMemory.setState({ opened: opened.map((entry) => (isIt(entry) ? { ...entry, title } : entry)) });
});

/**
 * The type is part of the key, so that equal ids of different types don't replace each other.
 */
const keyOf = ({ type, id }: OpenedHit) => `${type}:${id}`;
