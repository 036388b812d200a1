import { useEffect, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { useSlideEditorStore } from "../store/deckScope.tsx";
import { listDocumentFonts } from "./deckFonts.ts";
import { buildFontOptions, type FontOption } from "./fontOptions.ts";
import { detectLocalFonts } from "./localFonts.ts";
import type { FontRegistryEntry } from "./registry.ts";
import { getSharedFonts, loadSharedFont } from "./sharedFonts.ts";

export interface SlideFontOptions {
  fonts: FontOption[];
  /** Looks for fonts when the list opens by a press: only then may the browser tell which there are. */
  lookAround(): void;
  /** Loads a font before texts get it. */
  ensureLoaded(family: string): Promise<boolean>;
}

/** All fonts to choose from: those of the deck, of this machine and of the build. */
export function useSlideFontOptions(): SlideFontOptions {
  const { t } = useTranslation();
  const presentation = useSlideEditorStore((deck) => deck.presentation);
  const [local, setLocal] = useState<readonly string[]>([]);
  const [shared, setShared] = useState<readonly FontRegistryEntry[]>([]);
  useEffect(() => {
    let isGone = false;
    // without them the list is only shorter
    getSharedFonts().then(
      (fonts) => !isGone && setShared(fonts),
      () => undefined,
    );
    return () => void (isGone = true);
  }, []);

  // at a letter the deck is another one, but its fonts are the same
  const named = (presentation ? listDocumentFonts(presentation) : []).join("\n");
  const fonts = useMemo(
    () => buildFontOptions(local, named ? named.split("\n") : [], (key) => t(key), shared),
    [local, named, shared, t],
  );
  return {
    fonts,
    lookAround: () => void detectLocalFonts().then((found) => setLocal(found.map(({ family }) => family))),
    ensureLoaded: loadSharedFont,
  };
}
