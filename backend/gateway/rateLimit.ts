import { SECOND } from "../core/time.ts";
import { MESSAGE_BURST, MESSAGES_PER_SECOND } from "./limits.ts";

/** True for every message that one client may send now: a burst at once, a steady flow for ever. */
export function createRateLimit(now: () => number): () => boolean {
  let allowance = MESSAGE_BURST;
  let countedAt = now();
  return () => {
    const time = now();
    // a clock that was set back takes nothing away
    const earned = (Math.max(0, time - countedAt) / SECOND) * MESSAGES_PER_SECOND;
    allowance = Math.min(MESSAGE_BURST, allowance + earned);
    countedAt = time;
    if (allowance < 1) return false;
    allowance--;
    return true;
  };
}
