import { withTimeout } from "#src/services/flow.ts";

/** Decks that are open, each with what it still has to write when the window ends. */

type Flusher = () => Promise<unknown>;

const LIMIT_MS = 3_000;

const flushers = new Map<string, Flusher>();
let end: (() => void) | undefined;

/** Takes the place of one with the same id. Answers the function that removes it. */
export function registerSlideFlusher(id: string, flusher: Flusher): () => void {
  flushers.set(id, flusher);
  ensureSlideFlushListener();
  return () => void flushers.delete(id);
}

/**
 * Sends what is open before the window goes: no program can hold one open, but what is small arrives all the same. A
 * hidden window may be closed without another word.
 */
export function ensureSlideFlushListener(): () => void {
  if (!end) {
    const flush = () => void flushSlides();
    const flushHidden = () => void (document.hidden && flush());
    window.addEventListener("beforeunload", flush);
    document.addEventListener("visibilitychange", flushHidden);
    end = () => {
      window.removeEventListener("beforeunload", flush);
      document.removeEventListener("visibilitychange", flushHidden);
      end = undefined;
    };
  }
  return end;
}

/** Saves all open decks. Never fails, and takes 3 seconds at most. */
export async function flushSlides(): Promise<void> {
  const all = [...flushers.values()].map((flusher) => withTimeout(start(flusher), LIMIT_MS, undefined));
  await Promise.allSettled(all);
}

const start = async (flusher: Flusher) => flusher();
