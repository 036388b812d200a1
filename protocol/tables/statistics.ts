export const STATISTIC_FUNCTIONS = [
  "Count",
  "Empty",
  "Filled",
  "Unique",
  "Sum",
  "Average",
  "Min",
  "Max",
  "Checked",
  "Unchecked",
  "PercentEmpty",
  "PercentFilled",
  "PercentUnique",
  "PercentChecked",
  "PercentUnchecked",
  "EarliestDate",
  "LatestDate",
  "DateRangeOfDays",
  "DateRangeOfMonths",
] as const;
export type StatisticFunction = (typeof STATISTIC_FUNCTIONS)[number];

/** Whole months from one instant to a later one, as a calendar in UTC counts them: 31 January to 28 February is none. */
export function wholeMonthsBetween(later: number, earlier: number): number {
  const [end, start] = [new Date(later), new Date(earlier)];
  const months =
    (end.getUTCFullYear() - start.getUTCFullYear()) * 12 + end.getUTCMonth() - start.getUTCMonth();
  const withinMonth = (date: Date) => date.getTime() - Date.UTC(date.getUTCFullYear(), date.getUTCMonth());
  return Math.max(0, withinMonth(end) < withinMonth(start) ? months - 1 : months);
}
