import { cellText } from "#protocol/tables/cellText.ts";
import type { CellValue, TableField } from "#protocol/tables/model.ts";
import { listed } from "#src/services/phrases.ts";
import type { ProposedRecord } from "./proposedRecords.ts";

/** What a cell shall hold, in words: agents write its value, or what people call it. */
export function wantedText(field: TableField | undefined, value: unknown): string {
  if (value === null || value === undefined) return "";
  const items = Array.isArray(value) ? value : [value];
  if (items.some((item) => typeof item === "object")) return JSON.stringify(value);
  return field ? cellText(field, value as CellValue) : listed(items.map(String));
}

export interface Column {
  name: string;
  /** Has room for each word. */
  minWidth: number;
}

const MOST_COLUMNS = 6;
const WIDEST_CELL = 40;
/** Only longer words are broken. */
const LONGEST_WORD = 16;
/** In pixels, about. */
const [LETTER, CELL_MARGINS] = [7, 20];
/** Chinese and Japanese lines end anywhere. */
const LINE_ENDS = /\s+|(?<=[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}])/u;

/** The columns of new records: what they have in common, where there is room for all of them as rows. */
export function columnsOf(records: readonly ProposedRecord[], room: number): Column[] | undefined {
  if (records.length < 2 || records.some(({ id }) => id !== undefined)) return undefined;
  const names = [...new Set(records.flatMap(({ values = {} }) => Object.keys(values)))];
  if (names.length > MOST_COLUMNS) return undefined;
  const columns: Column[] = [];
  for (const name of names) {
    const cells = records.map(({ values }) => wantedText(undefined, values?.[name]));
    if (cells.some(({ length }) => length > WIDEST_CELL)) return undefined;
    const words = [name, ...cells].flatMap((text) => text.split(LINE_ENDS));
    const letters = Math.min(LONGEST_WORD, Math.max(...words.map(({ length }) => length)));
    columns.push({ name, minWidth: letters * LETTER + CELL_MARGINS });
  }
  return columns.reduce((sum, { minWidth }) => sum + minWidth, 0) <= room ? columns : undefined;
}
