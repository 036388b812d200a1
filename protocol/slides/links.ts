/** "page-2" of all ways in which a page of the deck is named: by its number or as a part of an office file. */
export function normalizeSlidePageId(text: string): string | undefined {
  const digits = /^(?:page-(\d+)|slide(\d+)\.xml|(\d+))$/i.exec(text.trim())?.slice(1).find(Boolean);
  const number = digits?.replace(/^0+/, "");
  return number ? `page-${number}` : undefined;
}
