import { PAGE_KEY } from "#protocol/host/messages.ts";

/**
 * What this page shows the host beside its cookie. The address that opened the browser's first page brought it; later
 * pages find it in local storage. Read at each use: another window may have brought a newer one.
 */
export function takePageKey(window: Window): () => string {
  const { hash, pathname, search } = window.location;
  const given = hash.startsWith(`#${PAGE_KEY.IN_ADDRESS}`)
    ? hash.slice(PAGE_KEY.IN_ADDRESS.length + 1)
    : null;
  let known = given ?? read() ?? "";
  if (given) {
    window.history.replaceState(window.history.state, "", pathname + search);
    write(given);
  }
  // somebody may have wiped the storage meanwhile
  window.addEventListener("pagehide", () => read() ?? write(known));
  return () => (known = read() ?? known);

  function read(): string | null {
    try {
      return window.localStorage.getItem(PAGE_KEY.STORED);
    } catch {
      return null;
    }
  }

  function write(key: string) {
    try {
      window.localStorage.setItem(PAGE_KEY.STORED, key);
    } catch {
      // this page knows it all the same
    }
  }
}
