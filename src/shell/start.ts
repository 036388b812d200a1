import { guardExit } from "./exitGuard.ts";
import { installExitGuardListener } from "./exitGuardListener.ts";
import { leaveFieldAtClosing } from "./leaveField.ts";
import { followUiSettings } from "./uiSettingsSync.ts";
import { followUpdates } from "./useUpdateStore.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  followUiSettings();
  leaveFieldAtClosing();
  guardExit();
  installExitGuardListener();
  followUpdates();
}
