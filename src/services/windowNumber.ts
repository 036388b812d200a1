import { keepInWindow, readFromWindow } from "./windowMemory.ts";

/**
 * Windows that are open side by side have numbers, by which each keeps for itself what was begun there. The only one is
 * the first, and after a reload each has the number that it had.
 */
let own = 1;

export const windowNumber = (): number => own;

const KEPT = "number";
const LOCK = "norvane:window-number:";
/** How long to wait for a number: a page that is reloaded may hold its lock a moment longer. */
const PATIENCE_MS = 500;

/** Called once, before anything asks for the number. */
export async function takeWindowNumber(): Promise<void> {
  if (!navigator.locks) return;
  const before = readFromWindow(KEPT);
  const isAgain = typeof before === "number" && (await hold(before, PATIENCE_MS));
  if (isAgain) own = before;
  else while (!(await hold(own))) own++;
  keepInWindow(KEPT, own);
}

/** The numbers of all windows that are open. */
export async function openWindowNumbers(): Promise<Set<number>> {
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  const names = held.flatMap(({ name }) => (name?.startsWith(LOCK) ? [name.slice(LOCK.length)] : []));
  return new Set([own, ...names.map(Number)]);
}

/** Holds a number until the window ends, however it does. False where another one has it. */
function hold(number: number, patience = 0): Promise<boolean> {
  const options = patience ? { signal: AbortSignal.timeout(patience) } : { ifAvailable: true };
  return new Promise((resolve) => {
    navigator.locks
      .request(LOCK + number, options, (lock) => {
        resolve(lock !== null);
        return lock ? new Promise<never>(() => {}) : undefined;
      })
      .catch(() => resolve(false));
  });
}
