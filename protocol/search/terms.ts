/** How the search reads what is written and what is typed: server and windows alike, so that both mark the same. */

const MOST_TERMS = 16;
/** What comes after is not looked for. */
export const LONGEST_QUERY = 300;

/**
 * A text without case, accents and the wide letters of Asian keyboards: "cafe" finds "Café", and "STRASSE" finds
 * "Straße".
 */
export function fold(text: string): string {
  return text
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]+/g, "")
    .normalize("NFKC")
    .toLowerCase()
    .replaceAll("ß", "ss")
    .replaceAll("ς", "σ");
}

/** All of these must be found. What stands in quotes is one of them, blanks included. */
export function termsOf(query: string): string[] {
  const typed = query.slice(0, LONGEST_QUERY).toWellFormed().replace(/[“”„]/g, '"');
  const parts = [...typed.matchAll(/"([^"]*)"?|[^\s"]+/g)].map(([whole, quoted]) => quoted ?? whole);
  const terms = parts.map((part) => fold(part).replace(/\s+/g, " ").trim()).filter(Boolean);
  return [...new Set(terms)].slice(0, MOST_TERMS);
}

/** Whether all terms stand in the text, wherever its lines break. */
export function hasAll(text: string, terms: readonly string[]): boolean {
  const folded = fold(text).replace(/\s+/g, " ");
  return terms.every((term) => folded.includes(term));
}

export interface SnippetOptions {
  maxChars?: number;
  /** How much of the text stands before the first hit. */
  contextBeforeChars?: number;
}

/** The part of the text where the words are found first, each within `<em>` and `</em>`; without any, its beginning. */
export function buildHighlightedSnippet(
  text: string,
  query: string,
  { maxChars = 160, contextBeforeChars = 30 }: SnippetOptions = {},
): string {
  const terms = termsOf(query);
  const place = firstPlace(text, terms);
  if (place === undefined) return tidy(text.slice(0, maxChars));

  const end = Math.min(text.length, Math.max(0, place - contextBeforeChars) + maxChars);
  const start = Math.max(0, end - maxChars);
  const marked = mark(tidy(text.slice(start, end)), terms);
  return `${start > 0 ? "…" : ""}${marked}${end < text.length ? "…" : ""}`;
}

/** A cut may have gone through the middle of a character. */
const tidy = (text: string) =>
  text
    .replace(/^[\udc00-\udfff]|[\ud800-\udbff]$/g, "")
    .replace(/\s+/g, " ")
    .trim();

function firstPlace(text: string, terms: readonly string[]): number | undefined {
  const folded = fold(text);
  const places = [terms.join(" "), ...terms].map((term) => (term ? folded.indexOf(term) : -1));
  // best where they stand together as they were typed
  const place = places[0]! >= 0 ? places[0]! : Math.min(...places.filter((found) => found >= 0));
  if (place === Infinity) return undefined;
  return folded.length === text.length ? place : placeBeforeFolding(text, place);
}

/** Few texts change their length. Their way is measured in large steps first, then letter by letter. */
function placeBeforeFolding(text: string, place: number): number {
  let at = 0;
  let rest = place;
  for (const step of [256, 1])
    while (at < text.length) {
      const { length } = fold(text.slice(at, at + step));
      if (length > rest) break;
      rest -= length;
      at += step;
    }
  return Math.min(at, text.length);
}

function mark(text: string, terms: readonly string[]): string {
  const origins: number[] = [];
  let folded = "";
  for (let at = 0; at < text.length; at++) {
    const piece = fold(text[at]!);
    folded += piece;
    for (const _ of piece) origins.push(at);
  }
  const longestFirst = terms.toSorted((one, other) => other.length - one.length);
  let marked = "";
  let written = 0;
  for (let at = 0; at < folded.length;) {
    const term = longestFirst.find((candidate) => folded.startsWith(candidate, at));
    if (!term) {
      at++;
      continue;
    }
    const start = origins[at]!;
    at += term.length;
    // a letter that folds into two is marked as a whole
    while (at < folded.length && origins[at] === origins[at - 1]) at++;
    const end = origins[at] ?? text.length;
    marked += `${text.slice(written, start)}<em>${text.slice(start, end)}</em>`;
    written = end;
  }
  return marked + text.slice(written);
}
