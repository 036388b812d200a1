const PREFIX = "norvane:auto-open-resource:";
const opened = new Set<string>();

/** Whether somebody asks with the token for the first time in this window, reloads included. */
export function isFirstOpening(token: string): boolean {
  const key = PREFIX + token;
  if (opened.has(key)) return false;
  opened.add(key);
  try {
    if (sessionStorage.getItem(key)) return false;
    sessionStorage.setItem(key, "1");
  } catch {
    // a full storage only means that a reload opens it once more
  }
  return true;
}
