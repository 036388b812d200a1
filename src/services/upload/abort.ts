/*
 * Lets upload steps end early on an abort signal, by a check between steps or during a wait. Only
 * the waiting ends; the work itself runs on.
 */
import { UploadCancelledError } from "./errors.ts";

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new UploadCancelledError();
}

/** The promise's result, or `UploadCancelledError` as soon as the signal is aborted. */
export async function untilAborted<Result>(
  work: Promise<Result>,
  signal: AbortSignal | undefined,
): Promise<Result> {
  if (!signal) return work;
  let stopListening = () => {};
  const aborted = new Promise<never>((_, reject) => {
    const cancel = () => reject(new UploadCancelledError());
    // A signal that is already aborted fires no further event, so a listener would wait in vain.
    if (signal.aborted) return cancel();
    signal.addEventListener("abort", cancel);
    stopListening = () => signal.removeEventListener("abort", cancel);
  });
  try {
    return await Promise.race([work, aborted]);
  } finally {
    stopListening();
  }
}
