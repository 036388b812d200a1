import { isTimeZone } from "#protocol/automations/schedule.ts";

/** The time zone of the window in which the person writes; undefined where none is known. */
export function zoneOfPerson({ userTimeZone }: Readonly<Record<string, unknown>>): string | undefined {
  return typeof userTimeZone === "string" && isTimeZone(userTimeZone) ? userTimeZone : undefined;
}

/** The time as an agent reads it, by this computer's clock where no zone is known. */
export function timeIn(timeZone: string | undefined, now: Date): string {
  try {
    const text = now.toLocaleString("sv-SE", { timeZone, dateStyle: "short", timeStyle: "short" });
    return timeZone ? `${text} (${timeZone})` : text;
  } catch {
    return now.toISOString();
  }
}
