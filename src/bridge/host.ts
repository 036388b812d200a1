import type { MaybeNorvane, RawChannels } from "#protocol/host/bridge.ts";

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
