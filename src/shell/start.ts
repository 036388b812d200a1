import { guardExit } from "./exitGuard.ts";
import { followUiSettings } from "./uiSettingsSync.ts";

/** Once a window. */
export function start(): void {
  followUiSettings();
  guardExit();
}
