/**
 * Keys by which the browser opens a window of its own: new windows and tabs, history, downloads, bookmarks, source,
 * settings. Such a window has nothing to do with Norvane and keeps it running.
 */
const OPENS_WINDOW = /^(shift\+)?[nthjou]$|^shift\+delete$/;

/** Takes these keys from the browser, after the page had its chance to use them. */
export function keepBrowserWindowsShut(window: Window, platform: string) {
  window.addEventListener(
    "keydown",
    (event) => {
      const isCommand = platform === "darwin" ? event.metaKey : event.ctrlKey;
      const key = (event.shiftKey ? "shift+" : "") + event.key?.toLowerCase();
      if (event.key !== "F1" && !(isCommand && OPENS_WINDOW.test(key))) return;
      // Added during the event, this listener comes after all others of the window: those leave alone what was
      // prevented already.
      window.addEventListener("keydown", () => event.preventDefault(), { once: true });
    },
    { capture: true },
  );
}
