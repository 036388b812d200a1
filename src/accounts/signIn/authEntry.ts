export type AuthMode = "login" | "register" | "forgot-password";

/** Below a key that survives a change of the store version: nobody is a newcomer twice. */
const ENTRY_SEEN_KEY = "norvane:onboarding:auth-entry-seen";

/** Whoever starts Norvane for the first time on this machine most likely has no account yet. */
export function resolveInitialAuthEntry(storage: Storage | undefined): "login" | "register" {
  if (!storage || storage.getItem(ENTRY_SEEN_KEY) === "1") return "login";
  storage.setItem(ENTRY_SEEN_KEY, "1");
  return "register";
}
