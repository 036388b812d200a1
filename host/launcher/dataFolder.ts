import { accessSync, constants, mkdirSync, readdirSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { errorCode } from "../core/failure.ts";

/** Where this installation keeps everything: as set, else where the system wants an application's data. */
export function dataFolder(environment: NodeJS.ProcessEnv): string {
  if (environment.NORVANE_DATA_DIR) return resolve(environment.NORVANE_DATA_DIR);
  if (process.platform === "win32") {
    return join(environment.LOCALAPPDATA ?? join(homedir(), "AppData", "Local"), "Norvane");
  }
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support", "Norvane");
  return join(environment.XDG_DATA_HOME || join(homedir(), ".local", "share"), "norvane");
}

/** Makes the folder when it is missing, and says so in words when somebody else's rights are in the way. */
export function makeDataFolder(folder: string) {
  let tried = folder;
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // what is in it may belong to another user, as after a start with sudo
    for (tried of [folder, ...readdirSync(folder).map((name) => join(folder, name))])
      accessSync(tried, constants.R_OK | constants.W_OK);
  } catch (error) {
    throw new Error(
      `Norvane can't write to ${tried} (${errorCode(error)}). ` +
        "Change its rights, or choose another data folder with NORVANE_DATA_DIR.",
      { cause: error },
    );
  }
}
