/** The languages in which Norvane speaks. */
const LANGUAGES = ["zh-CN", "zh-TW", "en", "ja", "ko", "de", "fr", "es"] as const;
export type Language = (typeof LANGUAGES)[number];

/** The first language of an `Accept-Language` that Norvane speaks, in the order of the reader's liking. */
export function languageFrom(header = ""): Language {
  const wanted = header.split(",").map((entry) => {
    const [tag = "", quality] = entry.trim().split(";q=");
    return { tag: tag.toLowerCase(), weight: Number(quality ?? 1) };
  });
  for (const { tag } of wanted.sort((a, b) => b.weight - a.weight)) {
    if (/^zh-(hant|tw|hk|mo)/.test(tag)) return "zh-TW";
    if (/^zh\b/.test(tag)) return "zh-CN";
    const known = LANGUAGES.find((language) => tag.split("-")[0] === language);
    if (known) return known;
  }
  return "en";
}
