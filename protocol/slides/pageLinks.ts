import { normalizeSlidePageId } from "./links.ts";
import type { SlideElement, SlidePage } from "./model.ts";
import { PAGE_NUMBER_MARK } from "./text.ts";

/**
 * Links name a page by its number, and many a page says its own. After pages have come, gone or changed places, they are
 * given the numbers that the pages have now, or `order` gives them. A link to a page that is gone stays as it was.
 */
export function withPageLinks(
  before: readonly Pick<SlidePage, "id">[],
  after: readonly SlidePage[],
  order: readonly Pick<SlidePage, "id">[] = after,
): SlidePage[] {
  const ids = new Set(before.map(({ id }) => id));
  const numbers = new Map(order.map(({ id }, at) => [id, at + 1]));
  const isSame = before.every(({ id }, at) => !numbers.has(id) || numbers.get(id) === at + 1);
  const nameNow = (reference: string): string => {
    const name = isSame ? undefined : normalizeSlidePageId(reference);
    // a page may be called so itself
    if (!name || ids.has(reference)) return reference;
    const number = numbers.get(before[Number(name.slice("page-".length)) - 1]?.id ?? "");
    return number ? `page-${number}` : reference;
  };
  return after.map((page) => {
    const rename = (html: string) =>
      // most texts say nothing of pages
      html.includes("page-")
        ? withPageNumber(
            html.replace(/(?<=\shref="#)page-\d+(?=")/g, (reference) => nameNow(reference)),
            numbers.get(page.id)!,
          )
        : html;
    const renamed = (elements: readonly SlideElement[]) => {
      const changed = elements.map((element) => withNames(element, nameNow, rename));
      return changed.some((element, place) => element !== elements[place]) ? changed : undefined;
    };
    const elements = renamed(page.elements);
    const masterElements = page.masterElements && renamed(page.masterElements);
    return elements || masterElements
      ? { ...page, ...(elements && { elements }), ...(masterElements && { masterElements }) }
      : page;
  });
}

/** Parts for another deck, without links to pages: that one's have nothing to do with those to which they lead. */
export function withoutPageLinks<Part extends Pick<SlidePage, "elements" | "masterElements">>(
  part: Part,
): Part {
  const unlinked = (element: SlideElement): SlideElement => {
    const { link, ...rest } = element;
    return withNames(
      link?.type === "slide" ? rest : element,
      (name) => name,
      (html) => html.replace(/<a\s[^<>]*href="#page-\d+"[^<>]*>(.*?)<\/a>/gs, "$1"),
    );
  };
  const { elements, masterElements } = part;
  return {
    ...part,
    elements: elements.map(unlinked),
    ...(masterElements && { masterElements: masterElements.map(unlinked) }),
  };
}

/** Whatever else somebody has written there stays. */
export const withPageNumber = (html: string, number: number): string =>
  html.includes(PAGE_NUMBER_MARK)
    ? html.replace(/(<span[^<>]* data-page-number\b[^<>]*>(?:<[^<>]+>)*)\d+(?=<)/g, `$1${number}`)
    : html;

type Rename = (text: string) => string;

/** The same object where nothing changes. */
function withNames(element: SlideElement, nameNow: Rename, rename: Rename): SlideElement {
  const { link } = element;
  const target = link?.type === "slide" ? nameNow(link.target) : link?.target;
  const linked =
    link && target !== link.target ? { ...element, link: { ...link, target: target! } } : element;
  if (linked.type === "text") {
    const content = rename(linked.content);
    return content === linked.content ? linked : { ...linked, content };
  }
  if (linked.type === "shape" && linked.text) {
    const content = rename(linked.text.content);
    return content === linked.text.content ? linked : { ...linked, text: { ...linked.text, content } };
  }
  if (
    linked.type !== "table" ||
    !linked.data.flat().some(({ richText }) => /#page-|data-page-number/.test(richText ?? ""))
  )
    return linked;
  const data = linked.data.map((row) =>
    row.map((cell) => (cell.richText ? { ...cell, richText: rename(cell.richText) } : cell)),
  );
  return { ...linked, data };
}
