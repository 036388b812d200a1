import { guardExit } from "./exitGuard.ts";
import { installExitGuardListener } from "./exitGuardListener.ts";
import { followUiSettings } from "./uiSettingsSync.ts";
import { followUpdates } from "./useUpdateStore.ts";

/** Called once, when the window starts. */
export function start(): void {
  followUiSettings();
  guardExit();
  installExitGuardListener();
  followUpdates();
}
