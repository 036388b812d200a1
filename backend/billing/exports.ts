/*
 * Writes usage as CSV text in the reader's language, either request by request or summed up by
 * member. Single requests are read from the database in stretches, with pauses between them so
 * that a long export does not block the server; the member sums come from one call. Both put
 * CSV_BEGIN and a line of headings before the rows.
 */
import type { Context } from "hono";
import type { Language } from "#protocol/language.ts";
import { decimalSign } from "#protocol/tables/numberText.ts";
import type { Backend } from "../core/backend.ts";
import { CSV_BEGIN, csvLines } from "../core/csv.ts";
import { inSlices } from "../core/slices.ts";
import { textOf } from "./amounts.ts";
import { addDays, beginOf, daysBetween, momentAt } from "./calendar.ts";
import { type EventFilter, findEvents, type Look, memberUsage, namesIn, type Period } from "./usage.ts";
import { EXPORT_WORDS } from "./exportWords.ts";
import { nameSessions } from "./sessionNames.ts";

export const csv = (c: Context, text: string) =>
  c.body(text, 200, { "Content-Type": "text/csv;charset=utf-8" });

/** Single requests, day by day as the reader counts them. Empty where there are none. */
export async function exportEvents(
  backend: Backend,
  look: Look,
  { from, to, timeZone, ...filter }: Period & { timeZone: string } & EventFilter,
  language: Language,
): Promise<string> {
  const { requests, scenes } = EXPORT_WORDS[language];
  const lineOf = csvLines(decimalSign(language));
  const lines = new Array<string>();
  const write = function* () {
    for (const date of daysBetween(from, to)) {
      // The end comes from the next date and not from adding 24 hours, since a day may have 23 or
      // 25 when clocks change. One millisecond less keeps neighbouring days apart.
      const day = { after: beginOf(date, timeZone), before: beginOf(addDays(date, 1), timeZone) - 1 };
      // The offset starts again at 0 for each day. A day with exactly 500 rows takes a second,
      // empty look before it ends.
      for (let offset = 0; ; offset += STRETCH) {
        const rows = findEvents(
          backend,
          look,
          { ...filter, ...day },
          { limit: STRETCH, offset, oldestFirst: true },
        );
        // The yield lets inSlices pause here, between stretches; the number it hands over has no
        // use.
        yield lines.push(...describe(rows));
        if (rows.length < STRETCH) break;
      }
    }
  };
  await inSlices(write());
  return lines.length > 0 ? CSV_BEGIN + lineOf(requests) + lines.join("") : "";

  function describe(rows: ReturnType<typeof findEvents>): string[] {
    const people = namesIn(
      backend.db,
      look.organizationId,
      rows.map((row) => row.user_id),
    );
    // Tasks are named only for the reader's own requests; those of other members get an empty
    // cell.
    const isOwn = (row: (typeof rows)[number]) => row.user_id === look.userId && row.session_id !== null;
    const tasks = nameSessions(
      backend,
      look.userId,
      rows.filter(isOwn).map((row) => row.session_id!),
    );
    return rows.map((row) =>
      lineOf([
        momentAt(row.at, timeZone),
        people.get(row.user_id)?.nickname,
        row.model_display_name,
        scenes[row.scene_key],
        row.read_tokens,
        row.cached_tokens,
        row.written_tokens,
        Number(textOf(row.credits)),
        isOwn(row) ? tasks.get(row.session_id!) : "",
      ]),
    );
  }
}

export async function exportMembers(
  backend: Backend,
  look: Look,
  period: Period,
  language: Language,
): Promise<string> {
  const rows = await memberUsage(backend, look, period);
  const lineOf = csvLines(decimalSign(language));
  const lines = rows.map((row) =>
    lineOf([row.display_name, row.event_count, row.total_tokens, Number(row.total_credits), row.percentage]),
  );
  // Without rows the text is empty, with no headings either.
  return lines.length > 0 ? CSV_BEGIN + lineOf(EXPORT_WORDS[language].members) + lines.join("") : "";
}

/** How many rows are written at a time: few enough to hold nobody up. */
const STRETCH = 500;
