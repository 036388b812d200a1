/** Between two sentences. Full-width marks bring their own. */
export const sentenceGap = (language: string): string => (/^(zh|ja)/.test(language) ? "" : " ");
