/** How long to wait for a frame. None comes while the window is hidden, and its timers rest too. */
const LONGEST_WAIT_MS = 100;

/** Runs something before the next picture, or soon where there is none. The answer calls it off. */
export function onNextFrame(run: () => void): () => void {
  const frame = requestAnimationFrame(once);
  const timer = setTimeout(once, LONGEST_WAIT_MS);
  function once(): void {
    cancel();
    run();
  }
  function cancel(): void {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
  }
  return cancel;
}
