import { EXIT_LIMIT_MS } from "./constants.ts";
import { settleUnsavedWork } from "./dirtyExitConfirm.ts";
import { listUnsavedResources } from "./unsavedResources.ts";

let isDiscarded = false;

/** Whether unsaved work holds the window back: whoever else does waits for their turn. */
export const isHeldByUnsavedWork = () => !isDiscarded && listUnsavedResources().length > 0;

/**
 * Holds back a window that closes over unsaved work. The browser asks first, in its own words; whoever stays then sees
 * what is unsaved, and can save it and go.
 */
export function guardExit(): () => void {
  const settle = async () => {
    const choice = await settleUnsavedWork({ resources: listUnsavedResources(), reason: "window-close" });
    if (choice === "cancel") return;
    isDiscarded = choice === "discard";
    window.close();
    // still here: what is written from now on counts again
    setTimeout(() => (isDiscarded = false), EXIT_LIMIT_MS);
  };
  const hold = (event: BeforeUnloadEvent) => {
    if (!isHeldByUnsavedWork()) return;
    event.preventDefault();
    // runs once the browser's question is answered, and only in a window that stays
    setTimeout(() => void settle());
  };
  window.addEventListener("beforeunload", hold);
  return () => window.removeEventListener("beforeunload", hold);
}
