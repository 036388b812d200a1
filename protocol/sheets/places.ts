/** "A" to "Z", then "AA". */
export function columnName(column: number): string {
  const letter = String.fromCharCode(65 + (column % 26));
  return column < 26 ? letter : columnName(Math.floor(column / 26) - 1) + letter;
}

/** Column and row that a reference names: columns count from 0, rows as they are called. */
export function placeOf(reference: string): { column: number; row: number } {
  const letters = /^[A-Z]*/.exec(reference)![0];
  const column = [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;
  return { column, row: Number(reference.slice(letters.length)) };
}
