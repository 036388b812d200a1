import { existsSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { removeFolder } from "../../core/files.ts";
import { UNSENT } from "./record.ts";

/**
 * Removes what is kept of an account in an organisation. Conversations that the backend lacks something of stay for
 * their owner, in private files, until it has everything: they are the only copy. Answers how many files went.
 */
export async function removeAccount(folder: string): Promise<number> {
  const sessions = join(folder, "sessions");
  const names = await readdir(sessions).catch(() => new Array<string>());
  const sent = names.filter((name) => !existsSync(join(sessions, name, UNSENT)));
  if (sent.length === names.length) return removeFolder(folder);

  const before = await countFiles(folder);
  const others = (await readdir(folder))
    .filter((name) => name !== "sessions")
    .map((name) => join(folder, name));
  for (const place of [...others, ...sent.map((name) => join(sessions, name))])
    await rm(place, { recursive: true, force: true });
  return before - (await countFiles(folder));
}

async function countFiles(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).length;
}
