/** A word that the recognition writes one way and the person another. */
export interface Replacement {
  from: string;
  /** The right word; empty: the heard one goes. */
  to: string;
  enabled: boolean;
}

/**
 * Replaces heard words, all of them at once, so that none changes what another one wrote. In languages with spaces
 * between words, only whole words count: "art" stays in "start".
 */
export function applyReplacements(heard: string, rules: readonly Replacement[]): string {
  const to = new Map(rules.flatMap((rule) => (rule.enabled ? [[rule.from.toLowerCase(), rule.to]] : [])));
  if (to.size === 0) return heard;
  const longestFirst = [...to.keys()].toSorted((one, other) => other.length - one.length);
  const sought = new RegExp(longestFirst.map(asWords).join("|"), "giu");
  return heard.replace(sought, (found) => to.get(found.toLowerCase()) ?? found).replace(/ {2,}/g, " ");
}

const LETTER = String.raw`[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\d]`;

function asWords(word: string): string {
  const begins = new RegExp(`^${LETTER}`, "u").test(word);
  const ends = new RegExp(`${LETTER}$`, "u").test(word);
  const letters = word.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&");
  return `${begins ? `(?<!${LETTER})` : ""}${letters}${ends ? `(?!${LETTER})` : ""}`;
}
