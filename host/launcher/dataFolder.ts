import { homedir } from "node:os";
import { join, resolve } from "node:path";

/** Where this installation keeps everything: as set, else where the system wants an application's data. */
export function dataFolder(environment: NodeJS.ProcessEnv): string {
  if (environment.NORVANE_DATA_DIR) return resolve(environment.NORVANE_DATA_DIR);
  if (process.platform === "win32") {
    return join(environment.LOCALAPPDATA ?? join(homedir(), "AppData", "Local"), "Norvane");
  }
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support", "Norvane");
  return join(environment.XDG_DATA_HOME || join(homedir(), ".local", "share"), "norvane");
}
