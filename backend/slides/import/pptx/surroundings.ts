import type { PptxWarningKind } from "#protocol/api/slide.ts";
import { normalizeWebLinkUrl } from "#protocol/slides/links.ts";
import type { ElementLink } from "#protocol/slides/model.ts";
import type { Palette } from "./colors.ts";
import type { Media, Medium } from "./media.ts";
import type { Part, Parts } from "./parts.ts";
import type { Theme } from "./theme.ts";
import { textOf, type XmlNode } from "./xml.ts";

/** What the shapes of a page need to know beside themselves. */
export interface Surroundings {
  parts: Parts;
  media: Media;
  /** The part in which the shapes stand: its relationships count. */
  part: Part;
  theme: Theme;
  palette: Palette;
  /** The layout in which placeholders look up what they don't say themselves. */
  layout: Part | undefined;
  master: Part | undefined;
  /** How text looks where nobody says anything. */
  defaultText: XmlNode | undefined;
  /** The numbers of all pages, by their parts. */
  pageNumbers: ReadonlyMap<string, number>;
  /** The page's number, counted from 1. */
  page: number;
  /** What became of each shape, by its number in the file: animations and connectors name it. */
  shapes: Map<string, string[]>;
  warn: (kind: PptxWarningKind) => void;
  /** The fill of the group around a shape that wants the same. */
  groupFill?: XmlNode | undefined;
}

/** Where a press leads; undefined for whatever else office programs can begin with one. */
export function linkOf(
  link: XmlNode | undefined,
  { part, pageNumbers, page }: Surroundings,
): ElementLink | undefined {
  if (!link) return undefined;
  const relationship = part.relationships.get(textOf(link, "r:id") ?? "");
  const jump = /jump=(\w+)slide/.exec(textOf(link, "action") ?? "")?.[1];
  const number = jump
    ? { first: 1, last: pageNumbers.size, next: page + 1, previous: page - 1 }[jump]
    : relationship && pageNumbers.get(relationship.target);
  if (number) {
    const isThere = number >= 1 && number <= pageNumbers.size;
    return isThere ? { type: "slide", target: `page-${number}` } : undefined;
  }
  const target = relationship?.isExternal ? normalizeWebLinkUrl(relationship.target) : undefined;
  return target ? { type: "web", target } : undefined;
}

/** The target of a link as texts keep it. */
export function hrefOf(link: XmlNode, around: Surroundings): string | undefined {
  const found = linkOf(link, around);
  return found && (found.type === "slide" ? `#${found.target}` : found.target);
}

/** What a relationship leads to. What lies elsewhere is never fetched: whoever made the file would hear of it. */
export async function mediumAt(
  id: string | undefined,
  around: Surroundings,
  kind: "pictures" | "media" = "pictures",
): Promise<Medium | undefined> {
  const relationship = id ? around.part.relationships.get(id) : undefined;
  if (!relationship) return undefined;
  if (relationship.isExternal) {
    around.warn("linkedFiles");
    return undefined;
  }
  const medium = await around.media.keep(relationship.target);
  if (!medium) around.warn(kind);
  return medium;
}
