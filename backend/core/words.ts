import { fold } from "#protocol/search/terms.ts";

/** Longer ones are no words, but keys and pictures written as text. */
const LONGEST_WORD = 40;

/** Scripts that put no blanks between their words, and what all others write. */
const WORDS =
  /([\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}ー]+)|[[\p{L}\p{M}\p{N}\p{Co}]--[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}ー]]+/gv;

/** Rises whenever a text can get other words than before: indexes that were made of the old ones are then made anew. */
export const WORDS_FORM = 2;

/**
 * A text as word indexes read it, with blanks between its words. Chinese, Japanese and Korean stand there as
 * overlapping pairs ("季度报告" → "季度 度报 报告 告"), since no index finds a part of a whole sentence. What people
 * search for goes the same way.
 */
export const spread = (text: string): string => wordsOf(text).join(" ");

export function wordsOf(text: string): string[] {
  const words: string[] = [];
  for (const [word, unspaced] of fold(text).matchAll(WORDS))
    if (unspaced) for (const pair of pairsOf(unspaced)) words.push(pair);
    else words.push(word.slice(0, LONGEST_WORD));
  return words;
}

/** The last character stands alone, so that each one begins a word. */
function pairsOf(run: string): string[] {
  const characters = [...run];
  return characters.map((character, index) => character + (characters[index + 1] ?? ""));
}
