import { create } from "zustand";
import { persist } from "zustand/middleware";
import { isRecord, text } from "#src/bridge/values.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { registerSyncedSetting, saveUiSetting } from "#src/shell/uiSettingsSync.ts";
import type { Replacement } from "./applyReplacements.ts";

interface VoiceSettings {
  enabled: boolean;
  /** Whether what was said last helps to hear names. */
  enableDialogContext: boolean;
  voiceShortcut: string;
  /** Names and terms of the person's own. */
  hotwords: readonly string[];
  rules: readonly Replacement[];
}

export const DEFAULT_VOICE_SHORTCUT = "Mod+Shift+S";
export const MOST_HOTWORDS = 100;
export const MOST_RULES = 50;
export const LONGEST_WORD = 60;

const DEFAULTS: VoiceSettings = {
  enabled: true,
  enableDialogContext: true,
  voiceShortcut: DEFAULT_VOICE_SHORTCUT,
  hotwords: [],
  rules: [],
};

/** How the person speaks to Norvane, on all their devices. */
export const useVoiceSettingsStore = create<VoiceSettings>()(
  persist(
    () => DEFAULTS,
    withPersistSafety<VoiceSettings>({
      name: PERSIST_KEYS.voice,
      merge: (kept) => known(kept),
    }),
  ),
);

const SETTING = "voiceHotwords";

export function changeVoiceSettings(change: Partial<VoiceSettings>): void {
  useVoiceSettingsStore.setState(change);
  saveUiSetting(SETTING);
}

/** Words that nobody could guess from their sound, and everybody says here. */
export const PLATFORM_HOTWORDS = [
  "Norvane",
  "Pellor",
  "Nimlet",
  "KivDoc",
  "KivData",
  "KivSlide",
  "KivCode",
  "MCP",
  "worktree",
];

/** What the recognition shall expect: the person's own words first, then those of all, then those of the moment. */
export const mergedHotwords = (ofTheMoment: readonly string[]): string[] => [
  ...new Set([...useVoiceSettingsStore.getState().hotwords, ...PLATFORM_HOTWORDS, ...ofTheMoment]),
];

/** Settings as this version knows them, from whatever another version or device has stored. */
function known(stored: unknown): VoiceSettings {
  if (!isRecord(stored)) return DEFAULTS;
  const { hotwords, rules } = stored;
  return {
    enabled: stored["enabled"] !== false,
    enableDialogContext: stored["enableDialogContext"] !== false,
    voiceShortcut: text(stored["voiceShortcut"]) ?? DEFAULT_VOICE_SHORTCUT,
    hotwords: listOf(hotwords, (word) => text(word) ?? null).slice(0, MOST_HOTWORDS),
    rules: listOf(rules, (rule) => {
      const from = isRecord(rule) ? text(rule["from"]) : undefined;
      return isRecord(rule) && from
        ? { from, to: text(rule["to"]) ?? "", enabled: rule["enabled"] !== false }
        : null;
    }).slice(0, MOST_RULES),
  };
}

/** The store reads what was kept while it is made, further up: a constant wouldn't be there yet. */
function listOf<Item>(stored: unknown, read: (item: unknown) => Item | null): Item[] {
  return Array.isArray(stored) ? stored.map(read).filter((item) => item !== null) : [];
}

registerSyncedSetting(SETTING, {
  read: () => useVoiceSettingsStore.getState(),
  apply: (value) => useVoiceSettingsStore.setState(known(value)),
});
registerStoreReset("voice-settings", useVoiceSettingsStore);
shareBetweenWindows(useVoiceSettingsStore);
