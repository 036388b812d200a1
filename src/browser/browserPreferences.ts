import { create } from "zustand";
import { persist } from "zustand/middleware";
import { isRecord, text } from "#src/bridge/values.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { registerSyncedSetting, saveUiSetting } from "#src/shell/uiSettingsSync.ts";

/** The words that are looked for follow the address. */
export const SEARCH_ENGINES = {
  bing: { name: "Bing", address: "https://www.bing.com/search?q=" },
  google: { name: "Google", address: "https://www.google.com/search?q=" },
  duckduckgo: { name: "DuckDuckGo", address: "https://duckduckgo.com/?q=" },
  baidu: { name: "百度", address: "https://www.baidu.com/s?wd=" },
} as const;

export type SearchEngine = keyof typeof SEARCH_ENGINES;
export const SEARCH_ENGINE_IDS = Object.keys(SEARCH_ENGINES) as SearchEngine[];

interface BrowserPreferences {
  /** What finds words that somebody types in place of an address. */
  searchEngine: SearchEngine;
  /** The address with which new tabs begin; empty ones wait for one. */
  homepageUrl: string;
}

/** What people have who chose nothing: Bing answers in every language, and wherever our users live. */
const DEFAULTS: BrowserPreferences = { searchEngine: "bing", homepageUrl: "" };
const SETTING = "browser";

/** How the person goes about the web, on all their devices. */
export const useBrowserPreferences = create<BrowserPreferences>()(
  persist(
    () => DEFAULTS,
    withPersistSafety<BrowserPreferences>({ name: PERSIST_KEYS.browser, merge: (kept) => known(kept) }),
  ),
);

export function changeBrowserPreferences(change: Partial<BrowserPreferences>): void {
  useBrowserPreferences.setState(change);
  saveUiSetting(SETTING);
}

/** The settings as this version knows them, from whatever another version or device has stored. */
function known(stored: unknown): BrowserPreferences {
  const { searchEngine, homepageUrl } = isRecord(stored) ? stored : {};
  const home = text(homepageUrl) ?? "";
  return {
    searchEngine: SEARCH_ENGINE_IDS.find((id) => id === searchEngine) ?? DEFAULTS.searchEngine,
    homepageUrl: /^https?:\/\//i.test(home) ? home : "",
  };
}

registerSyncedSetting(SETTING, {
  read: () => useBrowserPreferences.getState(),
  apply: (value) => useBrowserPreferences.setState(known(value)),
});
registerStoreReset("browser-preferences", useBrowserPreferences);
shareBetweenWindows(useBrowserPreferences);
