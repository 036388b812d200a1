/** How somebody likes their libraries, for all of them and after the next start. */

export function readChoice(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function keepChoice(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // a full storage only means that the next start has forgotten it
  }
}
