import { guardExit } from "./exitGuard.ts";
import { followUiSettings } from "./uiSettingsSync.ts";

/** Called once, when the window starts. */
export function start(): void {
  followUiSettings();
  guardExit();
}
