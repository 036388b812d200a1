import type { SlidePage } from "./model.ts";

/**
 * What a new page at this place has from the deck's master, as its neighbours do: logo, footer and ground. The first page often
 * looks like no other.
 */
export function surroundingsAt(
  pages: readonly SlidePage[],
  at: number,
): Pick<SlidePage, "background" | "masterElements" | "layout"> {
  const { background, masterElements, layout } = pages[at === 1 ? 1 : at - 1] ?? pages[0] ?? {};
  return {
    ...(background?.inherited && { background }),
    ...(masterElements && { masterElements }),
    ...(layout && { layout }),
  };
}
