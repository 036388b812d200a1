import type { SlideElement, SlidePage } from "#protocol/slides/model.ts";
import { withPageNumber } from "#protocol/slides/pageLinks.ts";

/** What lies behind the objects of several pages, as one layout of the file. */
export interface MasterLayout {
  key: string;
  elements: readonly SlideElement[];
}

const keys = new WeakMap<readonly SlideElement[], string>();

/** Equal for pages that have the same behind them; "" where there is nothing. */
export function layoutKey({ masterElements }: SlidePage): string {
  if (!masterElements?.length) return "";
  const known = keys.get(masterElements);
  if (known !== undefined) return known;
  const key = JSON.stringify(masterElements, (name, value: unknown) =>
    // programs write the number of each page themselves
    name === "id" ? undefined : typeof value === "string" ? withPageNumber(value, 0) : value,
  );
  keys.set(masterElements, key);
  return key;
}

/** The layouts that pages share, in the order in which the file has them, behind its empty one. */
export function masterLayouts(pages: readonly SlidePage[]): MasterLayout[] {
  const found = new Map<string, MasterLayout>();
  for (const page of pages) {
    const key = layoutKey(page);
    if (key && !found.has(key)) found.set(key, { key, elements: page.masterElements! });
  }
  return [...found.values()];
}
