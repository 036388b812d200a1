import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdir, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { messageOf } from "../core/failure.ts";
import { safeName } from "../core/safeName.ts";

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
    await Promise.all(
      names.filter((name) => name !== current).map((name) => removeWhole(join(folder, name))),
    );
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
