/** The local date and time, as precise as a person plans. */
export function formatMoment(isoTime: string, language: string): string {
  const date = new Date(isoTime);
  if (Number.isNaN(+date)) return isoTime;
  return date.toLocaleString(language, { dateStyle: "medium", timeStyle: "short" });
}
