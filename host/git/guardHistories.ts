import { lstat, readlink, rename, symlink } from "node:fs/promises";
import { join, resolve } from "node:path";
import { messageOf } from "../core/failure.ts";
import { isInside, lstatNow, statNow } from "../core/files.ts";
import { listInside, readInside, removeInside, within, writeInside } from "../files/inside.ts";
import type { HistoryGuard } from "../processes/command.ts";
import { findHistories, type GuardedFiles } from "../processes/guardedFiles.ts";
import { COMMON, SETTINGS } from "../processes/histories.ts";
import { readHarmless, readSettings } from "./harmless.ts";
import { holdHistories } from "./holdHistories.ts";
import { rememberPrograms } from "./namedPrograms.ts";

const LOOK_MS = 500;
const SEARCH_MS = 2_000;
/** Searching takes this computer no more than one part of its time in so many. */
const REST = 20;
/** How often something may come back: who brings the same thing back as often doesn't do it by the way. */
const MOST_TIMES = 4;

/**
 * Guards histories for as long as a boxed command is at work, which may write into the `open` ones of them.
 * Repositories that come meanwhile have git run nothing: whoever brought them, their settings that could name programs
 * are comments now, and their hooks lie beside them under another name. `end` is called for a command that insists on
 * them.
 */
export async function guardHistories(
  folders: readonly string[],
  { histories, areAllFound }: Pick<GuardedFiles, "histories" | "areAllFound">,
  open: readonly string[],
  end: () => void,
): Promise<HistoryGuard> {
  const rootOf = (git: string) => folders.find((folder) => isInside(folder, git));
  const letGo = await holdHistories(folders, open);
  // one that is moved keeps its number, and one that is put in its place has another
  const likely = folders.map((folder) => join(folder, ".git"));
  const known = new Set([...histories, ...likely].map(numberOf));
  const watched = await Promise.all(open.map((git) => watch(rootOf(git), git)));
  const findPrograms = rememberPrograms(folders, [...histories, ...likely]);
  const times = new Map<string, number>();
  const states = new Map<string, string>();
  let hasEnded = false;
  let searchAt = performance.now() + SEARCH_MS;
  let looking = Promise.resolve();
  let timer = setTimeout(goOn, LOOK_MS).unref();

  function goOn() {
    looking = look()
      .catch((error) => console.warn("[git] a look at new repositories has failed:", messageOf(error)))
      .then(() => void (hasEnded || (timer = setTimeout(goOn, LOOK_MS).unref())));
  }

  async function look() {
    for (const found of await Promise.all(watched.map((one) => one()))) if (found) note(found);
    // there the person's own terminal may be open
    await tameNew(likely);
    // of many files nobody knows which ones are new
    if (!areAllFound || performance.now() < searchAt) return;
    const begun = performance.now();
    await tameNew(await findHistories(folders));
    searchAt = performance.now() + Math.max(SEARCH_MS, REST * (performance.now() - begun));
  }

  async function tameNew(found: readonly string[]) {
    const brought = found.filter((git) => lstatNow(git)?.isDirectory() && !known.has(numberOf(git)));
    const all = new Set([...known, ...brought.map(numberOf)]);
    for (const git of brought) {
      const root = rootOf(git);
      // what changes while it is looked at is looked at again
      const state = stateOf(git);
      if (!root || states.get(git) === state) continue;
      if (await tame(root, git, all).catch(() => false)) note(git);
      else states.set(git, state);
    }
    for (const { root, place } of await findPrograms(found))
      if (await putAside(root, place).catch(() => false)) note(place);
  }

  function note(git: string) {
    times.set(git, (times.get(git) ?? 0) + 1);
    if (times.get(git)! >= MOST_TIMES && !hasEnded) end();
  }

  return {
    look() {
      searchAt = 0;
      return (looking = looking.then(look));
    },
    async end() {
      hasEnded = true;
      clearTimeout(timer);
      await looking;
      await letGo();
      searchAt = 0;
      await look();
      return [...times.keys()];
    },
  };
}

function numberOf(place: string): string {
  const found = statNow(place);
  return found ? `${found.dev} ${found.ino}` : "";
}

/** Changes with whatever is done to the file, and can't be set back. */
function timeOf(place: string): string {
  const found = lstatNow(place);
  return found ? `${found.ino} ${found.ctimeMs}` : "";
}

const stateOf = (git: string) => [...SETTINGS, COMMON, "hooks"].map((name) => timeOf(join(git, name))).join();

/** Looks into a repository, and answers it if it had something that git would run. */
type Look = () => Promise<string | undefined>;

/**
 * A seal holds a file, and not its name: once the person changes their settings, which replaces the file, a command that is
 * still at work could do so, too. And a link to hooks can't be sealed.
 */
async function watch(root: string | undefined, git: string): Promise<Look> {
  const [file, hooks] = [join(git, "config"), join(git, "hooks")];
  const before = root && (await readInside(root, file, MAX_BYTES).catch(() => null));
  const link = await readlink(hooks).catch(() => null);
  if (!root || !before) return async () => undefined;
  let state = timeOf(file);
  return async () => {
    let isTamed = false;
    const now = timeOf(file);
    if (now !== state) {
      isTamed = await tameSettings(root, file, before).catch(() => false);
      if (!isTamed) state = now;
    }
    if (link !== null && link !== (await readlink(hooks).catch(() => null))) {
      isTamed = (await putAside(root, hooks).catch(() => false)) || isTamed;
      await within(root, hooks, (name) => symlink(link, name)).catch(() => undefined);
    }
    return isTamed ? git : undefined;
  };
}

async function tame(root: string, git: string, known: ReadonlySet<string>): Promise<boolean> {
  let isTamed = false;
  const named = join(git, COMMON);
  // what is no file would have git wait for ever
  const common = await readInside(root, named).then(String, () => null);
  if (lstatNow(named) && (common === null || !known.has(numberOf(resolve(git, common.trim()))))) {
    await removeInside(root, named);
    isTamed = true;
  }
  const hooks = join(git, "hooks");
  const entries = await listInside(root, hooks).catch(() => null);
  const areSamples = entries?.every(({ name }) => name.endsWith(".sample"));
  if (!areSamples && (await putAside(root, hooks))) isTamed = true;
  for (const name of SETTINGS) isTamed = (await tameSettings(root, join(git, name))) || isTamed;
  return isTamed;
}

/** Puts something aside, also a link, which could lead anywhere. */
async function putAside(root: string, place: string): Promise<boolean> {
  if (!(await lstat(place).catch(() => null))) return false;
  await within(root, place, (name) => rename(name, `${name}-${Date.now()}`));
  return true;
}

/**
 * Settings without which a linked tree or a submodule would be broken. Files that are fetched only when they are needed
 * are not among them: a mere look would have git ask an address that the agent has written.
 */
const NEEDED = /^(core|extensions)\.(worktree|worktreeconfig)$/;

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
