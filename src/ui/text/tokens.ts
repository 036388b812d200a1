import { useDeferredValue, useEffect, useMemo, useSyncExternalStore } from "react";
import { createLogger } from "#src/services/log.ts";
import type { highlightLines, Token } from "./highlight.ts";

/** Colouring more than this holds up the page, and is mostly data that nobody reads line by line. */
const LONGEST_COLOURED = 200_000;

const log = createLogger("Code");

let highlight: typeof highlightLines | undefined;
let loading: Promise<void> | undefined;
const listeners = new Set<() => void>();

/** A text in lines and colours. The grammars load with the first text that needs them; until then all is plain. */
export function useTokens(text: string, language: string | undefined): readonly Token[][] {
  // an answer that is being written stays fluent: its colours come a moment later
  const shown = useDeferredValue(text);
  const isColoured = Boolean(language) && shown.length <= LONGEST_COLOURED;
  const highlighter = useSyncExternalStore(subscribe, () => highlight);
  useEffect(() => {
    if (isColoured) loading ??= load();
  }, [isColoured]);
  return useMemo(
    () => (isColoured && highlighter?.(shown, language!.toLowerCase())) || plainLines(shown),
    [shown, language, isColoured, highlighter],
  );
}

function plainLines(text: string): Token[][] {
  return text.split("\n").map((line) => (line ? [{ text: line }] : []));
}

async function load(): Promise<void> {
  try {
    highlight = (await import("./highlight.ts")).highlightLines;
    for (const listener of listeners) listener();
  } catch (error) {
    // the next text tries again
    loading = undefined;
    log.warn("no colours:", error);
  }
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
