/** The first `length` characters, and a sign that there were more. No half of an emoji is left at their end. */
export const shorten = (text: string, length: number, sign = "…"): string =>
  text.length > length ? `${text.slice(0, length).replace(/[\ud800-\udbff]$/, "")}${sign}` : text;
