import { existsSync } from "node:fs";
import { link, mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import { join, relative } from "node:path";
import { errorCode } from "../core/failure.ts";
import { BUILD_MARK, MAY_NOT_WRITE } from "./buildPages.ts";

const ROOT = join(import.meta.dirname, "../..");
/** How many builds are kept, as windows may be open with them. */
const KEPT_BUILDS = 5;

/**
 * The built pages in a folder that stays as it is. Windows load their parts when somebody needs them, while a
 * demonstration, a test or another start may long have built new pages in the place of theirs. Links take neither time
 * nor room.
 */
export async function keepPages(root = ROOT): Promise<string> {
  const built = join(root, "dist");
  const kept = join(root, ".cache/builds");
  try {
    const { mtimeMs } = await stat(join(built, BUILD_MARK));
    const own = join(kept, String(Math.round(mtimeMs)));
    if (existsSync(own)) return own;
    await linkAll(built, `${own}.${process.pid}`);
    await rename(`${own}.${process.pid}`, own);
    await dropOldest(kept);
    return own;
  } catch (error) {
    // installed by another user of this computer: where nothing can be written, nobody builds either
    if (!MAY_NOT_WRITE.has(errorCode(error) ?? ""))
      console.warn("[start] the pages are shown from where they were built:", error);
    return built;
  }
}

async function linkAll(from: string, to: string): Promise<void> {
  const entries = await readdir(from, { recursive: true, withFileTypes: true });
  const steps = entries.map((entry) => ({ entry, path: join(relative(from, entry.parentPath), entry.name) }));
  await rm(to, { recursive: true, force: true });
  await mkdir(to, { recursive: true });
  for (const { entry, path } of steps)
    if (entry.isDirectory()) await mkdir(join(to, path), { recursive: true });
  await Promise.all(steps.map(({ entry, path }) => entry.isFile() && link(join(from, path), join(to, path))));
}

async function dropOldest(kept: string): Promise<void> {
  const builds = (await readdir(kept)).sort((one, other) => parseInt(other) - parseInt(one));
  for (const old of builds.slice(KEPT_BUILDS)) await rm(join(kept, old), { recursive: true, force: true });
}
