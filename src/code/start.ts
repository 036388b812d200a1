import { registerFolderTabs } from "./folderTabs.ts";

/** Called once, when the window starts. */
export function start(): void {
  registerFolderTabs();
}
