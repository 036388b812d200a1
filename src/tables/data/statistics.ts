import { classOfField, type FieldClass } from "#protocol/tables/fieldTypes.ts";
import type { StatisticValue, ViewStatistics, ViewStatisticsRequest } from "#protocol/api/table.ts";
import type { TableField } from "#protocol/tables/model.ts";
import type { StatisticFunction } from "#protocol/tables/statistics.ts";
import { formatNumberFieldValue } from "#protocol/tables/shownText.ts";
import { formatDateFieldValue, type ShownField } from "./cellDisplay.ts";
import { insideOf } from "./session/inside.ts";
import type { TableSurface } from "./types.ts";

export { isSilence } from "./session/outbox.ts";

/** Sums and the like over all records of the view, not only those that were read. */
export const readStatistics = (
  { session }: TableSurface,
  viewId: string,
  request: ViewStatisticsRequest,
): Promise<ViewStatistics> => insideOf(session).server.statistics(viewId, request);

const COUNTS = ["Count", "Empty", "Filled"] as const;
const SHARES = ["PercentEmpty", "PercentFilled"] as const;
const PLAIN: readonly StatisticFunction[] = [...COUNTS, "Unique", ...SHARES, "PercentUnique"];

const FUNCTIONS: Readonly<Record<FieldClass, readonly StatisticFunction[]>> = {
  number: ["Sum", "Average", "Min", "Max", ...PLAIN],
  date: [
    ...COUNTS,
    "Unique",
    "EarliestDate",
    "LatestDate",
    "DateRangeOfDays",
    "DateRangeOfMonths",
    ...SHARES,
    "PercentUnique",
  ],
  checkbox: ["Count", "Checked", "Unchecked", "PercentChecked", "PercentUnchecked"],
  user: [...COUNTS, ...SHARES],
  attachment: [...COUNTS, ...SHARES],
  text: PLAIN,
  select: PLAIN,
  multi_select: PLAIN,
};

/** What can be counted of a field's cells, in the order of the menu. */
export const statisticFunctionsFor = ({ field_type }: Pick<TableField, "field_type">) =>
  field_type === "link" ? PLAIN : FUNCTIONS[classOfField(field_type)];

/** Sums and dates read like the cells above them. Empty when there is nothing to tell. */
export function formatStatisticValue(
  func: StatisticFunction,
  value: StatisticValue | undefined,
  field: ShownField,
  language: string,
): string {
  if (value === null || value === undefined) return "";
  if (typeof value === "string") return formatDateFieldValue(value, field, language);
  if (func.startsWith("Percent")) return formatNumberFieldValue(value / 100, "percent", language);
  const isOfCells = func === "Sum" || func === "Average" || func === "Min" || func === "Max";
  if (isOfCells && (field.field_type === "percent" || field.field_type === "currency"))
    return formatNumberFieldValue(value, field.field_type, language, field.options);
  // a sum keeps what the cells have behind the point, but for what computers add to 0.1 + 0.2
  const shown = func === "Sum" ? Number(value.toPrecision(15)) : Number(value.toFixed(2));
  return formatNumberFieldValue(shown, "number", language, isOfCells ? field.options : {});
}
