import { registerFolderTabs } from "./folderTabs.ts";

/** Once a window. */
export function start(): void {
  registerFolderTabs();
}
