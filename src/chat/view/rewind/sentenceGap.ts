/** What stands between two sentences. Full-width marks bring their own room. */
export const sentenceGap = (language: string): string => (/^(zh|ja)/.test(language) ? "" : " ");
