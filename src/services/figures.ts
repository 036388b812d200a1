import { getCurrentLanguage } from "./i18n.ts";

/** "1234.5" as "¥1,234.50", in the conventions of the interface's language. */
export function formatYuan(amount: string | number, language: string = getCurrentLanguage()): string {
  const value = Number(amount);
  // the sign alone means yen in Japan
  const sign = language.startsWith("ja") ? "CN¥" : "¥";
  const digits = Math.abs(value).toLocaleString(language, {
    minimumFractionDigits: 2,
    maximumFractionDigits: 2,
  });
  return `${value < 0 ? "−" : ""}${sign}${digits}`;
}

/** "12.5" as people read it; the least bit of use doesn't look like none. */
export function formatCredits(credits: string | number): string {
  const value = Number(credits);
  const format = (shown: number, maximumFractionDigits: number) =>
    shown.toLocaleString(getCurrentLanguage(), { maximumFractionDigits });
  if (value > 0 && value < 0.01) return `< ${format(0.01, 2)}`;
  const size = Math.abs(value);
  return `${value < 0 ? "−" : ""}${format(size, size < 10 ? 2 : size < 100 ? 1 : 0)}`;
}

/** A number of tokens as "999", "1.2K", "2.50M". */
export function formatTokens(tokens: number): string {
  const size = Math.abs(tokens);
  if (size >= 1_000_000) return `${withDecimals(tokens / 1_000_000, 2)}M`;
  return size >= 1_000 ? `${withDecimals(tokens / 1_000, 1)}K` : String(tokens);
}

/** A number with always so many decimals, "1.50" or "1,50". */
export const withDecimals = (value: number, digits: number): string =>
  value.toLocaleString(getCurrentLanguage(), {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
    useGrouping: false,
  });

/** A share in percent: 0.44 as "44%", or "44 %" where people write it so. */
export const inPercent = (share: number): string =>
  share.toLocaleString(getCurrentLanguage(), { style: "percent" });
