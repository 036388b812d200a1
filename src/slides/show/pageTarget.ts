import { normalizeSlidePageId } from "#protocol/slides/links.ts";

/** The page that a link names by its id, its number, or as a part of an office file. */
export function resolvePageTarget(reference: string, pages: readonly { id: string }[]): number | undefined {
  const named = reference.trim().replace(/^#/, "");
  if (!named) return undefined;
  const indexOf = (id: string) => {
    const index = pages.findIndex((page) => page.id === id);
    return index < 0 ? undefined : index;
  };
  const own = indexOf(named);
  const id = normalizeSlidePageId(named);
  if (own !== undefined || !id) return own;
  const number = Number(id.slice("page-".length));
  return indexOf(id) ?? (number >= 1 && number <= pages.length ? number - 1 : undefined);
}
