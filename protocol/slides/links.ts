import type { ElementLink } from "./model.ts";

/** "page-2" of all ways in which a page of the deck is named: by its number or as a part of an office file. */
export function normalizeSlidePageId(text: string): string | undefined {
  const digits = /^(?:page-(\d+)|slide(\d+)\.xml|(\d+))$/i.exec(text.trim())?.slice(1).find(Boolean);
  const number = digits?.replace(/^0+/, "");
  return number ? `page-${number}` : undefined;
}

/** The address of a page on the web, or to write to; nothing for what could do something else. */
export function normalizeWebLinkUrl(text: string): string | undefined {
  const typed = text.trim();
  if (/^mailto:[^\s@]+@[^\s@]+$/i.test(typed)) return typed;
  if (/^[^\s@/:]+@[^\s@/:]+\.[a-z]{2,}$/i.test(typed)) return `mailto:${typed}`;
  const hasScheme = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(typed);
  const url = URL.parse(hasScheme ? typed : `https://${typed}`);
  if (!url || !/^https?:$/.test(url.protocol) || /\s/.test(typed)) return undefined;
  // a single word is no address
  if (!hasScheme && !url.hostname.includes(".") && url.hostname !== "localhost") return undefined;
  return hasScheme ? typed : `https://${typed}`;
}

export interface TypedLink {
  type: "web" | "slide";
  /** The link as texts keep it: "#page-2" for a page of the deck. */
  href: string;
}

/** What somebody has typed to link to: an address or a page of the deck. */
export function parseLinkInput(text: string): TypedLink | undefined {
  const page = normalizeSlidePageId(text.trim().replace(/^#/, ""));
  if (page) return { type: "slide", href: `#${page}` };
  const href = normalizeWebLinkUrl(text);
  return href ? { type: "web", href } : undefined;
}

/** Where a link within a text leads. */
export function linkFromHref(href: string): ElementLink | undefined {
  const link = parseLinkInput(href);
  return link && { type: link.type, target: link.type === "slide" ? link.href.slice(1) : link.href };
}
