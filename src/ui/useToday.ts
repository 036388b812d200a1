import { useSyncExternalStore } from "react";

/** How often the time is looked at: ages are told in minutes at the finest. */
const CHECK_MS = 20_000;

/** Today's date for what says "Today" and stands overnight: draws again when the day has changed. */
export const useToday = (): string => useAsTimeGoes(today);

/** What is read off the clock; draws again once it reads otherwise. */
export const useAsTimeGoes = (read: () => string): string => useSyncExternalStore(subscribe, read);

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
