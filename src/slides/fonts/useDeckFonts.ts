import { type CSSProperties, useEffect, useMemo } from "react";
import { useDeck, useSlideEditorStore } from "../store/deckScope.tsx";
import { NO_FONTS, themeFontVariables } from "./deckFonts.ts";
import { useFontFaces } from "./useFontFaces.ts";

/**
 * Has the deck drawn in the fonts that it brings along, and in those of the build where this machine lacks them. Answers
 * the style of what it is drawn in.
 */
export function useDeckFonts(): CSSProperties {
  const deck = useDeck();
  const { embeddedFonts, themeFonts } = useSlideEditorStore((state) => state.presentation?.fonts) ?? NO_FONTS;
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
