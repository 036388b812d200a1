import { isLinkTarget } from "#protocol/docs/addresses.ts";

/** What somebody typed as a link, complete: "example.org" gets its "https://". Nothing where it can't be one. */
export function normalizeLink(typed: string): string | null {
  const address = typed.trim();
  if (!address || !isLinkTarget(address)) return null;
  if (/^[a-z][a-z\d+.-]*:/i.test(address) && !/^[\w.-]+:\d/.test(address)) return address;
  if (/^(#|\/)/.test(address)) return address;
  if (/^[^\s@/]+@[^\s@/]+\.[^\s@/]+$/.test(address)) return `mailto:${address}`;
  const complete = `https://${address}`;
  const host = URL.parse(complete)?.hostname ?? "";
  return /^localhost$|\.[^.]|^\[/.test(host) && !/\s/.test(address) ? complete : null;
}
