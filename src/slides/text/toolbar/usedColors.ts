/*
 * Counts colours by searching the pages' JSON, which finds them at any depth, even inside longer
 * strings.
 */
import { normalizeHexColor } from "#protocol/slides/themeColors.ts";
import type { SlidePage } from "#protocol/slides/model.ts";

const COLOR = /#[\da-f]{6}\b|rgba?\([\d\s.,]+\)/gi;

/** The colours of all that lies on these pages, the most frequent ones first. */
export function usedColors(pages: readonly SlidePage[], most: number): string[] {
  const times = new Map<string, number>();
  for (const { elements, masterElements = [], background } of pages)
    for (const found of JSON.stringify([elements, masterElements, background]).match(COLOR) ?? []) {
      const color = normalizeHexColor(found);
      if (color) times.set(color, (times.get(color) ?? 0) + 1);
    }
  // The sort is stable, so colours with equal counts stay in the order in which they were first
  // found.
  return [...times]
    .sort(([, one], [, other]) => other - one)
    .slice(0, most)
    .map(([color]) => color);
}
