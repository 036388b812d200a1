import type { SliceAccess } from "./slice.ts";

/** The message that the list shall bring into view. */
export interface NavigationSlice {
  scrollTargetMessageId: string | null;
  scrollTargetHighlight: boolean;
  /** Words to mark inside of the message that comes into view. */
  scrollTargetHighlightTerms: readonly string[] | null;

  setScrollTarget(messageId: string, highlight?: boolean, terms?: readonly string[] | null): void;
  clearScrollTarget(): void;
}

const NOWHERE = {
  scrollTargetMessageId: null,
  scrollTargetHighlight: true,
  scrollTargetHighlightTerms: null,
};

export function navigationSlice({ set }: SliceAccess): NavigationSlice {
  return {
    ...NOWHERE,
    setScrollTarget: (messageId, highlight = true, terms = null) =>
      set({
        scrollTargetMessageId: messageId,
        scrollTargetHighlight: highlight,
        scrollTargetHighlightTerms: terms,
      }),
    clearScrollTarget: () => set(NOWHERE),
  };
}
