import { useEffect, useState } from "react";

/** The time since a start, second by second, until there is an end. Nothing where no start is known. */
export function useLiveElapsedMs(
  startedAt: number,
  endedAt: number | undefined,
  isRunning: boolean,
): number | null {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(() => setNow(Date.now()), 1_000);
    return () => clearInterval(timer);
  }, [isRunning]);
  const end = endedAt ?? (isRunning ? now : undefined);
  return startedAt && end ? Math.max(0, end - startedAt) : null;
}

/** A time as a clock shows it: "1:48", "1:02:03". */
export function formatClock(ms: number): string {
  const seconds = Math.floor(ms / 1_000);
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  const shown = parts[0] ? parts : parts.slice(1);
  return shown.map((part, place) => (place === 0 ? String(part) : String(part).padStart(2, "0"))).join(":");
}
