const DRAFTS = "norvane:drafts:";

/** Everything that people wrote in this window's storage and have not sent or saved, by key. */
export function collectDrafts(): Record<string, string> {
  const keys = Array.from({ length: localStorage.length }, (_, index) => localStorage.key(index) ?? "");
  const drafts = keys.filter((key) => key.startsWith(DRAFTS));
  return Object.fromEntries(drafts.map((key) => [key, localStorage.getItem(key) ?? ""]));
}
