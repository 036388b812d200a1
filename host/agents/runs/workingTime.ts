/** Calls `onUp` once somebody has worked so long. Whoever waits for others doesn't work. */
export function createWorkingTime(ms: number, onUp: () => void) {
  let left = ms;
  let since = performance.now();
  let timer: NodeJS.Timeout | undefined = setTimeout(onUp, left);
  let pauses = 0;

  return {
    pause() {
      if (pauses++ > 0) return;
      clearTimeout(timer);
      left -= performance.now() - since;
    },
    goOn() {
      if (--pauses > 0 || !timer) return;
      since = performance.now();
      timer = setTimeout(onUp, Math.max(0, left));
    },
    end() {
      clearTimeout(timer);
      timer = undefined;
    },
  };
}
