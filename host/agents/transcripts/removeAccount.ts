import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { CODE_ROOT } from "../codeRoots.ts";
import { removeUnchangedSkills } from "../../skills/localSkills.ts";
import { FILE_HISTORY } from "../fileHistory/steps.ts";
import { UNSENT } from "./record.ts";

/** Files that this computer alone has: where a conversation's agent works, and what it has changed there. */
const ONLY_HERE = [CODE_ROOT, FILE_HISTORY];

/**
 * Removes what is kept of an account in an organisation. What the backend lacks stays for its owner, in private files:
 * it is the only copy. So do whole conversations until the backend has everything of them, and skills that were changed.
 * Answers how many files went.
 */
export async function removeAccount(folder: string): Promise<number> {
  const before = await countFiles(folder);
  const [sessions, skills] = [join(folder, "sessions"), join(folder, "skills")];
  for (const name of await namesIn(sessions)) await removeSession(join(sessions, name));
  await removeUnchangedSkills(skills);
  for (const path of (await namesIn(folder)).map((name) => join(folder, name)))
    if ((path !== sessions && path !== skills) || (await namesIn(path)).length === 0) await remove(path);
  if ((await namesIn(folder)).length === 0) await remove(folder);
  return before - (await countFiles(folder));
}

async function removeSession(folder: string): Promise<void> {
  const names = await namesIn(folder);
  if (names.includes(UNSENT)) return;
  const going = names.filter((name) => !ONLY_HERE.includes(name));
  if (going.length === names.length) await remove(folder);
  else for (const name of going) await remove(join(folder, name));
}

const remove = (path: string) => rm(path, { recursive: true, force: true });
const namesIn = (folder: string) => readdir(folder).catch(() => new Array<string>());

async function countFiles(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isFile()).length;
}
