import { type ApiFailure, rateLimited } from "./failure.ts";
import { SECOND } from "./time.ts";

/** Allows each key so many tries within the window that slides behind it; `refusal` says how long to wait. */
export function createLimiter(
  limit: number,
  windowLength: number,
  now: () => number,
  refusal: (seconds: number) => ApiFailure = rateLimited,
) {
  const tries = new Map<string, number[]>();
  // tries from the future were made before the clock was set back: nobody waits until it is there again
  const recent = (key: string) =>
    (tries.get(key) ?? []).filter((time) => time > now() - windowLength && time <= now());

  return {
    /** Counts one try; refuses with 429 when there were too many. */
    take(key: string) {
      forgetOld();
      const times = recent(key);
      const oldest = times[0];
      if (times.length >= limit && oldest !== undefined)
        throw refusal(Math.ceil((oldest + windowLength - now()) / SECOND));
      tries.set(key, [...times, now()]);
    },
    clear: (key: string) => void tries.delete(key),
  };

  function forgetOld() {
    if (tries.size < 1000) return;
    for (const key of tries.keys()) if (recent(key).length === 0) tries.delete(key);
  }
}
