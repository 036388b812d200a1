import { createHash } from "node:crypto";
import { lstat, readdir, readFile } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import type { RepositoryProgram } from "#protocol/host/git.ts";
import { isInside, readJson, writePrivately } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import { safeName } from "../core/safeName.ts";
import type { Repository } from "./locate.ts";
import { HOOKS_OF_ACTIONS, isOfRepository, type Setting } from "./settings.ts";

/** What git would run for a repository because the repository says so. */
export interface Programs {
  list: RepositoryProgram[];
  /** A mark of exactly these programs, in this repository. */
  key: string;
  /**
   * Whether the programs are only hooks, without which git does the same; without filters it would store other bytes.
   */
  areOnlyHooks: boolean;
}

/** Settings of a repository that name programs, or lead the person's sign-ins through other hands. */
const NAMES_PROGRAMS =
  /^(filter\..+\.(clean|smudge|process)|hook\..+\.command|core\.(sshcommand|gitproxy|askpass)|remote\..+\.(uploadpack|proxy|vcs)|(http|credential|url)\..+)$/s;
const HARMLESS = /^(http\.(postbuffer|version|useragent|lowspeed(limit|time))|credential\.(.+\.)?username)$/s;
const IS_HOOK = /^hook\./;
const MAX_READ_BYTES = 1024 * 1024;

/** `hooksFolder` is where git looks for them. */
export async function findPrograms(
  repository: Repository,
  settings: readonly Setting[],
  hooksFolder: string,
): Promise<Programs> {
  const named = settings.filter(
    (setting) => isOfRepository(setting) && NAMES_PROGRAMS.test(setting.key) && !HARMLESS.test(setting.key),
  );
  const hooksSetting = settings.findLast(({ key }) => key === "core.hookspath");
  const areHooksOwn = !hooksSetting || isOfRepository(hooksSetting);
  const hooks = areHooksOwn ? await readHooks(hooksFolder) : [];
  const list = [
    ...hooks.map(({ path, text }) => ({ what: basename(path), command: text })),
    ...named.map(({ key, value }) => ({ what: key, command: value })),
  ];
  const commands = list.map(({ command }) => command);
  const files = await readNamedFiles(repository, commands, hooks.length > 0 ? hooksFolder : null);
  const hash = createHash("sha256").update(JSON.stringify([repository.history, list, files]));
  return {
    list,
    key: hash.digest("hex"),
    areOnlyHooks: named.every(({ key }) => IS_HOOK.test(key)),
  };
}

interface ReadFile {
  path: string;
  text: string;
}

async function readHooks(folder: string): Promise<ReadFile[]> {
  const found = await Promise.all(HOOKS_OF_ACTIONS.map((name) => readSmall(join(folder, name))));
  return found.filter((hook) => hook !== null);
}

/**
 * Agents can't change hooks and settings, but the scripts in the working tree that these start. The person's word holds
 * only as long as those stay the same, and no further one comes to them.
 */
async function readNamedFiles(
  { top }: Repository,
  commands: readonly string[],
  hooksFolder: string | null,
): Promise<ReadFile[]> {
  const read = async (paths: string[]) => {
    const inside = [...new Set(paths)].filter((path) => isInside(top, path)).toSorted();
    return (await Promise.all(inside.map(readSmall))).filter((file) => file !== null);
  };
  const text = commands.join("\n");
  const started = [...text.matchAll(STARTS_SCRIPT)].map(([, script = ""]) => resolve(top, script));
  const named = (text.match(/[\w.@+/\\-]+/g) ?? []).map((word) => resolve(top, word));
  // such as ".husky/_", whose files start those beside it
  const isInTree = hooksFolder && isInside(top, hooksFolder) && !isInside(join(top, ".git"), hooksFolder);
  const folders = isInTree ? [hooksFolder, dirname(hooksFolder)].filter((folder) => folder !== top) : [];
  const beside = await Promise.all(
    folders.map(async (folder) => (await readdir(folder)).map((name) => join(folder, name))),
  );
  // others may be what the programs write
  const scripts = (await read(named)).filter((file) => SCRIPT.test(file.path) || file.text.startsWith("#!"));
  return [...(await read([...started, ...beside.flat()])), ...scripts];
}

const STARTS_SCRIPT =
  /(?:^|[\s;&|(!])(?:\.|source|exec|\w*sh|node|python[\d.]*|ruby|perl|php)\s+["']?([\w.@+/\\-]+)/gm;
const SCRIPT = /\.(\w*sh|[cm]?[jt]s|py|rb|pl|php|lua|ps1|bat|cmd|exe)$/i;

async function readSmall(path: string): Promise<ReadFile | null> {
  const found = await lstat(path).catch(() => null);
  if (!found || found.isDirectory()) return null;
  // what is too large to be compared is told apart by its date
  if (!found.isFile() || found.size > MAX_READ_BYTES) return { path, text: `${found.size} ${found.mtimeMs}` };
  return { path, text: await readFile(path, "utf8") };
}

/** What people answered about the programs of repositories, by account. */
export function createProgramAnswers(accounts: string) {
  const enqueue = createQueues();
  const fileOf = (accountId: string) => join(accounts, safeName(accountId), "repository-programs.json");
  const read = async (file: string) => (await readJson<Record<string, boolean>>(file)) ?? {};
  return {
    /** What the person answered about these programs; nothing when nobody has yet. */
    find: async (accountId: string, { list, key }: Programs): Promise<boolean | undefined> =>
      list.length === 0 || (await read(fileOf(accountId)))[key],
    remember(accountId: string, { key }: Programs, isAllowed: boolean) {
      const file = fileOf(accountId);
      return enqueue(file, async () => writePrivately(file, { ...(await read(file)), [key]: isAllowed }));
    },
  };
}

export type ProgramAnswers = ReturnType<typeof createProgramAnswers>;
