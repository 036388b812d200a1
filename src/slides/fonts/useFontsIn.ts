/*
 * Follows the fonts in a Yjs document's metadata for React: it listens for deep changes there and
 * lays what is written over the NO_FONTS defaults.
 */
import { useCallback, useMemo, useSyncExternalStore } from "react";
import type { Doc } from "yjs";
import { readMeta, slideDocument, type SlideFonts } from "#protocol/slides/document.ts";
import { NO_FONTS } from "./useDeckFonts.ts";

/** The fonts that a shared deck brings along, whoever has changed them. */
export function useFontsIn(document: Doc | null): SlideFonts {
  const subscribe = useCallback(
    (listener: () => void) => {
      if (!document) return () => undefined;
      const { meta } = slideDocument(document);
      meta.observeDeep(listener);
      return () => meta.unobserveDeep(listener);
    },
    [document],
  );
  // A string snapshot compares by value; a fresh object at each call would make React render
  // without end.
  const written = useSyncExternalStore(subscribe, () =>
    document ? JSON.stringify(readMeta(document).fonts ?? null) : "null",
  );
  return useMemo(() => ({ ...NO_FONTS, ...(JSON.parse(written) as SlideFonts | null) }), [written]);
}
