import { registerSubagentTabs } from "./subagents/registerSubagentTabs.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerSubagentTabs();
}
