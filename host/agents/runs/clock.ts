let last = 0;

/**
 * A number above all former ones, also those of an earlier start of the host: microseconds since 1970, or one more
 * than the last. Windows order blocks by it, and drop what isn't newer than what they know.
 */
export function nextNumber(): number {
  last = Math.max(last + 1, Date.now() * 1000);
  return last;
}
