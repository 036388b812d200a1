const PLAIN = /^[+-]?\d+(?:\.\d+)?(?:e[+-]?\d+)?$/i;
/** "¥1,234.50", "NT$5", "(5)", "12 %", "1 234,5 EUR": sign, currency, figures, and what stands behind them. */
const DRESSED =
  /^(\()?\s*([+\-−])?\s*(?:[A-Z]{0,3}\p{Sc}|[A-Z]{3}\s)?\s*([+\-−])?([\d.,'’\s]*\d)\s*(%|[A-Z]{0,3}\p{Sc}|[A-Z]{3}|[元円원])?\s*\)?$/u;
/** Figures in groups of three, of which none begins with 0: "0,125" is no 125. */
const FIGURES = {
  point: /^(?:[1-9]\d{0,2}(?:[,'’\s]\d{3})+|\d*)(?:\.\d+)?$/,
  comma: /^(?:[1-9]\d{0,2}(?:[.'’\s]\d{3})+|\d*)(?:,\d+)?$/,
};
/** Beyond these a number would become another one. */
const MOST_DIGITS = 15;

/** A number as people and programs write it; undefined for anything else, and where it has too many digits. */
export function numberIn(text: string, hasComma = false): number | undefined {
  const trimmed = text.trim();
  if (!hasComma && PLAIN.test(trimmed)) return exact(trimmed, Number(trimmed));
  const [whole, bracket, sign, laterSign, figures = "", unit] = DRESSED.exec(trimmed) ?? [];
  if (!whole || !FIGURES[hasComma ? "comma" : "point"].test(figures)) return undefined;
  const plain = hasComma
    ? figures.replace(/[.'’\s]/g, "").replace(",", ".")
    : figures.replace(/[,'’\s]/g, "");
  const size = Number(plain);
  const number = bracket || (sign ?? laterSign ?? "+") !== "+" ? -size : size;
  return exact(plain, unit === "%" ? Number((number / 100).toPrecision(MOST_DIGITS)) : number);
}

const exact = (text: string, number: number) =>
  Number.isFinite(number) && (text.length <= MOST_DIGITS || text.replace(/\D/g, "").length <= MOST_DIGITS)
    ? number
    : undefined;

/** The sign or code beside an amount, such as "€", "NT$" or "CHF". */
export const currencyIn = (text: string): string | undefined =>
  /[A-Z]{0,3}\p{Sc}|[A-Z]{3}|[元円원]/u.exec(text)?.[0];

/** As people write them, and spreadsheets in their languages. */
const MARKS: ReadonlyMap<string, boolean> = new Map([
  ...["true", "yes", "是", "ja", "wahr", "oui", "vrai", "sí", "verdadero", "はい", "예", "✓", "☑", "√"].map(
    (word) => [word, true] as const,
  ),
  ...[
    "false",
    "no",
    "否",
    "nein",
    "falsch",
    "non",
    "faux",
    "falso",
    "いいえ",
    "아니요",
    "아니오",
    "✗",
    "☐",
    "×",
  ].map((word) => [word, false] as const),
]);

/** Lists have a dash where there is no number or day; accounts write it beside a currency. */
export const isDash = (text: string): boolean =>
  text.length < 20 && /^\s*(?:[A-Z]{0,3}\p{Sc}\s*)?[-–—](?:\s*\p{Sc})?\s*$/u.test(text);

export const markIn = (text: string): boolean | undefined => MARKS.get(text.trim().toLowerCase());
