import { useCallback, useEffect, useRef } from "react";

/** By then a screen reader has taken the words. */
const SAID_MS = 2000;

/** Says to those who hear the window what others see happen in it. */
export function Spoken({ words }: { words: string }) {
  const root = useRef<ShadowRoot>(undefined);
  // the same words stand on the page: whoever searches, marks or copies them must not find them twice
  const hideFromPage = useCallback((element: HTMLElement | null) => {
    if (element) root.current ??= element.attachShadow({ mode: "closed" });
  }, []);
  useEffect(() => {
    const { current: text } = root;
    text!.textContent = words;
    // what still stood there when a menu or dialog closes would be said once more
    const timer = setTimeout(() => (text!.textContent = ""), SAID_MS);
    return () => clearTimeout(timer);
  }, [words]);
  return <div ref={hideFromPage} role="status" className="sr-only select-none" />;
}
