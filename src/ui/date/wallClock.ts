import { TZDate, tzOffset } from "@date-fns/tz";

/**
 * A wall-clock time: what the calendar and the clock on a wall somewhere show. It is kept as a date in the zone UTC,
 * whose fields are read as always (`getHours`), because there every day has a midnight and no hour is missing or
 * comes twice. Which moment it was is only settled where it is stored, with the zone of the wall.
 */
export type WallClock = TZDate;

const DAY_MS = 86_400_000;
const MINUTE_MS = 60_000;

/** The wall clock of this zone at a moment. */
export function wallClockAt(instant: Date | number, timeZone: string): WallClock {
  return new TZDate(+instant + offsetMs(timeZone, +instant), "UTC");
}

/**
 * The moment at which the wall shows this. A time that comes twice means the first; one that the clocks skip means as
 * much later as they were put forward.
 */
export function instantOf(wall: Date, timeZone: string): Date {
  const shown = +toWallClock(wall);
  const candidates = [shown - DAY_MS, shown + DAY_MS].map((nearby) => shown - offsetMs(timeZone, nearby));
  const exact = candidates.find((instant) => instant + offsetMs(timeZone, instant) === shown);
  return new Date(exact ?? candidates[0]!);
}

/** The same fields as those of any other date. */
export function toWallClock(date: Date): WallClock {
  if (date instanceof TZDate && date.timeZone === "UTC") return date;
  const day = [date.getFullYear(), date.getMonth(), date.getDate()] as const;
  return new TZDate(Date.UTC(...day, date.getHours(), date.getMinutes(), date.getSeconds()), "UTC");
}

export function systemTimeZone(): string {
  return new Intl.DateTimeFormat().resolvedOptions().timeZone;
}

/** A zone that nobody knows counts as the system's: the date is still worth showing. */
function offsetMs(timeZone: string, instant: number): number {
  const minutes = tzOffset(timeZone.trim(), new Date(instant));
  const known = Number.isNaN(minutes) ? -new Date(instant).getTimezoneOffset() : minutes;
  return known * MINUTE_MS;
}
