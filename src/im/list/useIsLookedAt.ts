import { useSyncExternalStore } from "react";

/** Whether what is in sight has the person's attention: in a window in the background nobody reads. */
export const useIsLookedAt = (isInSight: boolean): boolean =>
  useSyncExternalStore(subscribe, hasFocus) && isInSight;

const hasFocus = () => document.hasFocus();

function subscribe(onChange: () => void): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener("focus", onChange, { signal });
  window.addEventListener("blur", onChange, { signal });
  return () => listening.abort();
}
