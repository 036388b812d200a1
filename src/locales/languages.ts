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

/** The texts of the first screen, which load before it. */
export const FIRST_NAMESPACES: readonly string[] = ["common", "auth"];
/** The groups of texts that a signed-in person sees at once. All others follow when the window stands. */
export const WORKBENCH_NAMESPACES: readonly string[] = [
  "attachments",
  "chat",
  "composerPreset",
  "context",
  "organization",
  "settings",
  "sidebar",
  "space",
  "workspace",
];

/** The file in which the texts of a namespace lie. */
export function partOf(namespace: string): "first" | "signedIn" | "later" {
  if (FIRST_NAMESPACES.includes(namespace)) return "first";
  return WORKBENCH_NAMESPACES.includes(namespace) ? "signedIn" : "later";
}
