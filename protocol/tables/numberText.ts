import type { TableField } from "./model.ts";

export type DecimalSign = "." | ",";

const signs = new Map<string, DecimalSign>();

/** The sign by which those who read the language part decimals. */
export function decimalSign(language: string): DecimalSign {
  const sign = signs.get(language) ?? (new Intl.NumberFormat(language).format(0.5).includes(",") ? "," : ".");
  signs.set(language, sign);
  return sign;
}

/**
 * Numbers as people write them, "1,234.50", "1.234,50" or "0,125", as programs read them. With a single sign before
 * three digits a number may mean either: it parts thousands unless it is the person's `decimal` one.
 */
export const withDecimalPoints = (text: string, decimal: DecimalSign = "."): string =>
  text.replaceAll(/[\d.,]+/g, (number) => {
    if (decimal === "," && /^[1-9]\d{0,2}(\.\d{3})+$/.test(number)) return number.replaceAll(".", "");
    const hasComma = /^[^,]*,\d+$/.test(number) && (decimal === "," || !/^[1-9]\d{0,2},\d{3}$/.test(number));
    return hasComma ? number.replaceAll(".", "").replace(",", ".") : number.replaceAll(",", "");
  });

/** The number that a text is, and nothing else; `decimal` is the person's own sign. */
export function typedNumber(text: string, decimal: DecimalSign): number | undefined {
  const figures = withDecimalPoints(withoutGaps(text.normalize("NFKC").trim()), decimal);
  return /^[+-]?(\d+\.?\d*|\.\d+)$/.test(figures) ? Number(figures) : undefined;
}

/** A number with its sign of money or share, "¥1,200", "８２．５ %", and as accounts write what is missing, "△3" or "(3)". */
export function figureIn(text: string): number | undefined {
  const bare = text.normalize("NFKC").replace(/[A-Z]{0,3}\p{Sc}|[\s%'’円元원]/gu, "");
  const figures = withDecimalPoints(bare.replace(/^\((.+)\)$/, "-$1").replace(/^[△▲−]/, "-"));
  return /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(figures) ? Number(figures) : undefined;
}

/** "1 250" and "1’250" as "1250". */
export const withoutGaps = (text: string): string =>
  text.replaceAll("−", "-").replaceAll(/(?<=\d)[\s'’](?=\d{3}(?!\d))/g, "");

/** "1.234" is a thousand beside "99,50", and one and a bit beside "99.50". Nothing where texts don't tell. */
export function decimalSignOf(texts: readonly string[]): DecimalSign | undefined {
  const count = (pattern: RegExp) => texts.filter((text) => pattern.test(text)).length;
  const [commas, points] = [count(/\d,\d{1,2}(?!\d)/), count(/\d\.\d{1,2}(?!\d)/)];
  return commas === points ? undefined : commas > points ? "," : ".";
}

/**
 * What people type of a number that they see, as `searchedNumber` has it: "1,234.50" as "1234.50". "1.234" and "1,234" may
 * each be either; nothing for words that no number shows.
 */
export function numberWords(words: string): string[] {
  const text = words.replace(/[A-Z]{0,3}\p{Sc}|[\s%]/gu, "");
  const readings = new Set([withDecimalPoints(text, "."), withDecimalPoints(text, ",")]);
  return [...readings].filter((figures) => /^[\d.+-]+$/.test(figures));
}

type NumberField = Pick<TableField, "field_type" | "options">;

/** A number with all its digits, and as it shows where it has two decimals. */
export function searchedNumber(field: NumberField, value: number): string {
  const shown = field.field_type === "percent" ? Number((value * 100).toPrecision(15)) : value;
  return hasTwoDecimals(field) ? `${shown} ${shown.toFixed(2)}` : String(shown);
}

/** Amounts and shares show two decimals at most, and some numbers at least. */
export const hasTwoDecimals = ({ field_type, options }: NumberField) =>
  field_type === "percent" || field_type === "currency" || Boolean(options.decimals);
