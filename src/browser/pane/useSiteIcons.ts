import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

/** The signs of the sites that tabs show, by the tab's id. They come with the page, and no start waits for them. */
export const useSiteIconsStore = create<Record<string, string | undefined>>()(() => ({}));

registerStoreReset("site-icons", useSiteIconsStore);
