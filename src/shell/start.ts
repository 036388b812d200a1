import { followUiSettings } from "./uiSettingsSync.ts";

/** Once a window. */
export function start(): void {
  followUiSettings();
}
