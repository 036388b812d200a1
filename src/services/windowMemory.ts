import { registerResetAction } from "./resets.ts";

const PREFIX = "norvane:window:";

/**
 * Keeps what one window alone remembers over a reload. Where a new window shall begin at the place where somebody was
 * last, that is kept in local storage as well.
 */
export function keepInWindow(name: string, value: unknown): void {
  try {
    sessionStorage.setItem(PREFIX + name, JSON.stringify(value));
  } catch {
    // a full storage only means that a reload leads to the last place of all windows
  }
}

/** What this window remembers under a name; undefined in a new one. */
export function readFromWindow(name: string): unknown {
  try {
    const kept = sessionStorage.getItem(PREFIX + name);
    return kept ? (JSON.parse(kept) as unknown) : undefined;
  } catch {
    return undefined;
  }
}

/** What was kept below one place is found below another one from now on. */
export function moveInWindow(from: string, to: string): void {
  for (const key of Object.keys(sessionStorage)) {
    if (!key.startsWith(PREFIX + from)) continue;
    keepInWindow(to + key.slice(PREFIX.length + from.length), readFromWindow(key.slice(PREFIX.length)));
    sessionStorage.removeItem(key);
  }
}

// half-written words are among it: only who didn't leave by themselves finds them again
registerResetAction("window-memory", "reset", (reason) => {
  if (reason === "token_refresh_failed") return;
  for (const key of Object.keys(sessionStorage)) if (key.startsWith(PREFIX)) sessionStorage.removeItem(key);
});
