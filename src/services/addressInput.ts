/** Where a text leads that somebody typed into an address bar. */

const SEARCH_ADDRESSES = {
  bing: "https://www.bing.com/search?q=",
  google: "https://www.google.com/search?q=",
  baidu: "https://www.baidu.com/s?wd=",
  duckduckgo: "https://duckduckgo.com/?q=",
} as const;

export type SearchEngine = keyof typeof SEARCH_ADDRESSES;

/** The first that matches counts. Servers without a name of their own rarely have a certificate. */
const HOSTS: [start: RegExp, scheme: string][] = [
  [/^localhost(?=[:/?#]|$)/i, "http://"],
  [/^\d{1,3}(\.\d{1,3}){3}(:\d+)?/, "http://"],
  [/^\[[^\]]+\](:\d+)?/, "http://"],
  [/^[a-z\d][a-z\d-]*\.[a-z]{2,}/i, "https://"],
  [/^[a-z\d][a-z\d-]*:\d+/i, "http://"],
];

/** The address that is meant, or a search for the text. */
export function normalizeAddressInput(text: string, searchEngine: SearchEngine): string {
  const input = text.trim();
  if (/^https?:\/\//i.test(input)) return input;
  // "node.js tutorial" begins like an address, but nobody writes one with blanks
  const host = /\s/.test(input) ? undefined : HOSTS.find(([start]) => start.test(input));
  return host ? host[1] + input : SEARCH_ADDRESSES[searchEngine] + encodeURIComponent(input);
}
