import { homedir, userInfo } from "node:os";
import { dirname, parse } from "node:path";
import { isInside, realPath } from "./files.ts";

/**
 * Too much hangs on these to be opened as a whole: the home folder and what lies above it, disks, the system and
 * Norvane's own data. One may work there, but nothing is written without a question.
 */
export async function neverCounts(folder: string, ownData: string): Promise<boolean> {
  const home = await realPath(homedir());
  const isDisk = parse(folder).root === folder || disks().includes(dirname(folder));
  return (
    isDisk ||
    isInside(folder, home) ||
    isInside(await realPath(ownData), folder) ||
    systemFolders().some((place) => isInside(place, folder))
  );
}

/** Where systems show further disks. */
function disks(): string[] {
  const { username } = userInfo();
  return ["/Volumes", "/mnt", "/media", `/media/${username}`, `/run/media/${username}`];
}

export function systemFolders(): string[] {
  if (process.platform === "win32") {
    const { SystemRoot, ProgramFiles, ProgramData, "ProgramFiles(x86)": older } = process.env;
    return [SystemRoot, ProgramFiles, ProgramData, older].filter((folder) => folder !== undefined);
  }
  const shared = ["/bin", "/boot", "/dev", "/etc", "/lib", "/lib64", "/proc", "/sbin", "/sys", "/usr"];
  return process.platform === "darwin" ? [...shared, "/Library", "/System", "/private/etc"] : shared;
}
