/** Whether this page is the window that shows conversations alone. */
export function isDetachedIMWindow(): boolean {
  try {
    return new URLSearchParams(window.location.search).get("mode") === "im-detached";
  } catch {
    return false;
  }
}
