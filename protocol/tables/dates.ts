import type { FieldOptions } from "./model.ts";

/** Days and instants in time zones. A day is written "2027-01-31" and means the same everywhere. */

export interface ZonedDate {
  year: number;
  /** 1 to 12. */
  month: number;
  day: number;
  /** 0 for Sunday. */
  weekday: number;
}

const MINUTE_MS = 60_000;
const MS_PER_DAY = 86_400_000;
const DAY = /^\d{4}-\d{2}-\d{2}$/;

/** The zone in which people read and write the times of a field: its own, or else that of this computer. */
export const zoneOfField = ({ options }: { options?: FieldOptions | null }): string =>
  String(options?.formatting?.timeZone ?? "").trim() || ownTimeZone();

let own = { zone: "", until: 0 };

/** Asking takes long, but computers travel. */
export function ownTimeZone(): string {
  const now = Date.now();
  if (now >= own.until)
    own = { zone: new Intl.DateTimeFormat().resolvedOptions().timeZone, until: now + MINUTE_MS };
  return own.zone;
}

/** The date of an instant in a zone; in the computer's own where the zone is unknown. */
export function zonedDateParts(instant: number, zone: string): ZonedDate {
  const date = new Date(instant + (formatterOf(zone) ? zoneOffsetMs(instant, zone) : localOffset(instant)));
  return {
    year: date.getUTCFullYear(),
    month: date.getUTCMonth() + 1,
    day: date.getUTCDate(),
    weekday: date.getUTCDay(),
  };
}

/** What the clocks of a zone show at an instant, such as "2027-01-31T09:30:00". */
export const clockAt = (instant: number, zone: string): string =>
  new Date(instant + zoneOffsetMs(instant, zone)).toISOString().slice(0, 19);

/** How far the zone's clocks were ahead of UTC at that instant; 0 for an unknown zone. */
export function zoneOffsetMs(instant: number, zone: string): number {
  const day = Math.floor(instant / MS_PER_DAY);
  const name = `${zone} ${day}`;
  let offset = offsets.get(name);
  if (offset === undefined) {
    const [first, last] = [day, day + 1].map((start) => readOffset(start * MS_PER_DAY, zone));
    offset = first === last ? first! : null;
    if (offsets.size >= MOST_OFFSETS) offsets.clear();
    offsets.set(name, offset);
  }
  return offset ?? readOffset(instant, zone);
}

/**
 * The offsets by zone and day; null where the clocks change. Calendars and searches ask for each of 100,000 records.
 */
const offsets = new Map<string, number | null>();
const MOST_OFFSETS = 50_000;

function readOffset(instant: number, zone: string): number {
  const parts = formatterOf(zone)?.formatToParts(instant);
  if (!parts) return 0;
  const read = (type: Intl.DateTimeFormatPartTypes) =>
    Number(parts.find((part) => part.type === type)?.value ?? 0);
  const clock = Date.UTC(
    read("year"),
    read("month") - 1,
    read("day"),
    read("hour"),
    read("minute"),
    read("second"),
  );
  return clock - Math.floor(instant / 1000) * 1000;
}

/** The day's first instant in a zone; undefined for what is no day. */
export function startOfDay(day: string, zone: string): number | undefined {
  return isDay(day) ? instantAt(Date.parse(`${day}T00:00:00Z`), zone) : undefined;
}

/** The instant at which the zone's clocks show this time, given as if it were UTC. */
function instantAt(clock: number, zone: string): number {
  // the offset holds at the instant that is looked for, not at the one with the same figures in UTC
  const near = clock - zoneOffsetMs(clock, zone);
  return clock - zoneOffsetMs(near, zone);
}

/** "2027-01-31" plus days; may be negative. */
export const addDays = (day: string, days: number) =>
  new Date(Date.parse(`${day}T00:00:00Z`) + days * MS_PER_DAY).toISOString().slice(0, 10);

export const dayOf = ({ year, month, day }: Omit<ZonedDate, "weekday">) =>
  `${String(year).padStart(4, "0")}-${String(month).padStart(2, "0")}-${String(day).padStart(2, "0")}`;

/** The day of an instant in a zone, as cells hold it. */
export const dayKeyInZone = (instant: number, zone: string): string => dayOf(zonedDateParts(instant, zone));

/** Whether the calendar has it: the 31st of February passes no check. */
export function isDay(text: string): boolean {
  // imports ask it millions of times
  if (text.length !== 10 || !DAY.test(text)) return false;
  const [year, month, day] = [Number(text.slice(0, 4)), Number(text.slice(5, 7)), Number(text.slice(8))];
  if (day < 1 || month < 1 || month > 12) return false;
  const isLeap = year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0);
  return day <= (month === 2 && isLeap ? 29 : MONTH_DAYS[month - 1]!);
}

const MONTH_DAYS = [31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31];

/** The day of the week behind a date, as in "2027. 1. 31. (일)". */
export const WEEKDAY_BEHIND = String.raw`(?:\s*\([월화수목금토일月火水木金土日]\))?`;
const YEAR_FIRST = new RegExp(
  String.raw`^\s*(\d{4})\s*[-/.年년]\s*(\d{1,2})\s*[-/.月월]\s*(\d{1,2})\s*[.日일]?${WEEKDAY_BEHIND}\s*$`,
);

/**
 * A day as people and files write it: "2027-1-31", "2027. 1. 31. (일)", "2027年1月31日", "20270131", "31-Jan-27", "Sunday,
 * January 31, 2027".
 */
export function readDay(text: string): string | undefined {
  const parts = YEAR_FIRST.exec(text) ?? /^\s*(\d{4})(\d{2})(\d{2})\s*$/.exec(text) ?? dayWithMonth(text);
  if (!parts) return undefined;
  const day = dayOf({ year: Number(parts[1]), month: Number(parts[2]), day: Number(parts[3]) });
  return isDay(day) ? day : undefined;
}

/** In English, German, French and Spanish, without accents; from three letters on each means one month. */
const MONTHS = [
  "january januar janvier enero",
  "february februar fevrier febrero",
  "march marz maerz mars marzo",
  "april avril abril",
  "may mai mayo",
  "june juni juin junio",
  "july juli juillet julio",
  "august aout agosto",
  "september septembre septiembre setiembre",
  "october oktober octobre octubre",
  "november novembre noviembre",
  "december dezember decembre diciembre",
].map((names) => names.split(" "));
const WEEKDAYS =
  /^(?:mon|tue|wed|thu|fri|sat|sun|montag|dienstag|mittwoch|donnerstag|freitag|samstag|sonntag|lundi|mardi|mercredi|jeudi|vendredi|samedi|dimanche|lunes|martes|miercoles|jueves|viernes|sabado|domingo)[a-z]*\.?,? +/;

/** Reads a date with the month's name, or at least three letters of it. */
function dayWithMonth(text: string): [whole: string, year: string, month: number, day: string] | undefined {
  // most texts with figures have no such name
  if (!/\p{L}{3}/u.test(text)) return undefined;
  const plain = text.trim().toLowerCase().normalize("NFD").replace(/\p{M}/gu, "").replace(WEEKDAYS, "");
  const [, first, dayFirst, month = dayFirst, last, year = ""] =
    /^(?:(\d{1,2})(?:st|nd|rd|th|er)?[ .-]+(?:de )?([a-z]{3,10})|([a-z]{3,9})\.? +(\d{1,2})(?:st|nd|rd|th)?)[ .,-]+(?:de )?(\d{4}|\d{2})$/.exec(
      plain,
    ) ?? [];
  const found = month
    ? MONTHS.flatMap((names, index) => (names.some((name) => name.startsWith(month)) ? index : []))
    : [];
  return found.length === 1 ? [text, wholeYear(year), found[0]! + 1, (first ?? last)!] : undefined;
}

/** How far ahead people write years in two figures: more often they are those of births. */
const YEARS_AHEAD = 10;

/** "27" as "2027", "61" as "1961". */
export function wholeYear(year: string): string {
  if (year.length === 4) return year;
  const latest = new Date().getFullYear() + YEARS_AHEAD;
  return String(latest - ((latest - Number(year)) % 100));
}

/** Signs of a time that isn't written "14:30". */
const TIME_WORDS = /[시時时点點전후午]|[ap]\.? ?m\b/i;

/** Writes the time within a text as "14:30", where it says "오후 2:30", "下午2点30分", "14시 30분" or "2:30 PM". */
export function plainClock(text: string): string {
  if (!TIME_WORDS.test(text)) return text;
  const withColons = text.replace(
    /(\d{1,2})\s*[시時时点點]\s*(?:(\d{1,2})\s*[분分])?/,
    (_, hour: string, minute = "0") => `${hour}:${minute.padStart(2, "0")}`,
  );
  const asHours = (hour: string, isLate: boolean) =>
    String((Number(hour) % 12) + (isLate ? 12 : 0)).padStart(2, "0");
  return withColons
    .replace(
      /(?:오(전|후)|([上下])午|午([前後]))\s*(\d{1,2})(?=:)/,
      (_, ...[korean, chinese, japanese, hour]: string[]) =>
        ` ${asHours(hour!, korean === "후" || chinese === "下" || japanese === "後")}`,
    )
    .replace(
      /(\d{1,2})(:\d{2}(?::\d{2})?)\s*([ap])\.? ?m\b\.?/i,
      (_, hour: string, rest: string, half: string) => asHours(hour, /p/i.test(half)) + rest,
    );
}

/**
 * An instant: ISO 8601 with an offset, or a day and a time ("2027-01-31 9:30") as the clocks of the zone show it.
 */
export function readInstant(text: string, zone: string): number | undefined {
  const parts =
    /^\s*(\S+(?: \S+){0,3}?)(?:[Tt]|\s+)(\d{1,2}):(\d{2})(?::(\d{2})(?:\.(\d{1,3})\d*)?)?\s*(Z|z|[+-]\d{2}:?\d{2})?\s*$/.exec(
      plainClock(text),
    );
  const day = parts && readDay(parts[1]!);
  if (!parts || !day) return undefined;
  const [hour, minute, second] = [Number(parts[2]), Number(parts[3]), Number(parts[4] ?? 0)];
  if (hour > 23 || minute > 59 || second > 59) return undefined;
  const clock =
    Date.parse(`${day}T00:00:00Z`) +
    ((hour * 60 + minute) * 60 + second) * 1000 +
    Number((parts[5] ?? "").padEnd(3, "0"));
  const offset = parts[6];
  return offset ? clock - offsetOf(offset) : instantAt(clock, zone);
}

function offsetOf(text: string): number {
  if (/z/i.test(text)) return 0;
  const minutes = Number(text.slice(1, 3)) * 60 + Number(text.slice(-2));
  return (text.startsWith("-") ? -minutes : minutes) * 60_000;
}

const localOffset = (instant: number) => -new Date(instant).getTimezoneOffset() * 60_000;

const formatters = new Map<string, Intl.DateTimeFormat | undefined>();

/** Making one takes a thousand times as long as using it. */
function formatterOf(zone: string): Intl.DateTimeFormat | undefined {
  if (!formatters.has(zone)) formatters.set(zone, createFormatter(zone));
  return formatters.get(zone);
}

function createFormatter(zone: string): Intl.DateTimeFormat | undefined {
  try {
    return new Intl.DateTimeFormat("en-US", {
      timeZone: zone,
      hourCycle: "h23",
      year: "numeric",
      month: "2-digit",
      day: "2-digit",
      hour: "2-digit",
      minute: "2-digit",
      second: "2-digit",
    });
  } catch {
    return undefined;
  }
}
