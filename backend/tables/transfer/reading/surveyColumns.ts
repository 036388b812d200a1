import type { CellWriting, NumberForm } from "#protocol/api/table.ts";
import { isDay, readDay, readInstant } from "#protocol/tables/dates.ts";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import { commonWriting, DAY_WRITINGS, dayIn, type DayWriting } from "#protocol/tables/writtenDays.ts";
import { currencyIn, isDash, markIn, numberIn } from "#protocol/tables/writtenValues.ts";
import { textOfCell } from "./readCells.ts";
import type { FileCell, FileFacts } from "./rows.ts";

/** What the cells of one column have in common. */
export interface ColumnSurvey {
  field_type: FieldType;
  writing?: CellWriting;
  form?: NumberForm;
  samples: string[];
}

const SAMPLES = 5;
const MOST_CHOICES = 20;
const LEAST_USES = 3;
const LONGEST_CHOICE = 50;
/** A column in which so many cells were nothing but text isn't looked at any further. */
const TEXTS_ENOUGH = 200;

const KINDS = [
  "number",
  "decimal_comma",
  "percent",
  "day",
  ...DAY_WRITINGS,
  "checkbox",
  "phone",
  "list",
] as const;
type Kind = (typeof KINDS)[number];

interface Tally extends Record<Kind, number> {
  filled: number;
  texts: number;
  /** Dashes in place of a number or day. */
  dashes: number;
  /** Texts of nothing but digits. */
  digits: number;
  /** Numbers over a thousand, with signs between their digits and without. */
  grouped: number;
  ungrouped: number;
  /** Numbers with two decimals, and with fewer or more. */
  cents: number;
  noCents: number;
  /** The signs and codes beside amounts. */
  currencies: Set<string>;
  /** Whether an amount has more than two decimals. */
  isFiner: boolean;
  /** How often each occurs, as long as these can be choices. */
  uses: Map<string, number> | undefined;
  samples: string[];
}

/** Too short for a day without separators, such as "20270131". */
const SHORT_NUMBER = /^(?:0|[1-9]\d{0,6})$/;
/** Finds phone numbers with their country's, or Chinese mobile ones. */
const PHONE = /^(?:\+\d[\d ().-]{6,20}|(?:86)?1[3-9]\d{9})$/;
const GROUPED = /\d[,.'’\s]\d{3}(?!\d)/;

/**
 * Goes through all cells of a file: a column is only called a number, a day, a mark or a choice where every filled cell
 * fits.
 */
export function createSurvey() {
  const tallies: Tally[] = [];
  return {
    add(cells: readonly FileCell[]) {
      for (let column = 0; column < cells.length; column++) {
        const cell = cells[column];
        if (cell !== null && cell !== undefined && cell !== "") count((tallies[column] ??= newTally()), cell);
      }
    },

    /** What was found about each column, by its place; undefined for those that are empty. */
    columns: (habits: Habits): (ColumnSurvey | undefined)[] =>
      Array.from(tallies, (tally, column) => tally && conclude(tally, habits, column)),
  };
}

/** What the file as a whole says, and the person's language. */
export interface Habits extends Pick<FileFacts, "isCommaLikely" | "hasTypes" | "looks"> {
  /** How "01/02/03" is meant, which may be three days. */
  likelyDays: DayWriting;
}

const newTally = (): Tally => ({
  ...(Object.fromEntries(KINDS.map((kind) => [kind, 0])) as Record<Kind, number>),
  filled: 0,
  texts: 0,
  dashes: 0,
  digits: 0,
  grouped: 0,
  ungrouped: 0,
  cents: 0,
  noCents: 0,
  currencies: new Set(),
  isFiner: false,
  uses: new Map(),
  samples: [],
});

function count(tally: Tally, cell: NonNullable<FileCell>) {
  tally.filled++;
  if (tally.samples.length < SAMPLES) tally.samples.push(textOfCell(cell).slice(0, 200));
  if (typeof cell === "number") {
    tally.uses = undefined;
    const size = Math.abs(cell);
    if (size >= 1000) tally.ungrouped++;
    // numbers keep fifteen digits
    if (size >= 1e15 && Number.isInteger(cell)) return;
    tally.number++;
    tally.decimal_comma++;
    if (size >= 1e10 && PHONE.test(String(cell))) tally.phone++;
  } else if (typeof cell === "boolean") tally.checkbox++;
  else if (typeof cell === "object") {
    tally.uses = undefined;
    if (isShortList(cell)) tally.list++;
  } else {
    const { uses } = tally;
    if (uses && cell.length <= LONGEST_CHOICE && (uses.has(cell) || uses.size < MOST_CHOICES))
      uses.set(cell, (uses.get(cell) ?? 0) + 1);
    else tally.uses = undefined;
    if (tally.texts < TEXTS_ENOUGH) countText(tally, cell);
  }
}

function countText(tally: Tally, text: string) {
  const kinds = kindsOf(text);
  if (kinds.length === 0) {
    if (isDash(text)) tally.dashes++;
    else tally.texts++;
  }
  for (const kind of kinds) tally[kind]++;
  if (kinds.includes("number") || kinds.includes("decimal_comma")) countDecimals(tally, text);
  if (/^\s*\d+\s*$/.test(text)) tally.digits++;
  if (!/\d{4}|\d\D\d{3}/.test(text)) return;
  if (GROUPED.test(text)) tally.grouped++;
  else tally.ungrouped++;
}

function countDecimals(tally: Tally, text: string) {
  // most numbers are nothing else, and need none of the slower looks below
  if (BARE_NUMBER.test(text)) {
    const mark = text.at(-3);
    if (mark === "." || mark === ",") tally.cents++;
    else tally.noCents++;
    return;
  }
  if (/[.,]\d\d(?!\d)/.test(text)) tally.cents++;
  else tally.noCents++;
  const currency = currencyIn(text);
  if (currency) tally.currencies.add(currency);
  // amounts would show without their last figures
  if (currency && /[.,]\d{4}/.test(text)) tally.isFiner = true;
}

const BARE_NUMBER = /^-?\d[\d.,]*$/;

const isShortList = (cell: object) =>
  Array.isArray(cell) &&
  cell.every((item) => (typeof item === "string" ? item.length <= LONGEST_CHOICE : typeof item === "number"));

function kindsOf(text: string): Kind[] {
  // what most files are full of needs none of the slower looks below
  if (SHORT_NUMBER.test(text)) return ["number", "decimal_comma"];
  if (PHONE.test(text)) return text.startsWith("+") ? ["phone"] : ["phone", "number", "decimal_comma"];
  if (isDay(text)) return ["day"];
  if (markIn(text) !== undefined) return ["checkbox"];
  // letters without a figure are neither of the others
  if (!/\d/.test(text) || text.length > 40) return [];
  const kinds: Kind[] = [];
  // numbers of goods and of telephones keep their zeros
  if (!/^\s*\+?0\d/.test(text)) {
    if (numberIn(text) !== undefined) kinds.push("number");
    if (numberIn(text, true) !== undefined) kinds.push("decimal_comma");
    if (kinds.length > 0 && /%\s*$/.test(text)) kinds.push("percent");
  }
  const isPlain =
    isDay(text) || (/\D/.test(text) && (readDay(text) ?? readInstant(text, "UTC")) !== undefined);
  if (isPlain) kinds.push("day");
  return [...kinds, ...DAY_WRITINGS.filter((writing) => dayIn(text, writing))];
}

function conclude(
  tally: Tally,
  { isCommaLikely = false, likelyDays, hasTypes = false, looks }: Habits,
  column: number,
): ColumnSurvey {
  const { filled, samples } = tally;
  const isComma = tally.number === tally.decimal_comma ? isCommaLikely : tally.decimal_comma > tally.number;
  const numbers = isComma ? "decimal_comma" : "number";
  const days =
    commonWriting(tally, likelyDays) ?? (likelyDays === "month_first" ? "month_first" : "day_first");
  // also where some cells don't fit, the others say how they are written
  const writing =
    tally[days] > Math.max(tally.day, tally[numbers])
      ? days
      : numbers === "decimal_comma" && tally.decimal_comma > 0
        ? numbers
        : undefined;
  const shown = [...(looks?.get(column) ?? [])];
  const currencies = new Set([...tally.currencies, ...shown.flatMap(({ currency }) => currency ?? [])]);
  const field_type = typeOf();
  const form = formOf();
  return { field_type, ...(writing && { writing }), ...(form && { form }), samples };

  function formOf(): NumberForm | undefined {
    if (field_type === "currency") {
      const [currency] = currencies;
      return currency ? { currency } : undefined;
    }
    if (field_type !== "number") return undefined;
    const isUngrouped =
      tally.ungrouped > 0 && tally.grouped === 0 && !shown.some(({ isGrouped }) => isGrouped);
    const hasCents =
      (tally.cents > 0 && tally.noCents === 0) || shown.some(({ hasTwoDecimals }) => hasTwoDecimals);
    if (!isUngrouped && !hasCents) return undefined;
    return { ...(isUngrouped && { grouping: false }), ...(hasCents && { decimals: 2 }) };
  }

  function typeOf(): FieldType {
    if (tally.checkbox === filled) return "checkbox";
    if (tally.phone === filled) return "phone";
    if (tally.list === filled) return "multi_select";
    // where a program could have written numbers, it has meant a number of an order or a place
    if (hasTypes && tally.digits === filled) return "text";
    const written = filled - tally.dashes;
    if (written > 0 && tally[numbers] === written) {
      if (tally.percent === written) return "percent";
      // the currency of each amount would be lost
      if (currencies.size > 1) return "text";
      return currencies.size > 0 && !tally.isFiner ? "currency" : "number";
    }
    if (written > 0 && (tally.day === written || tally[days] === written)) return "date";
    const uses = [...(tally.uses?.values() ?? [])];
    if (uses.length > 1 && uses.every((times) => times >= LEAST_USES)) return "select";
    return samples.some((sample) => sample.includes("\n")) ? "long_text" : "text";
  }
}
