const PREFIX = "norvane:window:";

/**
 * What one window alone remembers over a reload. Whoever keeps a place here keeps it in local storage as well: there a
 * new window begins, at the place where somebody was last.
 */
export function keepInWindow(name: string, value: unknown): void {
  try {
    sessionStorage.setItem(PREFIX + name, JSON.stringify(value));
  } catch {
    // a full storage only means that a reload leads to the last place of all windows
  }
}

/** Undefined in a new window. */
export function readFromWindow(name: string): unknown {
  try {
    return JSON.parse(sessionStorage.getItem(PREFIX + name) ?? "") as unknown;
  } catch {
    return undefined;
  }
}
