const TICK_MS = 2_000;
/** The pause between two ticks after which the machine counts as having slept: busy ones make no such long one. */
const ASLEEP_AFTER_MS = 15_000;

/**
 * Notices that the machine slept: while it does, no timer runs but the clock goes on. Both events come upon
 * waking, because nothing tells a program beforehand.
 */
export function watchForSleep(onSuspend: () => void, onResume: () => void): () => void {
  let last = Date.now();
  const timer = setInterval(() => {
    const pause = Date.now() - last;
    last = Date.now();
    if (pause < ASLEEP_AFTER_MS) return;
    onSuspend();
    onResume();
  }, TICK_MS);
  return () => clearInterval(timer);
}
