/** What somebody has typed or pasted, as an address of the web; nothing for other words. */
export function readAddress(typed: string): string | undefined {
  const text = typed.trim();
  if (/^https?:\/\//i.test(text)) return URL.parse(text)?.href;
  // "localhost:3000" looks like an address of its own kind, too
  const isOther = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(text);
  const [host = ""] = text.split(/[/?#]/, 1);
  if (isOther || /\s/.test(host) || !/\.[^.]|^localhost(:|$)|^\[/i.test(host)) return undefined;
  return URL.parse(`${isOfThisComputer(host) ? "http" : "https"}://${text}`)?.href;
}

/** Servers of this computer and of the network around it rarely have a certificate. */
const isOfThisComputer = (host: string) =>
  /^(localhost|127\.|10\.|192\.168\.|\[)|\.(local|localhost|lan)(:|$)/i.test(host) ||
  /^\d+(\.\d+){3}/.test(host);

/** As an address field shows it while nobody types. */
export function shownAddress(url: string): string {
  const shown = url.replace(/^https?:\/\/(www\.)?/i, "").replace(/\/$/, "");
  try {
    return decodeURI(shown);
  } catch {
    return shown;
  }
}
