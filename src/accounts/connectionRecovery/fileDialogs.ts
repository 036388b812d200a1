import { FILE_DIALOG_RETURN_MS } from "./constants.ts";

/** Knows when the user comes back from the system's own file dialog, which hides the page on some systems. */
export function followFileDialogs() {
  let isOpen = false;
  let closedAt = -Infinity;

  const onClick = ({ target }: Event) => {
    if (target instanceof HTMLInputElement && target.type === "file") isOpen = true;
  };
  const onBack = () => {
    if (!isOpen || document.visibilityState !== "visible") return;
    isOpen = false;
    closedAt = performance.now();
  };
  document.addEventListener("click", onClick, true);
  document.addEventListener("visibilitychange", onBack);
  window.addEventListener("focus", onBack);
  return {
    /** How long the return still takes; 0 when there is none. */
    returnMs: () => Math.max(0, closedAt + FILE_DIALOG_RETURN_MS - performance.now()),
    end() {
      document.removeEventListener("click", onClick, true);
      document.removeEventListener("visibilitychange", onBack);
      window.removeEventListener("focus", onBack);
    },
  };
}
