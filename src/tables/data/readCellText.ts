import { isDay } from "#protocol/tables/dates.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { type CellValidationResult, normalizeCell } from "#protocol/tables/cells.ts";
import { type DecimalSign, decimalSign, withDecimalPoints } from "#protocol/tables/numberText.ts";
import { dayIn, type DayWriting } from "#protocol/tables/writtenDays.ts";
import { numberIn } from "#protocol/tables/writtenValues.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { parseDateInput } from "#src/ui/dateInput.ts";

type Field = Pick<TableField, "field_type" | "options" | "validation_rules">;

/** Finds members by the names that people write. */
export type PersonNamed = (name: string) => string | undefined;

/** How the texts that come along write numbers and days, where they tell. */
export interface Writing {
  decimal?: DecimalSign | undefined;
  days?: DayWriting | undefined;
}

/** What a typed or pasted text makes of a cell, or why it can't be in there. */
export function readCellText(
  field: Field,
  text: string,
  personNamed?: PersonNamed,
  writing: Writing = {},
): CellValidationResult {
  if (text.trim() === "") return { valid: true, value: null };
  const { field_type } = field;
  if (field_type === "link" || field_type === "attachment")
    return { valid: false, errorCode: "invalid_value" };
  if (field_type !== "user") return normalizeCell(field, meaningOf(field, text, writing));
  const ids = splitChoices(text).map((name) => personNamed?.(name));
  return ids.includes(undefined) ? { valid: false, errorCode: "invalid_value" } : normalizeCell(field, ids);
}

/** A text as it was typed, or what a list or panel has given. */
export function readEntered(field: Field, value: unknown): CellValidationResult {
  const isTyped = typeof value === "string" && !LISTED.has(field.field_type);
  const read = isTyped ? readCellText(field, value) : normalizeCell(field, value);
  const isNoStar = field.field_type === "rating" && read.valid && read.value === 0;
  return isNoStar ? { valid: true, value: null } : read;
}

/** Types whose editors give values, not what was typed. */
const LISTED: ReadonlySet<string> = new Set([
  "select",
  "single_select",
  "multi_select",
  "user",
  "link",
  "attachment",
]);

function meaningOf({ field_type, options }: Field, text: string, { decimal, days }: Writing): unknown {
  switch (field_type) {
    case "text":
    case "long_text":
      return text.replaceAll("\0", "");
    case "number":
    case "currency":
      return parseNumber(text, decimal);
    case "percent": {
      const number = parseNumber(text, decimal);
      // 7.3 % is 0.073, not 0.07300000000000001
      return typeof number === "number" ? Number((number / 100).toPrecision(15)) : number;
    }
    case "rating": {
      const number = parseNumber(text, decimal);
      return typeof number === "number" && number >= 0 ? Math.round(number) || null : text;
    }
    case "date": {
      const written = (days && dayIn(text, days)?.slice(0, 16)) ?? text;
      return isDay(written) ? written : (parseDateInput(written, options.formatting ?? null) ?? text);
    }
    case "multi_select":
      return splitChoices(text);
    default:
      return text.trim();
  }
}

const MONEY = "[\\s¥$€£₩₹₽₫₺￥]+";
const MONEY_AROUND = new RegExp(`^${MONEY}|${MONEY}$`, "g");

/** Reads a number as "1,234.50", "(12)", "¥ 3", "12 %"; the text itself when it is none. */
function parseNumber(text: string, decimal = decimalSign(getCurrentLanguage())): number | string {
  // as an input method may have typed it, with letters as wide as Chinese ones
  let rest = text.normalize("NFKC").replaceAll(MONEY_AROUND, "");
  // accounts write nothing as "$ -"
  if (rest === "-" && rest !== text.trim()) return 0;
  const isNegative = /^\([\d,.\s]+\)$/.test(rest);
  if (isNegative) rest = rest.slice(1, -1);
  rest = rest.replace(/\s*%$/, "").replaceAll(/\s/g, "");
  rest = withDecimalPoints(rest, decimal);
  if (!/^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(rest)) return numberIn(rest) ?? text;
  // as text, so that too many digits are told instead of being changed
  if (rest.replaceAll(/\D/g, "").length > 15 && !isNegative) return rest;
  return isNegative ? -Number(rest) : Number(rest);
}

/** Splits a text at commas, but for those within quotation marks. */
function splitChoices(text: string): string[] {
  const parts: string[] = [];
  let part = "";
  let isQuoted = false;
  for (let at = 0; at < text.length; at++) {
    const letter = text[at]!;
    if (isQuoted && letter === '"' && text[at + 1] === '"') {
      part += letter;
      at++;
    } else if (letter === '"' && (isQuoted || part.trim() === "")) {
      if (!isQuoted) part = "";
      isQuoted = !isQuoted;
    } else if (!isQuoted && (letter === "," || letter === "，")) {
      parts.push(part);
      part = "";
    } else part += letter;
  }
  return [...parts, part].map((one) => one.trim()).filter(Boolean);
}
