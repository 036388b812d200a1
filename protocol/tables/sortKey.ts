/** Letters that have no simpler form of their own in Unicode. */
const LIKE: Readonly<Record<string, string>> = {
  ß: "ss",
  æ: "ae",
  œ: "oe",
  ø: "o",
  đ: "d",
  ł: "l",
  ı: "i",
  þ: "th",
};
const PUNCTUATION = " _-,;:!?.'\"()[]{}@*/\\&#%`^+<=>|~$";
const [FIRST_HAN, LAST_HAN] = [0x4e00, 0x9fff];

/**
 * A text by which texts stand in the order that people expect, wherever it is compared character by character, as in
 * the database: numbers by their value, no difference between cases and accents, Latin before Chinese, Chinese by
 * pinyin.
 */
export function sortKey(text: string): string {
  return text
    .normalize("NFKD")
    .toLowerCase()
    .replace(/\d+|[^a-z\d]/gu, (part) => (/\d/.test(part) ? numberKey(part) : characterKey(part)));
}

/** The longer the larger. */
function numberKey(digits: string): string {
  const value = digits.replace(/^0+(?=\d)/, "");
  // "0" to "Z" for the length stands between punctuation and letters
  return `0${String.fromCharCode(0x30 + Math.min(value.length, 42))}${value}`;
}

function characterKey(character: string): string {
  const punctuation = PUNCTUATION.indexOf(character);
  if (punctuation >= 0) return String.fromCharCode(1 + punctuation);
  const code = character.codePointAt(0)!;
  if (code >= FIRST_HAN && code <= LAST_HAN)
    return String.fromCharCode(FIRST_HAN + pinyinRanks()[code - FIRST_HAN]!);
  if (/\p{M}/u.test(character)) return "";
  // katakana stands among hiragana
  if (code >= 0x30a1 && code <= 0x30f6) return String.fromCharCode(code - 0x60);
  return LIKE[character] ?? (/[\p{P}\p{S}\p{Z}\p{C}]/u.test(character) ? "/" : character);
}

let ranks: Uint16Array | undefined;

/** The place of each Chinese character among all. Takes a tenth of a second, once: the backend does it as it starts. */
function pinyinRanks(): Uint16Array {
  if (ranks) return ranks;
  const { compare } = new Intl.Collator("zh-u-co-pinyin");
  const codes = Array.from({ length: LAST_HAN - FIRST_HAN + 1 }, (_, index) => FIRST_HAN + index);
  const sorted = codes.map((code) => String.fromCharCode(code)).sort(compare);
  ranks = new Uint16Array(sorted.length);
  for (const [rank, character] of sorted.entries()) ranks[character.charCodeAt(0) - FIRST_HAN] = rank;
  return ranks;
}
