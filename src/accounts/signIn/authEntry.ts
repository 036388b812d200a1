export type AuthMode = "login" | "register" | "forgot-password";

/**
 * The key under which it is kept that somebody has been here: it survives a change of the store version, as nobody is a
 * newcomer twice.
 */
const ENTRY_SEEN_KEY = "norvane:onboarding:auth-entry-seen";

/** Whoever starts Norvane for the first time on this machine most likely has no account yet. */
export function resolveInitialAuthEntry(storage: Storage | undefined): "login" | "register" {
  if (!storage || storage.getItem(ENTRY_SEEN_KEY) === "1") return "login";
  storage.setItem(ENTRY_SEEN_KEY, "1");
  return "register";
}
