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

export const DEFAULT_LANGUAGE: UiLanguage = "zh-CN";

/** Languages by how their tags begin, in lower case; the first match counts. */
export const LANGUAGE_TAGS: readonly (readonly [start: string, language: UiLanguage])[] = [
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

/** The texts of the first screen, which load before it. The others follow together. */
export const FIRST_NAMESPACES: readonly string[] = ["common", "auth"];
