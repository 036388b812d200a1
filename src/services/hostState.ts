import { onHostBack } from "#src/bridge/host.ts";
import { createLogger } from "./log.ts";

const RETRY_MS = 5_000;

const log = createLogger("HostState");

/**
 * Keeps the host informed of one thing, such as the space that is open: the same is not told twice, a push that
 * failed is tried again, and a host that comes back hears everything anew.
 */
export function createHostState<Value>(name: string, push: (value: Value) => Promise<unknown> | undefined) {
  let wanted: { value: Value; text: string } | undefined;
  /** What the host has taken. */
  let known: string | undefined;
  let isPushing = false;
  let retry: ReturnType<typeof setTimeout> | undefined;

  onHostBack(() => {
    known = undefined;
    void sync();
  });

  /**
   * Tells the host, one push at a time; whatever changes meanwhile follows it, so that the host ends with the latest.
   */
  async function sync(): Promise<void> {
    if (isPushing) return;
    isPushing = true;
    clearTimeout(retry);
    for (;;) {
      const next = wanted;
      if (!next || next.text === known) break;
      try {
        await push(next.value);
        known = next.text;
      } catch (error) {
        log.warn(`the host did not take "${name}", trying again:`, error);
        retry = setTimeout(() => void sync(), RETRY_MS);
        break;
      }
    }
    isPushing = false;
  }

  return {
    tell(value: Value): void {
      wanted = { value, text: JSON.stringify(value) };
      void sync();
    },
    /** Nothing is told until the next value, which counts as a new one. */
    forget(): void {
      wanted = known = undefined;
      clearTimeout(retry);
    },
  };
}
