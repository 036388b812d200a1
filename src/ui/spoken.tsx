import { useCallback, useEffect, useRef } from "react";

/** How long it takes until a screen reader has taken the words. */
const SAID_MS = 2000;
/** Orca leaves out what has just come onto the page in the very same letters. */
const UNLIKE_PAGE = "\u00A0";

export interface SpokenProps {
  words: string;
  /** The message or event that the words are about: of another one, the same words are said again. */
  of?: unknown;
}

/**
 * Says to those who hear the window what others see happen in it. What holds from the first moment is no news: it stands
 * on the page.
 */
export function Spoken({ words, of }: SpokenProps) {
  const root = useRef<ShadowRoot>(undefined);
  const said = useRef({ words, of });
  // the same words stand on the page: whoever searches, marks or copies them must not find them twice
  const hideFromPage = useCallback((element: HTMLElement | null) => {
    if (element) root.current ??= element.attachShadow({ mode: "closed" });
  }, []);
  useEffect(() => {
    if (said.current.words === words && said.current.of === of) return undefined;
    said.current = { words, of };
    const text = root.current!;
    text.textContent = words && words + UNLIKE_PAGE;
    // what still stood there when a menu or dialog closes would be said once more
    const timer = setTimeout(() => (text.textContent = ""), SAID_MS);
    return () => clearTimeout(timer);
  }, [words, of]);
  return <div ref={hideFromPage} role="status" className="sr-only select-none" />;
}
