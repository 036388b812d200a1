import { useEffect, useState } from "react";

const PAUSE_MS = 150;

/** A search begins when somebody has stopped typing for a moment; ended, it ends at once. */
export function usePaused(typed: string): string {
  const [paused, setPaused] = useState(typed);
  useEffect(() => {
    const timer = setTimeout(() => setPaused(typed), PAUSE_MS);
    return () => clearTimeout(timer);
  }, [typed]);
  return typed && paused;
}
