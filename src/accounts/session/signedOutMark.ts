import type { LogoutReason } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { PERSIST_KEYS } from "#src/services/persist.ts";

const log = createLogger("Auth");

/**
 * Stands from the beginning of a sign-out until the stored credentials are gone for certain. A window that starts
 * meanwhile, or after a crash in between, must not sign the user in again, and goes on as the sign-out began.
 */
export const signedOutMark = {
  isSet: () => localStorage.getItem(PERSIST_KEYS.signedOut) !== null,
  reason: () => localStorage.getItem(PERSIST_KEYS.signedOut) as LogoutReason | null,
  set(reason: LogoutReason) {
    try {
      localStorage.setItem(PERSIST_KEYS.signedOut, reason);
    } catch (error) {
      log.warn("no room for the mark of a sign-out under way:", error);
    }
  },
  remove: () => localStorage.removeItem(PERSIST_KEYS.signedOut),
};
