import { PERSIST_KEY_ALIASES, STORE_VERSION_KEEP_KEYS } from "#src/services/persist.ts";
import { createLogger } from "#src/services/log.ts";

const log = createLogger("StoreVersionGuard");
const VERSION_KEY = "__store_version";
const VERSION = "v3";

/** Clears local storage when stores have changed beyond what their migrations read, and keeps the user's own. */
export function guardStoreVersion(): void {
  try {
    const stored = localStorage.getItem(VERSION_KEY);
    if (stored === VERSION) return;
    log.info(`Version changed (${stored} → ${VERSION}), clearing localStorage...`);
    clearAllButKept();
  } catch (error) {
    log.error("Failed, proceeding without cleanup:", error);
  }
}

function clearAllButKept(): void {
  const kept = readKept();
  try {
    localStorage.clear();
  } catch (error) {
    log.error("localStorage.clear() failed:", error);
    throw error;
  }
  for (const [key, value] of kept) write(key, value);
  write(VERSION_KEY, VERSION);
  log.info("Cleanup completed");
}

function readKept(): [string, string][] {
  const keys = Array.from({ length: localStorage.length }, (_, index) => localStorage.key(index));
  return keys.flatMap((key) => {
    const value = key && isKept(key) ? read(key) : null;
    return key && value ? [[key, value]] : [];
  });
}

function isKept(key: string): boolean {
  const name = PERSIST_KEY_ALIASES[key] ?? key;
  return STORE_VERSION_KEEP_KEYS.some((kept) => name === kept || name.startsWith(`${kept}:`));
}

function read(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

function write(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // storage is full or refused: the rest may still fit
  }
}
