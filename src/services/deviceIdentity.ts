import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "./log.ts";
import { PERSIST_KEYS } from "./persist.ts";

/**
 * What identifies this installation to the backend. The host owns it; a copy in local storage lets the first
 * requests of the next start carry it before the host has answered.
 */

const log = createLogger("DeviceIdentity");
let fingerprint: string | null = null;
let reading: Promise<void> | undefined;

/** Starts asking the host for the device's identity; nothing waits for it here. */
export function initDeviceIdentity(): void {
  fingerprint = readStored();
  whenDeviceIdentityReady().catch((error) => log.warn("not readable yet:", error));
}

/** Settles when the host has named this installation. After a failure the next call asks again. */
export function whenDeviceIdentityReady(): Promise<void> {
  reading ??= readFromHost().catch((error) => {
    reading = undefined;
    throw error;
  });
  return reading;
}

/** The mark of this device; nothing before the host has answered for the first time on this machine. */
export function getDeviceFingerprint(): string | null {
  return fingerprint;
}

async function readFromHost(): Promise<void> {
  const identity = await norvane()?.desktop?.getDeviceIdentity?.();
  if (!identity) return;
  fingerprint = identity.fingerprint;
  store(fingerprint);
}

function readStored(): string | null {
  try {
    return localStorage.getItem(PERSIST_KEYS.deviceFingerprint);
  } catch {
    return null;
  }
}

function store(value: string): void {
  try {
    localStorage.setItem(PERSIST_KEYS.deviceFingerprint, value);
  } catch {
    // the next start asks the host again
  }
}
