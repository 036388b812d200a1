import { lstat, stat } from "node:fs/promises";
import { dirname, join, sep } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { AsyncSubscription, BackendType, Event } from "@parcel/watcher";
import { REMADE_FOLDERS } from "../checkpoints/repository.ts";
import { HostFailure, messageOf } from "../core/failure.ts";
import { isInside } from "../core/files.ts";
import { listInside } from "./inside.ts";

export interface Change {
  path: string;
  /** "rename": it has come, gone, or both. */
  type: "rename" | "change";
}

/**
 * What nobody watches: packages, what git never changes again, and files that Norvane is about to put in place. It is one
 * pattern, since each is tried on every file before the watch begins.
 */
const LEFT_OUT = `**/{${[...REMADE_FOLDERS, ".git/objects", ".git/lfs", ".norvane-*.tmp"].join()}}`;
/** How many changes are told one by one: more at once say only that anything may have changed. */
const MANY_CHANGES = 1_000;
const MANY_WATCHES = 50;
/** Unless told what to watch by, the package starts a shell at every first watch, to look for another one, and leaves it. */
const WATCHED_BY: Partial<Record<NodeJS.Platform, BackendType>> = {
  darwin: "fs-events",
  linux: "inotify",
  win32: "windows",
};
/** A folder that vanishes while its watch begins lets it fail: builds make and remove them all the time. */
const RETRIES_MS = [500, 2_000, 8_000];
/** Stands in the system's words for each part of a name that is no text: nobody can tell which folder it is. */
const UNREADABLE = "\ufffd";
const LOOK_MS = 2_000;
const LEAST_PAUSE_MS = 500;

/**
 * Tells what changes in a folder and below, until `end`; null when anything may have. Answers once the watch has begun,
 * and goes on when the folder is replaced by another one.
 */
export async function watchFolder(
  folder: string,
  tell: (changes: Change[] | null) => void,
): Promise<{ end(): void }> {
  const { subscribe } = await import("@parcel/watcher");
  let identity = await identityOf(folder);
  if (!identity) throw new HostFailure("ENOENT", "There is no such folder.");
  let round = 0;
  let isOver = false;
  let tookMs = 0;
  let renewal: NodeJS.Timeout | undefined;
  /** The watches by folder: this one, and those that came later, see `findUnwatched`. */
  const watches = new Map<string, AsyncSubscription>();
  await begin();

  const looking = setInterval(look, LOOK_MS).unref();
  return {
    end() {
      isOver = true;
      clearInterval(looking);
      clearTimeout(renewal);
      void leave(folder);
    },
  };

  async function begin() {
    const startedAt = performance.now();
    for (const pause of [...RETRIES_MS, null]) {
      const error = await watch(folder).catch((reason: unknown) => reason);
      if (!error) break;
      if (isOver || pause === null || !/no such file/i.test(messageOf(error))) throw error;
      await sleep(pause, undefined, { ref: false });
    }
    tookMs = performance.now() - startedAt;
  }

  async function watch(path: string) {
    // of two alike the second would go on with what the first knows
    const ignore = [LEFT_OUT, join(path, `.norvane-${++round}.tmp`)];
    const begun = await subscribe(path, hear, { ignore, backend: WATCHED_BY[process.platform] });
    await leave(path);
    watches.set(path, begun);
    if (isOver) await leave(path);
  }

  /** Ends the watches of a folder and of those in it. Where they have gone, that fails. */
  async function leave(path: string) {
    const left = [...watches].filter(([watched]) => isInside(path, watched));
    for (const [watched] of left) watches.delete(watched);
    await Promise.all(left.map(([, subscription]) => subscription.unsubscribe().catch(() => undefined)));
  }

  function hear(failure: Error | null, events: Event[]) {
    if (isOver) return;
    if (failure || events.length > MANY_CHANGES || events.some(({ path }) => path === folder)) {
      tell(null);
      return renewSoon();
    }
    const changes = new Map(events.map(toChange).map((change) => [change.path, change]));
    tell(events.some(({ path }) => dirname(path).includes(UNREADABLE)) ? null : [...changes.values()]);
    if (process.platform === "linux") void findUnwatched(events).catch(() => renewSoon());
  }

  /**
   * Looks for changes that Linux doesn't tell: what came together with its folders, or was renamed, is watched itself,
   * but those folders aren't.
   */
  async function findUnwatched(events: Event[]) {
    for (const { type, path } of events) {
      if (isInGit(path)) continue;
      if (type === "delete") {
        await leave(path);
        continue;
      }
      const found = await lstat(path).catch(() => null);
      const entries = found?.isDirectory() ? await listInside(folder, path).catch(() => []) : [];
      if (!entries.some(({ kind }) => kind === "folder")) continue;
      if (watches.size > MANY_WATCHES) return renewSoon();
      await watch(path);
      if (!isOver) tell(await entriesBelow(path));
    }
  }

  /** What changed in a folder before its watch began. */
  async function entriesBelow(path: string): Promise<Change[] | null> {
    const changes: Change[] = [];
    const folders = [path];
    for (const at of folders) {
      for (const { name, kind } of await listInside(folder, at).catch(() => [])) {
        if (name === ".git" || REMADE_FOLDERS.includes(name)) continue;
        changes.push({ path: join(at, name), type: "rename" });
        if (kind === "folder") folders.push(join(at, name));
      }
      if (changes.length > MANY_CHANGES) return null;
    }
    return changes;
  }

  /**
   * Watches a folder anew after a while. In a large one that takes its time, and a build could ask for it all the time.
   */
  function renewSoon(pause = Math.max(LEAST_PAUSE_MS, 10 * tookMs)) {
    renewal ??= setTimeout(renew, pause).unref();
  }

  async function renew() {
    await leave(folder);
    // fails for a folder that has gone; `look` finds the next one
    await begin().catch(() => undefined);
    renewal = undefined;
    if (!isOver) tell(null);
  }

  /** Looks whether the folder itself was moved away, or there is one again, as nobody tells that. */
  async function look() {
    const found = await identityOf(folder);
    const isAnother = found !== identity;
    identity = found;
    if (isAnother) tell(null);
    if (found && (isAnother || !watches.has(folder))) renewSoon(LEAST_PAUSE_MS);
  }
}

async function identityOf(folder: string): Promise<string | null> {
  return stat(folder).then(
    (found) => (found.isDirectory() ? `${found.dev}:${found.ino}` : null),
    () => null,
  );
}

const GIT = `${sep}.git${sep}`;
const isInGit = (path: string) => path.includes(GIT);

/** An event as a change for the pages. All that happens in a git folder is one change of it. */
function toChange({ type, path }: Event): Change {
  if (isInGit(path)) return { path: path.slice(0, path.indexOf(GIT) + GIT.length - 1), type: "change" };
  return { path, type: type === "update" ? "change" : "rename" };
}
