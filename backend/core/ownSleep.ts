import { SECOND } from "./time.ts";

const TICK = 2 * SECOND;
/** The pause between two ticks after which the machine counts as having slept: busy ones make no such long one. */
const ASLEEP_AFTER = 15 * SECOND;

/**
 * Since when this backend has been listening without a pause. While it was switched off, or slept along with the
 * machine, it heard nobody: that says nothing about the devices.
 */
export function watchOwnSleep(now: () => number) {
  let since = now();
  let lastTick = Date.now();
  const tick = () => {
    // or somebody has set the clock
    if (Math.abs(Date.now() - lastTick) > ASLEEP_AFTER) since = now();
    lastTick = Date.now();
  };
  const timer = setInterval(tick, TICK);
  return {
    since() {
      // whoever asks upon waking may come before the timer
      tick();
      return since;
    },
    end: () => clearInterval(timer),
  };
}
