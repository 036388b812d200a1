/** As the library draws a legend: the sign of a name, the space behind it, and the height of a row. */
const [SIGN, GAP, ROW] = [30, 10, 24];
const FIRST_ROW = 26;
const [LETTER, WIDE_LETTER] = [6.6, 12];

const widthOf = (name: string): number => {
  const wide = name.match(/[\u2e80-\uffef]/g)?.length ?? 0;
  return SIGN + wide * WIDE_LETTER + (name.length - wide) * LETTER;
};

/** About how much of a chart its names take: below or above it, in as many rows as they need, and beside it. */
export function legendRoom(names: readonly string[], chartWidth: number): { width: number; height: number } {
  const widths = names.map(widthOf);
  let [rows, filled] = [1, 0];
  for (const width of widths) {
    if (filled > 0 && filled + width > chartWidth - GAP) [rows, filled] = [rows + 1, 0];
    filled += width + GAP;
  }
  return { width: Math.max(0, ...widths) + GAP, height: FIRST_ROW + (rows - 1) * ROW };
}
