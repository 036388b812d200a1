/*
 * Keeps the ids of marked experts in a persisted store that is shared between windows and takes
 * part in store resets. Components subscribe through the hook, while code outside them reads
 * getState.
 */
import { create } from "zustand";
import { persist } from "zustand/middleware";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerStoreReset } from "#src/services/resets.ts";

interface FavoriteExperts {
  ids: readonly string[];
}

/** The experts that the person has marked: they come first wherever experts are offered. */
export const useFavoriteExperts = create<FavoriteExperts>()(
  persist(
    () => ({ ids: [] as readonly string[] }),
    withPersistSafety<FavoriteExperts>({ name: PERSIST_KEYS.expertFavorites, version: 1 }),
  ),
);
registerStoreReset("expert-favorites", useFavoriteExperts);
shareBetweenWindows(useFavoriteExperts);

export function toggleFavoriteExpert(id: string): void {
  const { ids } = useFavoriteExperts.getState();
  // Builds a new array so that subscribers to ids see a change. Toggling a in [a, b] gives [b];
  // toggling it again gives [b, a].
  const next = ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id];
  useFavoriteExperts.setState({ ids: next });
}
