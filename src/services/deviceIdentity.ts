import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "./log.ts";
import { PERSIST_KEYS, UNREADABLE_RECORDS } from "./persist.ts";

/**
 * What identifies this installation to the backend. The host owns it; a copy in local storage lets the first
 * requests of the next start carry it before the host has answered.
 */

const FINGERPRINT_KEY = "norvane-device-fingerprint";

/**
 * Local storage that survives a change of the store version: what people wrote, chose or would have to do
 * again. Each key stands for those below it as well ("norvane:drafts" for "norvane:drafts:" and an id).
 */
export const STORE_VERSION_KEEP_KEYS: readonly string[] = [
  PERSIST_KEYS.ui,
  PERSIST_KEYS.i18n,
  PERSIST_KEYS.organization,
  PERSIST_KEYS.signedOut,
  PERSIST_KEYS.sessionReadAccounts,
  PERSIST_KEYS.bookmarks,
  "norvane-agent-store",
  "norvane-agent-space-store",
  "norvane:onboarding",
  "norvane:drafts",
  UNREADABLE_RECORDS,
  FINGERPRINT_KEY,
];

/** Older names of kept keys, which a store still reads when its own key is empty. */
export const PERSIST_KEY_ALIASES: Readonly<Record<string, string>> = {
  "norvane-ui-store": PERSIST_KEYS.ui,
  "agent-bookmarks": PERSIST_KEYS.bookmarks,
};

const log = createLogger("DeviceIdentity");
let fingerprint: string | null = null;
let reading: Promise<void> | undefined;

/** Starts asking the host; nothing waits for it here. */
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

/** Nothing before the host has answered for the first time on this machine. */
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
    return localStorage.getItem(FINGERPRINT_KEY);
  } catch {
    return null;
  }
}

function store(value: string): void {
  try {
    localStorage.setItem(FINGERPRINT_KEY, value);
  } catch {
    // the next start asks the host again
  }
}
