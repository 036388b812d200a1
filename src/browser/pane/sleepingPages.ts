import { create } from "zustand";
import { norvane } from "#src/bridge/host.ts";
import { registerStoreReset } from "#src/services/resets.ts";

/** The tabs whose pages have ended since nobody looked at them, by their ids. */
export const useSleepingPages = create<Record<string, true | undefined>>()(() => ({}));

registerStoreReset("sleeping-pages", useSleepingPages);

/** Called once, when the window starts. */
export function followSleepingPages(): void {
  norvane()?.browserView?.onAsleep?.(({ viewId }) => useSleepingPages.setState({ [viewId]: true }));
}

/** Wakes a page, which loads anew, as somebody looks at it. */
export const wakePage = (viewId: string): void => useSleepingPages.setState({ [viewId]: undefined });
