import { wordsOf } from "../core/words.ts";

/** From how many letters on the beginning of a word finds it in a text, too. */
const SHORTEST_BEGINNING = 3;

/** What the two indexes are asked for; nothing where the terms hold nothing that could be found there. */
export interface Match {
  titles: string | null;
  texts: string | null;
}

/** `terms` went through `termsOf`. Whatever they contain, they are searched for and never obeyed. */
export function matchOf(terms: readonly string[]): Match {
  const words = terms.map(wordsOf).filter((found) => found.length > 0);
  // a term's words stand side by side, and the last one may be going on
  const titles = words.map((found) => `"${found.join(" ")}"*`);
  const texts = new Set(words.flatMap((found, index) => inTexts(found, index === words.length - 1)));
  return { titles: joined(titles), texts: joined(texts.size > 0 ? [...texts] : shortWords(terms)) };
}

/**
 * The words to find in texts. This index knows only which words a text has: those that nearly every text has would say
 * nothing, and beginnings are slow, so that only what is being typed is one.
 */
const inTexts = (words: readonly string[], isBeingTyped: boolean) =>
  words.flatMap((word, index) => {
    if (isUnspaced(word)) return [...word].length > 1 ? [`"${word}"`] : [];
    if (word.length < SHORTEST_BEGINNING) return [];
    return [isBeingTyped && index === words.length - 1 ? `"${word}"*` : `"${word}"`];
  });

/** Words that may be short, as "AI", "HR" and "C++" have nothing longer in them. */
const shortWords = (terms: readonly string[]) =>
  terms
    .filter((term) => term.length > 1)
    .flatMap(wordsOf)
    .filter((word) => !isUnspaced(word))
    .map((word) => `"${word}"`);

const isUnspaced = (word: string) => /^[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}ー]/u.test(word);

const joined = (parts: readonly string[]) => (parts.length > 0 ? parts.join(" AND ") : null);
