import { mkdir, readdir, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { messageOf } from "../core/failure.ts";
import { sizeOf } from "./checkpoints.ts";
import { OWN_INDEX } from "./contents.ts";
import { createGit } from "./git.ts";
import { tidyUnheld } from "./unheld.ts";

const DAY_MS = 24 * 60 * 60_000;
const PAUSE_MS = 7 * DAY_MS;
const MAX_BYTES = 20 * 1024 ** 3;
/** How old states get: shorter only where they need more room than they may have. */
const KEPT_DAYS = [90, 30, 7, 2];

const MARK = "tidied";

const AFTER_START_MS = 5 * 60_000;

/** Clears old states of files every week. Answers what ends that. */
export function tidyWeekly(root: string): () => void {
  const tidy = () =>
    void tidyCheckpoints(root).catch((error) =>
      console.error("[checkpoints] old states stay:", messageOf(error)),
    );
  const first = setTimeout(tidy, AFTER_START_MS).unref();
  const later = setInterval(tidy, DAY_MS).unref();
  return () => {
    clearTimeout(first);
    clearInterval(later);
  };
}

/**
 * Lets go of old states of all folders, once a week. Git keeps what a checkpoint names, and what is younger than the
 * oldest state that may go: so nobody has to wait for this.
 */
export async function tidyCheckpoints(root: string, maxBytes = MAX_BYTES, now = Date.now()): Promise<void> {
  const last = await stat(join(root, MARK)).catch(() => null);
  if (last && now - last.mtimeMs < PAUSE_MS) return;
  await mkdir(root, { recursive: true, mode: 0o700 });
  await writeFile(join(root, MARK), "");
  for (const days of KEPT_DAYS) {
    await letGoOldStates(root, days, now);
    if ((await sizeOf(root)) <= maxBytes) return;
  }
}

export async function letGoOldStates(root: string, days = KEPT_DAYS[0]!, now = Date.now()): Promise<void> {
  for (const repository of await repositoriesIn(root)) await letGo(repository, new Date(now - days * DAY_MS));
}

async function repositoriesIn(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(root, name));
}

async function letGo(repository: string, before: Date) {
  // left behind by a crash
  for (const index of await readdir(repository))
    if (index.startsWith(OWN_INDEX)) await removeOld(join(repository, index));
  const at = { repository, folder: repository, ownData: repository };
  const git = createGit(at);
  await git(["-c", "pack.threads=1", "gc", "--quiet", `--prune=${before.toISOString()}`]);
  await tidyUnheld(git, at);
}

async function removeOld(file: string) {
  const found = await stat(file).catch(() => null);
  if (found && Date.now() - found.mtimeMs > DAY_MS) await rm(file, { force: true });
}
