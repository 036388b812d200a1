import type { NumberLook } from "./rows.ts";

/** What a number in a workbook means, which only its format says. */
export type NumberMeaning = "number" | "percent" | "day" | "moment" | "clock" | "duration";

/** Formats that workbooks name without writing them down. */
const KNOWN: Readonly<Record<number, NumberMeaning>> = {
  ...each([9, 10], "percent"),
  ...each([14, 15, 16, 17, 27, 28, 29, 30, 31, 36, 50, 51, 52, 53, 54, 57, 58], "day"),
  ...each([18, 19, 20, 21, 32, 33, 34, 35, 45, 47, 55, 56], "clock"),
  22: "moment",
  46: "duration",
};

function each(ids: readonly number[], meaning: NumberMeaning): Record<number, NumberMeaning> {
  return Object.fromEntries(ids.map((id) => [id, meaning]));
}

export function meaningOfFormat(id: number, code: string | undefined): NumberMeaning {
  if (code === undefined) return KNOWN[id] ?? "number";
  if (/\[(h+|m+|s+)\]/i.test(code)) return "duration";
  // texts, colours, conditions and blanks say nothing
  const signs = code.replace(/"[^"]*"|\[[^\]]*\]|\\.|_.|\*./g, "").replace(/General/gi, "");
  const hasClock = /[hs]/i.test(signs);
  const hasDay = /[yd]/i.test(signs) || (/m/i.test(signs) && !hasClock);
  if (hasDay) return hasClock ? "moment" : "day";
  return hasClock ? "clock" : signs.includes("%") ? "percent" : "number";
}

/** Those of these formats that part thousands, show two decimals, or are of money. */
const KNOWN_GROUPED = [3, 4, 5, 6, 7, 8, 37, 38, 39, 40, 41, 42, 43, 44];
const KNOWN_TWO_DECIMALS = [2, 4, 7, 8, 39, 40, 43, 44];
const KNOWN_MONEY = [5, 6, 7, 8, 42, 44];

export function lookOfFormat(id: number, code: string | undefined): NumberLook {
  if (code === undefined)
    return {
      isGrouped: KNOWN_GROUPED.includes(id),
      hasTwoDecimals: KNOWN_TWO_DECIMALS.includes(id),
      currency: KNOWN_MONEY.includes(id) ? "" : undefined,
    };
  const figures = code.replace(/"[^"]*"|\\./g, "");
  // amounts show no more than two decimals
  const isFiner = /0\.00[0#?]/.test(figures);
  const [, named, sign, letters] = /\[\$([^\]-]+)|(\p{Sc})|"\s*([A-Z]{3})\s*"/u.exec(code) ?? [];
  return {
    isGrouped: /[#0?],[#0?]/.test(figures),
    hasTwoDecimals: /0\.00(?![0#?])/.test(figures),
    currency: isFiner ? undefined : (named ?? sign ?? letters)?.trim(),
  };
}

export const noteLook = (looks: Map<number, Set<NumberLook>>, column: number, look: NumberLook) =>
  void (looks.get(column)?.add(look) ?? looks.set(column, new Set([look])));

const [DAY_MS, HOUR_MS, MINUTE_MS] = [86_400_000, 3_600_000, 60_000];
/** How many days lie between the day 0 of workbooks and 1970. */
const DAYS_TO_1970 = 25_569;
const DAYS_TO_1904 = 1_462;

/** "2027-01-31", "2027-01-31 09:30:00", "09:30:00", "36:00:00" or "7.5%". Plain days that carry a time keep it. */
export function textOfNumber(
  days: number,
  meaning: Exclude<NumberMeaning, "number">,
  from1904: boolean,
): string {
  if (meaning === "percent") return `${Number((days * 100).toPrecision(15))}%`;
  if (meaning === "duration" || (meaning === "clock" && days >= 0 && days < 1))
    return clockText(Math.round(days * DAY_MS));
  const shifted = days + (from1904 ? DAYS_TO_1904 : 0);
  // the 29th of February 1900, which never was, counts
  const real = !from1904 && shifted < 60 ? shifted + 1 : shifted;
  // without rounding, 8:00 becomes 7:59:59.999
  const date = new Date(Math.round(((real - DAYS_TO_1970) * DAY_MS) / 1000) * 1000);
  if (Number.isNaN(date.getTime())) return String(days);
  const [day = "", rest = ""] = date.toISOString().split("T");
  const time = rest.slice(0, 8);
  return time === "00:00:00" && meaning !== "moment" ? day : `${day} ${time}`;
}

function clockText(ms: number): string {
  const size = Math.abs(ms);
  const parts = [size / HOUR_MS, (size % HOUR_MS) / MINUTE_MS, (size % MINUTE_MS) / 1000];
  return (ms < 0 ? "-" : "") + parts.map((part) => String(Math.floor(part)).padStart(2, "0")).join(":");
}
