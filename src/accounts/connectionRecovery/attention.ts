import type { Unsubscribe } from "#protocol/host/envelope.ts";

const listeners = new Set<() => void>();

/**
 * Told when somebody looks at the window again, or the network has come back and stayed: what is on the screen may
 * be old by now.
 */
export function onAttention(listener: () => void): Unsubscribe {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function announceAttention(): void {
  for (const listener of listeners) listener();
}
