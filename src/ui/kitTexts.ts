import { useSyncExternalStore } from "react";
import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";
import de from "./texts/de-DE.ts";
import en from "./texts/en-US.ts";
import es from "./texts/es-ES.ts";
import fr from "./texts/fr-FR.ts";
import ja from "./texts/ja-JP.ts";
import ko from "./texts/ko-KR.ts";
import zh, { type KitTextKey } from "./texts/zh-CN.ts";
import zhTW from "./texts/zh-TW.ts";

/**
 * The kit's own texts, apart from the application's catalogs: its controls must be readable before those have
 * loaded and in windows that never load them. A new text starts in texts/zh-CN.ts; the compiler then asks for
 * it in the other languages.
 */

export type { KitTextKey };
export type KitTextParams = Record<string, unknown>;

const TABLES: Record<string, Partial<Record<string, string>>> = {
  "zh-CN": zh,
  "zh-TW": zhTW,
  "en-US": en,
  "ja-JP": ja,
  "ko-KR": ko,
  "de-DE": de,
  "fr-FR": fr,
  "es-ES": es,
};

let language = "zh-CN";
const listeners = new Set<() => void>();

/** A text of the kit in its current language, else in English, else the key itself. */
export function smartsheetUiT(key: KitTextKey, params?: KitTextParams): string {
  const text = TABLES[language]?.[key] ?? en[key] ?? key;
  return params ? fillPlaceholders(text, params) : text;
}

export function getSmartsheetUiLocale(): string {
  return language;
}

export function setKitLanguage(next: string): void {
  if (next === language) return;
  language = next;
  for (const listener of listeners) listener();
}

/** The translate function for a component that must be drawn again when the language changes. */
export function useKitTexts(): typeof smartsheetUiT {
  useSyncExternalStore(subscribe, getSmartsheetUiLocale);
  return smartsheetUiT;
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

i18n.on("languageChanged", setKitLanguage);
setKitLanguage(getCurrentLanguage());

function fillPlaceholders(text: string, params: KitTextParams): string {
  return text.replace(/\{\{\s*([^{}\s]+)\s*\}\}/g, (_, name: string) => {
    const value = Object.hasOwn(params, name) ? params[name] : undefined;
    return value == null ? "" : String(value);
  });
}
