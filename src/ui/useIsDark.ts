import { useSyncExternalStore } from "react";

/** The look that the window has right now, whoever chose it. */
export const useIsDark = (): boolean =>
  useSyncExternalStore(followLook, () => document.documentElement.classList.contains("dark"));

function followLook(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange);
  observer.observe(document.documentElement, { attributeFilter: ["class"] });
  return () => observer.disconnect();
}
