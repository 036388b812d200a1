import { useCallback, useEffect, useRef } from "react";

/** Says to those who hear the window what others see happen in it. */
export function Spoken({ words }: { words: string }) {
  const root = useRef<ShadowRoot>(undefined);
  // the same words stand on the page: whoever searches, marks or copies them must not find them twice
  const hideFromPage = useCallback((element: HTMLElement | null) => {
    if (element) root.current ??= element.attachShadow({ mode: "closed" });
  }, []);
  useEffect(() => {
    root.current!.textContent = words;
  }, [words]);
  return <div ref={hideFromPage} role="status" className="sr-only select-none" />;
}
