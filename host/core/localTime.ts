/** The time as an agent reads it, by this computer's clock where no zone is known. */
export function timeIn(timeZone: string | undefined, now: Date): string {
  try {
    const text = now.toLocaleString("sv-SE", { timeZone, dateStyle: "short", timeStyle: "short" });
    return timeZone ? `${text} (${timeZone})` : text;
  } catch {
    return now.toISOString();
  }
}
