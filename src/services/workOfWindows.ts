/**
 * What one window is doing, and others wait for: the browser tells them when it is over, also when that window has
 * crashed.
 */

const PREFIX = "norvane-work:";
/** How much later what a window has stored last reaches the others than that it is done. */
const STORED_MS = 300;

/** How to tell that the work of this id is over. */
const own = new Map<string, () => void>();

export function beginWork(id: string): void {
  endWork(id);
  const end = new Promise<void>((resolve) => own.set(id, resolve));
  void navigator.locks?.request(PREFIX + id, () => end);
}

export function endWork(id: string): void {
  own.get(id)?.();
  own.delete(id);
}

export async function isWorkUnderWay(id: string): Promise<boolean> {
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  return held.some(({ name }) => name === PREFIX + id);
}

/** Settles when no window works on this any more; at once when none does. */
export async function whenWorkIsOver(id: string): Promise<void> {
  await navigator.locks?.request(PREFIX + id, () => {});
  await new Promise((resolve) => setTimeout(resolve, STORED_MS));
}
