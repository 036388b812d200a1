import { wordsOf } from "../core/words.ts";

/** From how many letters on the beginning of a word finds it, too. */
const SHORTEST_BEGINNING = 3;
const UNSPACED = /^[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}ー]/u;

/**
 * What the index is asked for; nothing where the terms hold no word. It knows only which words a message has, not their
 * order. Chinese, Japanese and Korean stand in it as pairs of characters, and one that was typed alone begins some of
 * them. `terms` went through `termsOf`; whatever they contain, they are searched for and never obeyed.
 */
export function matchOf(terms: readonly string[]): string | null {
  const found = terms.map(wordsOf).filter((words) => words.length > 0);
  const parts = found.flatMap((words, index) => partsOf(words, index === found.length - 1));
  return parts.length > 0 ? [...new Set(parts)].join(" AND ") : null;
}

/** The words to search for; only what is being typed begins one. */
const partsOf = (words: readonly string[], isBeingTyped: boolean): string[] =>
  words.flatMap((word, index) => {
    const isLast = index === words.length - 1;
    if (!UNSPACED.test(word))
      return isLast && isBeingTyped && word.length >= SHORTEST_BEGINNING ? `"${word}"*` : `"${word}"`;
    if ([...word].length > 1) return `"${word}"`;
    return words.length === 1 ? `"${word}"*` : [];
  });
