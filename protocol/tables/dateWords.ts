import { clockAt, isDay, zoneOfField } from "./dates.ts";
import type { TableField } from "./model.ts";
import { DATE_FORMATS } from "./shownText.ts";

/**
 * What people type of a date that they see, as `searchedDate` has it: "5/3/2027 2:30 PM" as "2027-03-05T14:30". "5/3" may
 * be either day where each reader sees their own form; nothing for words that no date of this field shows.
 */
export function dateWords(words: string, { options }: Pick<TableField, "options">): string[] {
  const format = DATE_FORMATS.find((one) => one === options.formatting?.date);
  const orders = format ? [format] : (["YYYY/MM/DD", "D/M/YYYY"] as const);
  return [...new Set(orders.flatMap((order) => readAs(order, words) ?? []))];
}

function readAs(format: (typeof DATE_FORMATS)[number], words: string): string | undefined {
  const twoDigits = (part: string | number) => String(part).padStart(2, "0");
  const text = words
    .trim()
    .replace(
      /(\d{1,2}):(\d{2})(:\d{2})?\s*([ap])m$/i,
      (_, hour: string, minute: string, second = "", half: string) =>
        `${twoDigits((Number(hour) % 12) + (/p/i.test(half) ? 12 : 0))}:${minute}${second}`,
    )
    // "10.5" is rather a number
    .replace(/^(\d{1,2})\.(\d{1,2})\.(?=\d{4}(?:$|\s))/, "$1/$2/")
    .replace(
      /^(\d{1,2})\/(\d{1,2})(?:\/(\d{4}))?(?=$|\s)/,
      (typed, first: string, second: string, year = "") => {
        if (!format.endsWith("/YYYY")) return typed;
        const [month, day] = format.startsWith("D") ? [second, first] : [first, second];
        return `${year}-${twoDigits(month)}-${twoDigits(day)}`;
      },
    )
    .replace(/(\d+)(?=[月日])/g, twoDigits)
    .replace(/[/年月]/g, "-")
    .replace("日", "");
  return /^[\d\-: ]+$/.test(text) ? text.replace(" ", "T") : undefined;
}

/** A date as the clocks of its field's zone show it: "2027-03-05", or "2027-03-05T14:30:00". */
export function searchedDate(cell: string, field: Pick<TableField, "options">): string {
  if (isDay(cell)) return cell;
  const instant = Date.parse(cell);
  return Number.isNaN(instant) ? cell : clockAt(instant, zoneOfField(field));
}
