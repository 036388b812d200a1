import type { MaybeNorvane, RawChannels } from "#protocol/host/bridge.ts";
import type { HostBack } from "#protocol/host/desktop.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";

declare global {
  interface Window {
    Norvane?: MaybeNorvane;
    rawChannels?: RawChannels;
  }
}

/**
 * The bridge to the desktop host, or nothing when the page runs without one (a plain browser, a test).
 * Read at the moment of use: tests replace it, and a missing operation has a fallback at every caller.
 */
export function norvane(): MaybeNorvane | undefined {
  return globalThis.window?.Norvane;
}

export function rawChannels(): RawChannels | undefined {
  return globalThis.window?.rawChannels;
}

/** What the page asks now waits until the host is back, and fails when that takes long. */
export const isHostAway = (): boolean => norvane()?.system?.isHostHere?.() === false;

/**
 * Asks for what only reads: where the answer got lost with a host that restarts, it is asked again when that is back.
 */
export async function readThroughRestart<Result>(read: () => Promise<Result>): Promise<Result> {
  try {
    return await read();
  } catch (error) {
    if (isHostAway()) return read();
    throw error;
  }
}

/** Tells whoever has something that the host must know each time that this is back. */
export function onHostBack(listener: (back: HostBack) => void): Unsubscribe {
  return norvane()?.system?.onHostBack?.(listener) ?? (() => undefined);
}
