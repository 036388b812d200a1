import { isLinkTarget } from "#protocol/docs/addresses.ts";

/** What somebody typed as a link, complete: "example.org" gets its "https://". Nothing where it can't be one. */
export function normalizeLink(typed: string): string | null {
  const address = typed.trim();
  if (!address || /\s/.test(address)) return null;
  const hasPort = /^(localhost|[\w-]+(\.[\w-]+)+):\d/i.test(address);
  const isComplete = /^[#/]/.test(address) || (!hasPort && /^[a-z][a-z\d+.-]*:/i.test(address));
  if (isComplete) return isLinkTarget(address) ? address : null;
  if (/^[^@/]+@[^@/]+\.[^@/]+$/.test(address)) return `mailto:${address}`;
  const complete = `https://${address}`;
  return /^localhost$|\../.test(URL.parse(complete)?.hostname ?? "") ? complete : null;
}
