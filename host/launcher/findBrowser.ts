/*
 * Looks for a Chromium-based browser in the usual places of each system and answers the first path
 * that exists, or null. The order of the candidates is thus the order of preference.
 */
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";

const ON_PATH = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
];
const MAC_APPS = ["Google Chrome", "Chromium", "Microsoft Edge"];
const WINDOWS_PROGRAMS = [
  "Google\\Chrome\\Application\\chrome.exe",
  "Chromium\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
];

/** The browser that draws the windows: the one that is set, else Chromium, Chrome or Edge. */
export function findBrowser(environment: NodeJS.ProcessEnv): string | null {
  // Taken as it is, without a look whether the file exists.
  if (environment.NORVANE_BROWSER) return environment.NORVANE_BROWSER;
  return candidates(environment).find((path) => existsSync(path)) ?? null;
}

function candidates(environment: NodeJS.ProcessEnv): string[] {
  if (process.platform === "win32") {
    // Any of these variables may be unset; such a folder is skipped.
    const folders = [environment.ProgramFiles, environment["ProgramFiles(x86)"], environment.LOCALAPPDATA];
    return folders.flatMap((folder) => (folder ? WINDOWS_PROGRAMS.map((name) => join(folder, name)) : []));
  }
  if (process.platform === "darwin") {
    return ["/Applications", join(homedir(), "Applications")].flatMap((folder) =>
      MAC_APPS.map((name) => join(folder, `${name}.app/Contents/MacOS/${name}`)),
    );
  }
  // An empty entry would make `join` give a bare name, looked up in the current folder.
  const folders = (environment.PATH ?? "").split(delimiter).filter(Boolean);
  // The name counts before the folder: `chromium` in the last folder wins over `google-chrome` in
  // the first.
  return ON_PATH.flatMap((name) => folders.map((folder) => join(folder, name)));
}
