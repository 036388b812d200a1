/** A web address for reading: without its scheme, and with letters in the place of their codes. */
export function shownAddress(address: string): string {
  const shown = address.replace(/^https?:\/\/(www\.)?/i, "").replace(/\/$/, "");
  try {
    return decodeURI(shown);
  } catch {
    return shown;
  }
}

/** An address as "example.com/prices": the page alone, without what it is asked for. */
export const shownPage = (address: string): string => shownAddress(address.replace(/[?#].*$/s, ""));
