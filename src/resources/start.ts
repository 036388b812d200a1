import { onResourceEvent } from "#src/spaces/resourceEvents.ts";
import { registerSites } from "./sites/registerSites.ts";
import { followInTabs } from "./tabs/followInTabs.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  onResourceEvent(null, followInTabs);
  registerSites();
}
