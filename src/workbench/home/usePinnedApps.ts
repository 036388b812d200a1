import { create } from "zustand";
import { persist } from "zustand/middleware";
import { isRecord } from "#src/bridge/values.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";

/** Most pinned apps: more than a row or two would hide what else there is. */
const MOST = 8;

interface PinnedApps {
  /** The oldest first. */
  pinnedAppIds: readonly string[];
  /** Pins an app, and answers which one had to go for want of room. */
  pinApp(appId: string): string | undefined;
  unpinApp(appId: string): void;
}

/** What the person wants to have at the top of each home tab, kept between starts. */
export const usePinnedApps = create<PinnedApps>()(
  persist(
    (set, get) => ({
      pinnedAppIds: [],
      pinApp(appId) {
        const { pinnedAppIds: ids } = get();
        if (ids.includes(appId)) return undefined;
        set({ pinnedAppIds: [...ids, appId].slice(-MOST) });
        return ids.length < MOST ? undefined : ids[0];
      },
      unpinApp(appId) {
        const { pinnedAppIds: ids } = get();
        if (ids.includes(appId)) set({ pinnedAppIds: ids.filter((id) => id !== appId) });
      },
    }),
    withPersistSafety<PinnedApps, Pick<PinnedApps, "pinnedAppIds">>({
      name: PERSIST_KEYS.pinnedApps,
      partialize: ({ pinnedAppIds }) => ({ pinnedAppIds }),
      merge(kept, current) {
        const ids = isRecord(kept) ? kept["pinnedAppIds"] : undefined;
        const known = Array.isArray(ids) ? ids.filter((id) => typeof id === "string") : [];
        return { ...current, pinnedAppIds: known.slice(-MOST) };
      },
    }),
  ),
);

shareBetweenWindows(usePinnedApps);
