import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

const USUAL_NAMES = { desktop: "Desktop", documents: "Documents", downloads: "Downloads" };

type UserFolder = keyof typeof USUAL_NAMES;

/** The user's own folder of that kind; Linux names them in the user's language, in a file of its own. */
export function userFolder(kind: UserFolder | "home"): string {
  if (kind === "home") return homedir();
  return (process.platform === "linux" && readLinuxFolder(kind)) || join(homedir(), USUAL_NAMES[kind]);
}

function readLinuxFolder(kind: UserFolder): string | undefined {
  const config = process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
  const variable = kind === "downloads" ? "DOWNLOAD" : kind.toUpperCase();
  try {
    const lines = readFileSync(join(config, "user-dirs.dirs"), "utf8");
    const value = new RegExp(`^XDG_${variable}_DIR="(.+)"`, "m").exec(lines)?.[1];
    return value?.replace("$HOME", homedir());
  } catch {
    return undefined;
  }
}
