import type { TextKey } from "#src/locales/textKey.ts";
import { buildEnvironment } from "./buildEnvironment.ts";
import { createLogger } from "./log.ts";
import { PERSIST_KEYS } from "./persist.ts";

/** The languages of the interface, and which of them a page starts in. */

const log = createLogger("i18n");

export const SUPPORTED_LANGUAGES = [
  "zh-CN",
  "zh-TW",
  "en-US",
  "ja-JP",
  "ko-KR",
  "de-DE",
  "fr-FR",
  "es-ES",
] as const;

export type UiLanguage = (typeof SUPPORTED_LANGUAGES)[number];

/** Each by its own name. */
export const LANGUAGE_NAMES: Record<UiLanguage, TextKey> = {
  "zh-CN": "auth:sidebar.language.zhCN",
  "zh-TW": "auth:sidebar.language.zhTW",
  "en-US": "auth:sidebar.language.enUS",
  "ja-JP": "auth:sidebar.language.jaJP",
  "ko-KR": "auth:sidebar.language.koKR",
  "de-DE": "auth:sidebar.language.deDE",
  "fr-FR": "auth:sidebar.language.frFR",
  "es-ES": "auth:sidebar.language.esES",
};

/** What a person chooses: a language, or whatever the computer speaks. */
export type UiLanguagePreference = UiLanguage | "system";

export const DEFAULT_LANGUAGE: UiLanguage = "zh-CN";

/** By how a language tag begins, in lower case; the first match counts. */
const TAGS: [start: string, language: UiLanguage][] = [
  ["zh-tw", "zh-TW"],
  ["zh-hant", "zh-TW"],
  ["zh-hk", "zh-TW"],
  ["zh-mo", "zh-TW"],
  ["zh", "zh-CN"],
  ["en", "en-US"],
  ["ja", "ja-JP"],
  ["ko", "ko-KR"],
  ["de", "de-DE"],
  ["fr", "fr-FR"],
  ["es", "es-ES"],
];

/** The interface language for a language tag; nothing for "system" and languages that Norvane doesn't speak. */
export function normalizeUiLanguage(value: string | null | undefined): UiLanguage | undefined {
  const tag = value?.toLowerCase() ?? "";
  return TAGS.find(([start]) => tag.startsWith(start))?.[1];
}

/** The language that a preference means on this computer. */
export function resolveUiLanguage(preference: string | null | undefined): UiLanguage {
  if (preference !== "system") return normalizeUiLanguage(preference) ?? DEFAULT_LANGUAGE;
  return navigator.languages.map(normalizeUiLanguage).find(Boolean) ?? DEFAULT_LANGUAGE;
}

export function startLanguage(): UiLanguage {
  return normalizeUiLanguage(buildEnvironment.BUILD_UI_LANGUAGE) ?? resolveUiLanguage(readStoredPreference());
}

/** Follows the computer until somebody chooses. */
export function readStoredPreference(): string {
  try {
    return globalThis.localStorage?.getItem(PERSIST_KEYS.i18n) ?? "system";
  } catch {
    return "system";
  }
}

export function storePreference(preference: UiLanguagePreference): void {
  try {
    localStorage.setItem(PERSIST_KEYS.i18n, preference);
  } catch (error) {
    log.warn("the language could not be stored; it lasts until the window closes:", error);
  }
}
