import { normalizeSlidePageId } from "./links.ts";
import type { SlideElement, SlidePage } from "./model.ts";

/**
 * Links name a page by its number. After pages have come, gone or changed places, they are given the number that their
 * page has now. One to a page that is gone stays as it was.
 */
export function withPageLinks(before: readonly SlidePage[], after: readonly SlidePage[]): SlidePage[] {
  const ids = new Set(before.map(({ id }) => id));
  const numbers = new Map(after.map(({ id }, at) => [id, at + 1]));
  const isSame = before.every(({ id }, at) => !numbers.has(id) || numbers.get(id) === at + 1);
  if (isSame) return [...after];
  const nameNow = (reference: string): string => {
    const name = normalizeSlidePageId(reference);
    // a page may be called so itself
    if (!name || ids.has(reference)) return reference;
    const number = numbers.get(before[Number(name.slice("page-".length)) - 1]?.id ?? "");
    return number ? `page-${number}` : reference;
  };
  const rename = (html: string) =>
    html.replace(/(?<=\shref="#)page-\d+(?=")/g, (reference) => nameNow(reference));
  return after.map((page) => {
    const elements = page.elements.map((element) => withNames(element, nameNow, rename));
    return elements.some((element, at) => element !== page.elements[at]) ? { ...page, elements } : page;
  });
}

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
  if (linked.type !== "table" || !linked.data.flat().some(({ richText }) => richText?.includes("#page-")))
    return linked;
  const data = linked.data.map((row) =>
    row.map((cell) => (cell.richText ? { ...cell, richText: rename(cell.richText) } : cell)),
  );
  return { ...linked, data };
}
