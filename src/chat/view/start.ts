import { registerSubagentTabs } from "./subagents/registerSubagentTabs.ts";

/** Called once, when the window starts. */
export function start(): void {
  registerSubagentTabs();
}
