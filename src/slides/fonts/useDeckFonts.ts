import { createContext, type CSSProperties, useEffect, useMemo } from "react";
import type { SlideFonts } from "#protocol/slides/document.ts";
import { useDeck } from "../store/deckScope.tsx";
import { themeFontVariables } from "./deckFonts.ts";
import { useFontFaces } from "./useFontFaces.ts";

export const NO_FONTS: SlideFonts = { embeddedFonts: [], themeFonts: {} };

/** The fonts that the deck around brings along, for lists to choose from. */
export const DeckFonts = createContext<SlideFonts>(NO_FONTS);

/**
 * Has the deck drawn in the fonts that it brings along, and in those of the build where this machine lacks them. Answers
 * the style of what it is drawn in.
 */
export function useDeckFonts({ embeddedFonts, themeFonts }: SlideFonts): CSSProperties {
  const deck = useDeck();
  useFontFaces(embeddedFonts);
  useEffect(() => {
    const loading = new AbortController();
    const load = async () => {
      const { preloadDeckFonts } = await import("./preloadDeckFonts.ts");
      const { presentation } = deck.store.getState();
      if (presentation && !loading.signal.aborted) await preloadDeckFonts(presentation, loading.signal);
    };
    void load();
    return () => loading.abort();
  }, [deck]);
  return useMemo(() => themeFontVariables(themeFonts), [themeFonts]);
}
