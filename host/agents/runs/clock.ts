/** Microseconds since 1970, or one more than the last: each number is above all former ones. */
export function createNumbers(): () => number {
  let last = 0;
  return () => (last = Math.max(last + 1, Date.now() * 1000));
}

/**
 * The next number for what windows are told: above all former ones, also those of an earlier start of the host. Windows
 * drop what isn't newer than what they know. It is no time: a clock that was ahead for a moment leaves its mark for
 * good.
 */
export const nextNumber = createNumbers();
