/** As an address field shows it while nobody types. */
export function shownAddress(url: string): string {
  const shown = url.replace(/^https?:\/\/(www\.)?/i, "").replace(/\/$/, "");
  try {
    return decodeURI(shown);
  } catch {
    return shown;
  }
}
