import { useSyncExternalStore } from "react";

let loads = 0;

/** Draws anew when fonts have come: only then words are as long as they stay. */
export function useLoadedFonts(isAsked: boolean): void {
  useSyncExternalStore(isAsked ? watchFonts : watchNothing, () => (isAsked ? loads : 0));
}

const watchNothing = () => () => {};

function watchFonts(listener: () => void): () => void {
  const hear = () => {
    loads++;
    listener();
  };
  document.fonts?.addEventListener("loadingdone", hear);
  return () => document.fonts?.removeEventListener("loadingdone", hear);
}
