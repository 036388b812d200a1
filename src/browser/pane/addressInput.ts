import { SEARCH_ENGINES, type SearchEngine } from "../browserPreferences.ts";

/** The first that matches counts. Servers without a name of their own rarely have a certificate. */
const HOSTS: [start: RegExp, scheme: string][] = [
  [/^localhost(?=[:/?#]|$)/i, "http://"],
  [/^\d{1,3}(\.\d{1,3}){3}(:\d+)?/, "http://"],
  [/^\[[^\]]+\](:\d+)?/, "http://"],
  [/^[\p{L}\d][\p{L}\d.-]*\.(local|localhost|lan)(?=[:/?#]|$)/iu, "http://"],
  [/^[\p{L}\d][\p{L}\d-]*\.\p{L}{2,}/iu, "https://"],
  [/^[a-z\d][a-z\d-]*:\d+/i, "http://"],
];

/** The address that somebody means who has typed this, or a search for it. */
export function normalizeAddressInput(text: string, engine: SearchEngine): string {
  const input = text.trim();
  if (/^https?:\/\//i.test(input)) return input;
  // "node.js tutorial" begins like an address, but nobody writes one with blanks
  const isHost = !/^[^/?#]*\s/.test(input);
  const scheme = isHost && HOSTS.find(([start]) => start.test(input))?.[1];
  return scheme ? scheme + input : SEARCH_ENGINES[engine].address + encodeURIComponent(input);
}
