import { createHash } from "node:crypto";
import { lstat, mkdir, readdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { readInside } from "../files/inside.ts";
import { readHarmless } from "./harmless.ts";

/** What lies beside the settings and hooks, where git looks for all of these. */
const SHARED = ["objects", "refs", "logs", "packed-refs", "reftable", "info", "shallow"];

/**
 * The environment in which git reads the history of a working tree, and nothing else that its repository says: in the
 * place of settings and hooks stand those that name no program. They lie below `folder`, which is Norvane's. Nothing for
 * a repository that would lead git elsewhere.
 */
export async function historyAlone(top: string, folder: string): Promise<Record<string, string> | null> {
  const git = join(top, ".git");
  if (!(await lstat(git)).isDirectory() || (await leadsElsewhere(git))) return null;
  const common = join(folder, createHash("sha256").update(git).digest("hex").slice(0, 16));
  await mkdir(common, { recursive: true });
  for (const name of SHARED) await symlink(join(git, name), join(common, name)).catch(() => undefined);
  const { text } = await readHarmless(await readInside(top, join(git, "config")).catch(() => ""));
  await writeFile(join(common, "config"), text);
  return {
    GIT_DIR: git,
    GIT_COMMON_DIR: common,
    GIT_WORK_TREE: top,
    GIT_OPTIONAL_LOCKS: "0",
    GIT_NO_LAZY_FETCH: "1",
  };
}

/** Git shows what stands in some of its files, such as the next steps of a rebase: as links these could be any file. */
async function leadsElsewhere(git: string): Promise<boolean> {
  const isOdd = async (folder: string): Promise<boolean> => {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      if (entry.isSymbolicLink() || (folder === git && entry.name === "commondir")) return true;
      // what lies there is found by the sum of its contents
      const isObjects = folder === git && entry.name === "objects";
      if (entry.isDirectory() && !isObjects && (await isOdd(join(folder, entry.name)))) return true;
    }
    return false;
  };
  return isOdd(git);
}
