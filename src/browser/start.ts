import { norvane } from "#src/bridge/host.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { registerWebTabs } from "./pane/registerWebTabs.ts";
import { followSleepingPages } from "./pane/sleepingPages.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerWebTabs();
  followSleepingPages();
  // sign-ins that only this workspace had go with it
  registerResetAction("browser", "spaceGone", async (spaceId) => {
    await norvane()?.browserEnv?.delete?.({ spaceId });
  });
}
