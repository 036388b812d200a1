import { useSyncExternalStore } from "react";

const CHECK_MS = 30_000;

/** For what says "Today" and stands overnight: draws again when the day has changed. */
export const useToday = (): string => useSyncExternalStore(subscribe, today);

const today = () => new Date().toDateString();

const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

function subscribe(onChange: () => void): () => void {
  listeners.add(onChange);
  timer ??= setInterval(() => {
    for (const listener of listeners) listener();
  }, CHECK_MS);
  return () => {
    listeners.delete(onChange);
    if (listeners.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}
