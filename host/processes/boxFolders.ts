import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { join, sep } from "node:path";
import { messageOf } from "../core/failure.ts";
import { safeName } from "../core/safeName.ts";
import { send } from "./descendants.ts";

/**
 * The home and the /tmp of boxed commands. Each conversation has its own as long as it is open: what one leaves there,
 * no other one runs.
 */
export function createBoxFolders(folder: string) {
  const current = randomUUID();
  const report = (error: unknown) => console.error("[agents] a box can't be tidied up:", messageOf(error));
  void removeOthers().catch(report);
  const folderOf = (sessionId: string) => join(folder, current, safeName(sessionId));

  return {
    async open(sessionId: string): Promise<string> {
      const own = folderOf(sessionId);
      for (const name of ["home", "tmp"]) await mkdir(join(own, name), { recursive: true, mode: 0o700 });
      return own;
    },
    end: (sessionId: string) => removeWhole(folderOf(sessionId)).catch(report),
  };

  /** Removes the folders of a start that had no time for it. */
  async function removeOthers() {
    const names = await readdir(folder).catch(() => []);
    const others = names.filter((name) => name !== current).map((name) => join(folder, name));
    if (others.length > 0) await endBoxesIn(others);
    await Promise.all(others.map(removeWhole));
  }
}

/**
 * Ends boxes that outlived their host: one that died in the very moment in which they began took no leave of them, and
 * they would stand still for ever.
 */
async function endBoxesIn(folders: readonly string[]) {
  for (const pid of (await readdir("/proc").catch(() => [])).filter((name) => /^\d+$/.test(name))) {
    const words = await readFile(join("/proc", pid, "cmdline"), "utf8").catch(() => "");
    const isBox = words.includes("\0--die-with-parent\0");
    if (isBox && folders.some((folder) => words.includes(folder + sep))) send(Number(pid), "SIGKILL");
  }
}

/** Some programs close folders against writing, as go does with its modules: these can't be emptied as they are. */
async function removeWhole(folder: string) {
  const remove = () => rm(folder, { recursive: true, force: true });
  await remove().catch(async () => {
    await new Promise((resolve) => execFile("chmod", ["-R", "u+rwX", folder], resolve));
    await remove();
  });
}
