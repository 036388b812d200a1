import { addDays, isDay } from "#protocol/tables/dates.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { CellValue, TableField } from "#protocol/tables/model.ts";

export type FillDirection = "down" | "up";
type Value = CellValue | null;

const DAY_MS = 86_400_000;

/**
 * What the next cells of a column get when the person draws the selection further: numbers and dates go on as they
 * began, everything else repeats. The first value is that of the cell nearest to the selection.
 */
export function fillValues(
  source: readonly Value[],
  field: Pick<TableField, "field_type">,
  count: number,
  direction: FillDirection,
): Value[] {
  const kind = field.field_type === "rating" ? null : classOfField(field.field_type);
  const isFull = source.every((value) => value !== null);
  const series =
    kind === "number" && isFull
      ? numberSeries(source.map(Number), count, direction)
      : kind === "date" && isFull
        ? dateSeries(source.map(String), count, direction)
        : undefined;
  if (series) return series;
  const { length } = source;
  return Array.from({ length: length > 0 ? Math.max(0, count) : 0 }, (_, index) => {
    const at = index % length;
    return source[direction === "down" ? at : length - 1 - at]!;
  });
}

/** The steps between the values repeat; nothing where there are none. */
function numberSeries(
  source: readonly number[],
  count: number,
  direction: FillDirection,
): number[] | undefined {
  const steps = source.slice(1).map((value, index) => value - source[index]!);
  if (steps.every((step) => step === 0)) return undefined;
  let value = direction === "down" ? source.at(-1)! : source[0]!;
  return Array.from({ length: count }, (_, index) => {
    const at = index % steps.length;
    value += direction === "down" ? steps[at]! : -steps[steps.length - 1 - at]!;
    // 0.1 and 0.2 go on with 0.3
    value = Number(value.toPrecision(15));
    return value;
  });
}

/**
 * Goes on with dates by the distance of the last two. Plain days stay plain days, whatever the clocks do in between.
 */
function dateSeries(
  source: readonly string[],
  count: number,
  direction: FillDirection,
): string[] | undefined {
  const [before, last] = source.slice(-2).map((text) => Date.parse(text));
  if (source.length < 2 || Number.isNaN(before! + last!)) return undefined;
  const step = last! - before! || DAY_MS;
  const start = direction === "down" ? source.at(-1)! : source[0]!;
  const sign = direction === "down" ? 1 : -1;
  return Array.from({ length: count }, (_, index) => {
    const distance = sign * (index + 1) * step;
    return isDay(start)
      ? addDays(start, Math.round(distance / DAY_MS))
      : new Date(Date.parse(start) + distance).toISOString();
  });
}
