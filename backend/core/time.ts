export const SECOND = 1000;
export const MINUTE = 60 * SECOND;
export const HOUR = 60 * MINUTE;
export const DAY = 24 * HOUR;

/** Repeats `work`, without keeping the program alive for it. Returns the function that ends it. */
export function every(milliseconds: number, work: () => void): () => void {
  const timer = setInterval(work, milliseconds);
  timer.unref();
  return () => clearInterval(timer);
}

/** How times are stored and sent: texts that compare in order of time. */
export const isoTime = (time: number) => new Date(time).toISOString();
