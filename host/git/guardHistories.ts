import { lstatSync, statSync } from "node:fs";
import { lstat, readFile, readlink, rename, symlink } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { isInside } from "../core/files.ts";
import { listInside, readInside, removeInside, within, writeInside } from "../files/inside.ts";
import { findHistories, type GuardedFiles } from "../processes/guardedFiles.ts";
import { COMMON, foldersWithHooks, SETTINGS } from "../processes/histories.ts";
import { readHarmless, readSettings } from "./harmless.ts";
import { holdHistories } from "./holdHistories.ts";

const LOOK_MS = 500;

/**
 * For as long as a boxed command is at work. Behind it, repositories that came meanwhile have git run nothing: whoever
 * brought them, their settings that could name programs are comments now, and their hooks lie beside them under another
 * name. The answer says which ones had something.
 */
export async function guardHistories(
  folders: readonly string[],
  { histories, areAllFound }: Pick<GuardedFiles, "histories" | "areAllFound">,
): Promise<() => Promise<string[]>> {
  const rootOf = (place: string) => folders.find((folder) => isInside(folder, place) && folder !== place);
  const letGo = await holdHistories(folders, histories);
  // one that is moved keeps its number, and one that is put in its place has another
  const known = new Set(histories.map(numberOf));
  const watched = (await Promise.all(histories.map((git) => watch(rootOf(git), git)))).flat();
  const missingHooks = histories
    .filter((git) => basename(git) === ".git")
    .flatMap((git) => foldersWithHooks(dirname(git)))
    .filter((folder) => !lstatSync(folder, { throwIfNoEntry: false }));
  const looking = setInterval(() => void Promise.all(watched.map((look) => look())), LOOK_MS).unref();

  return async () => {
    clearInterval(looking);
    await letGo();
    const changed = await Promise.all(watched.map((look) => look()));
    const tamed = changed.filter((git) => git !== undefined);
    for (const folder of missingHooks) {
      const root = rootOf(folder);
      if (root && (await putAside(root, folder).catch(() => false))) tamed.push(folder);
    }
    // of many files nobody knows which ones are new
    const found = areAllFound ? await findHistories(folders) : [];
    const brought = found.filter((git) => !known.has(numberOf(git)) && statSync(git).isDirectory());
    const all = new Set([...known, ...brought.map(numberOf)]);
    for (const git of brought) {
      const root = rootOf(git);
      if (root && (await tame(root, git, all).catch(() => false))) tamed.push(git);
    }
    return [...new Set(tamed)];
  };
}

function numberOf(place: string): string {
  const found = statSync(place, { throwIfNoEntry: false });
  return found ? `${found.dev} ${found.ino}` : "";
}

/**
 * A seal holds a file, and not its name: once the person changes their settings, which replaces the file, a command that is
 * still at work could do so, too. And a link to hooks can't be sealed. Answers the repository if it had something that git
 * would run.
 */
async function watch(root: string | undefined, git: string): Promise<(() => Promise<string | undefined>)[]> {
  if (!root) return [];
  const [file, hooks] = [join(git, "config"), join(git, "hooks")];
  const before = await readFile(file).catch(() => null);
  const link = await readlink(hooks).catch(() => null);
  if (!before) return [];
  let number = numberOf(file);
  let isTamed = false;
  return [
    async () => {
      if (numberOf(file) !== number) {
        isTamed = (await tameSettings(root, file, before).catch(() => false)) || isTamed;
        number = numberOf(file);
      }
      if (link !== null && link !== (await readlink(hooks).catch(() => null))) {
        isTamed = (await putAside(root, hooks)) || isTamed;
        await within(root, hooks, (name) => symlink(link, name));
      }
      return isTamed ? git : undefined;
    },
  ];
}

async function tame(root: string, git: string, known: ReadonlySet<string>): Promise<boolean> {
  let isTamed = false;
  const common = await readInside(root, join(git, COMMON)).catch(() => null);
  if (common && !known.has(numberOf(resolve(git, String(common).trim())))) {
    await removeInside(root, join(git, COMMON));
    isTamed = true;
  }
  const hooks = join(git, "hooks");
  const entries = await listInside(root, hooks).catch(() => null);
  const areSamples = entries?.every(({ name }) => name.endsWith(".sample"));
  if (!areSamples && (await putAside(root, hooks))) isTamed = true;
  for (const name of SETTINGS) isTamed = (await tameSettings(root, join(git, name))) || isTamed;
  return isTamed;
}

/** Also of a link, which could lead anywhere. */
async function putAside(root: string, place: string): Promise<boolean> {
  if (!(await lstat(place).catch(() => null))) return false;
  await within(root, place, (name) => rename(name, `${name}-${Date.now()}`));
  return true;
}

/** A new tree of a repository, or one that fetches files when they are needed, would be broken without them. */
const NEEDED = /^(extensions\.(worktreeconfig|partialclone)|remote\..+\.(promisor|partialclonefilter))$/s;

async function tameSettings(root: string, file: string, earlier: Buffer | string = ""): Promise<boolean> {
  const found = await lstat(file).catch(() => null);
  if (!found) return false;
  // what is no file, or too large for one of settings, is none of the person's
  const text = String((await readInside(root, file, MAX_BYTES).catch(() => null)) ?? "");
  const known = await readSettings(earlier);
  const harmless = await readHarmless(
    text,
    ({ key, value }) =>
      NEEDED.test(key) || known?.some((one) => one.key === key && one.value === value) === true,
  );
  if (harmless.isWhole && found.isFile()) return false;
  const comments = text
    .trimEnd()
    .split(/\r?\n|\r/)
    .map((line) => `# ${line}`);
  await writeInside(root, file, [harmless.text, NOTICE, ...comments, ""].join("\n"));
  return true;
}

const MAX_BYTES = 1024 * 1024;
const NOTICE =
  "# These settings came while an agent was at work. Norvane has left out those that could start programs:";
