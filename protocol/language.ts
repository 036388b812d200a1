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

/** Fonts of systems with the forms that each language gives to the signs that it shares with Chinese. */
export const SIGN_FONTS: Partial<Record<Language, string>> = {
  ja: `"Hiragino Sans", "Yu Gothic", Meiryo, "Noto Sans CJK JP", "Noto Sans JP"`,
  ko: `"Apple SD Gothic Neo", "Malgun Gothic", "Noto Sans CJK KR", "Noto Sans KR"`,
  "zh-TW": `"PingFang TC", "Microsoft JhengHei", "Noto Sans CJK TC", "Noto Sans TC"`,
};

/** What office programs write these languages with. */
export const OFFICE_FONTS: Partial<Record<Language, string>> = {
  ja: "Yu Gothic",
  ko: "Malgun Gothic",
  "zh-TW": "Microsoft JhengHei",
};

/** The language that a text shows by its letters; nothing for those that several write with. */
export function languageIn(text: string): "ja" | "ko" | undefined {
  if (/[\u3041-\u3096\u30a1-\u30fa]/.test(text)) return "ja";
  return /[\uac00-\ud7a3]/.test(text) ? "ko" : undefined;
}
