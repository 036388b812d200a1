/**
 * The measures of a legend as the library draws it: the sign of a name, the space behind it, and the height of a row.
 */
const [SIGN, GAP, ROW] = [30, 10, 24];
const FIRST_ROW = 26;
const [LETTER, WIDE_LETTER] = [6.6, 12];
/**
 * How much of the chart's width a legend takes: longer names go on in a second line, and only a long word takes more.
 */
const [USUAL_SHARE, LARGEST_SHARE] = [0.4, 0.5];
/** Where a line may break. Chinese and Japanese go on in a new line behind each sign. */
const WORD_ENDS = /\s+|(?<=[\u2e80-\uffef])/;

/** About how wide words are in a chart. */
export function widthOfWords(words: string): number {
  const wide = words.match(/[\u2e80-\uffef]/g)?.length ?? 0;
  return wide * WIDE_LETTER + (words.length - wide) * LETTER;
}

export const longestWord = (texts: readonly string[]): number =>
  Math.max(0, ...texts.flatMap((text) => text.split(WORD_ENDS)).map(widthOfWords));

/** About how much of a chart its names take: below or above it, in as many rows as they need, and beside it. */
export function legendRoom(names: readonly string[], chartWidth: number) {
  const widths = names.map((name) => SIGN + widthOfWords(name));
  let [rows, filled] = [1, 0];
  for (const width of widths) {
    if (filled > 0 && filled + width > chartWidth - GAP) [rows, filled] = [rows + 1, 0];
    filled += width + GAP;
  }
  const forWord = Math.min(SIGN + longestWord(names) + GAP, chartWidth * LARGEST_SHARE);
  const width = Math.min(Math.max(0, ...widths) + GAP, Math.max(forWord, chartWidth * USUAL_SHARE));
  return { width, wordsWidth: width - SIGN - GAP, height: FIRST_ROW + (rows - 1) * ROW };
}
