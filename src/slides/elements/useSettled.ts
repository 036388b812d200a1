import { startTransition, useEffect, useState } from "react";
import type { ElementMode } from "./frame.ts";

/**
 * Whether what costs time is drawn. In small copies it waits until the window has nothing else to do: a list that is
 * scrolled shows plain ones.
 */
export function useSettled(mode: ElementMode): boolean {
  const [isSettled, setSettled] = useState(mode !== "small");
  useEffect(() => {
    if (isSettled) return undefined;
    const id = requestIdleCallback(() => startTransition(() => setSettled(true)));
    return () => cancelIdleCallback(id);
  }, [isSettled]);
  return isSettled;
}
