import { DEFAULT_LANGUAGE, LANGUAGE_TAGS, type UiLanguage } from "#src/locales/languages.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { buildEnvironment } from "./buildEnvironment.ts";
import { createLogger } from "./log.ts";
import { PERSIST_KEYS } from "./persist.ts";

export { DEFAULT_LANGUAGE, SUPPORTED_LANGUAGES, type UiLanguage } from "#src/locales/languages.ts";

/** Which of the interface's languages a page starts in. */

const log = createLogger("i18n");

/** The languages, each by its own name. */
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

/** The interface language for a language tag; nothing for "system" and languages that Norvane doesn't speak. */
export function normalizeUiLanguage(value: string | null | undefined): UiLanguage | undefined {
  const tag = value?.toLowerCase() ?? "";
  return LANGUAGE_TAGS.find(([start]) => tag.startsWith(start))?.[1];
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
