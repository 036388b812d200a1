/*
 * Installs, lists, opens and removes apps for the signed-in person, each in a folder of its own
 * under `people`. An install loads a checked package, writes it beside the old version and then
 * swaps the two, while `working` and `failed` hold in memory what is under way or went wrong. Each
 * snapshot is put together anew from the catalog, the disk and those two, and `onChanged` hears of
 * it at every step of an install and after an uninstall. Installs and uninstalls of one app by one
 * person share a queue; opening an app doesn't wait for it.
 */
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { z } from "zod";
import type { PackageEntry, SourceCatalog } from "#protocol/api/app.ts";
import type {
  AppCenterItem,
  AppCenterOperations,
  AppCenterSnapshot,
  RunningApp,
} from "#protocol/host/appCenter.ts";
import { isSafeSkillPath } from "#protocol/skills/files.ts";
import { HostFailure, messageOf } from "../core/failure.ts";
import { readJson } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import { safeName } from "../core/safeName.ts";
import type { createSites } from "../server/sites.ts";
import { type PackageFile, type Packages, readManifest } from "./packages.ts";

interface LocalAppOptions {
  /** The folder for what belongs to people, with one for each, which stays when they sign out. */
  people: string;
  packages: Packages;
  accountId(): Promise<string>;
  sites: Pick<ReturnType<typeof createSites>, "openOwn">;
  onChanged(snapshot: AppCenterSnapshot): void;
}

/**
 * What `app.json` may say. With `{}` the first page is `index.html`; an entry such as `../../x` is
 * refused here, before a path is made from it.
 */
const manifest = z.object({
  name: z.string().trim().min(1).max(100).optional(),
  /** The page that opens first. */
  entry: z.string().refine(isSafeSkillPath).default("index.html"),
});

/** What is noted of an installed app, beside its files and not among them. */
interface Installed {
  /**
   * The catalog's entry at the time of the install, though with the name from `app.json` where
   * that gives one.
   */
  entry: PackageEntry;
  /**
   * The first page, as a path with slashes below the `files` folder.
   */
  page: string;
}

interface Work {
  status: "downloading" | "installing";
  /**
   * Lets `cancel` stop the download and the writing; both steps of an install share it.
   */
  ending: AbortController;
}

/** Apps that a person has taken from a catalog. Each is a folder of pages, which show in a frame and start nothing. */
export function createLocalApps({ people, packages, accountId, sites, onChanged }: LocalAppOptions) {
  // Keyed by account and app, as in `u1 draw`; `failed` and the queue use the same key.
  const working = new Map<string, Work>();
  // Lives as long as the process, so a restart forgets earlier failures.
  const failed = new Set<string>();
  const inTurn = createQueues();
  let refreshing = false;
  const folderOf = (userId: string) => join(people, safeName(userId), "apps");

  const operations: Omit<AppCenterOperations, "onChanged"> = {
    getSnapshot: () => look(),

    async refresh() {
      refreshing = true;
      // The space at the end keeps accounts apart: `u1 ` fits `u1 draw` but not `u12 draw`.
      const mark = `${await accountId()} `;
      for (const key of failed) if (key.startsWith(mark)) failed.delete(key);
      try {
        // The answer is built before `finally` runs, so `look` still reports a refresh under way
        // and the flag has to be overridden.
        return { ...(await look(true)), refreshing: false };
      } finally {
        refreshing = false;
      }
    },

    async install(appId) {
      // The account is taken before the wait, so somebody else signing in meanwhile doesn't get
      // this app.
      const userId = await accountId();
      await inTurn(`${userId} ${appId}`, () => install(userId, appId));
    },

    async cancel(appId) {
      // Reaches only an install that has begun; without one nothing happens.
      working.get(`${await accountId()} ${appId}`)?.ending.abort();
    },

    async uninstall(appId) {
      const userId = await accountId();
      // With `force`, an app that isn't there counts as removed.
      await inTurn(`${userId} ${appId}`, () => rm(placeOf(userId, appId), { recursive: true, force: true }));
      await tell();
    },

    async ensureRunning(appId): Promise<RunningApp> {
      const userId = await accountId();
      const folder = placeOf(userId, appId);
      const installed = await readJson<Installed>(join(folder, NOTE));
      if (!installed) throw new HostFailure("NOT_FOUND", "This app isn't installed.");
      const { entry, page } = installed;
      const html = await readFile(join(folder, FILES, ...page.split("/")), "utf8");
      // Only the pages are opened as a site, not the folder above them where the note lies.
      const key = await sites.openOwn(userId, join(folder, FILES));
      return { name: entry.name, html, site: { key, path: page } };
    },
  };
  return operations;

  function placeOf(userId: string, appId: string): string {
    // An empty account id must not become a folder name, so it stops here.
    if (!userId) throw new HostFailure("SIGNED_OUT", "Nobody is signed in.");
    return join(folderOf(userId), safeName(appId));
  }

  async function install(userId: string, appId: string) {
    const key = `${userId} ${appId}`;
    const ending = new AbortController();
    const note = async (status: Work["status"]) => {
      // Set before `tell`, so that the snapshot sent already shows the new status.
      working.set(key, { status, ending });
      await tell();
    };
    // A new try clears the error of the last one.
    failed.delete(key);
    try {
      await note("downloading");
      const { entry, files } = await packages.load(userId, "apps", appId, ending.signal);
      await note("installing");
      await lay(placeOf(userId, appId), entry, files, ending.signal);
    } catch (error) {
      // A cancelled install isn't a failure: it ends quietly and leaves no error status.
      if (ending.signal.aborted) return;
      failed.add(key);
      throw error;
    } finally {
      // Has to go before the last `tell`, or that snapshot would still show the install as
      // running.
      working.delete(key);
      await tell();
    }
  }

  async function tell() {
    onChanged(await look());
  }

  /** What is installed shows also when no catalog can be reached. */
  async function look(isAsked = false): Promise<AppCenterSnapshot> {
    const userId = await accountId();
    if (!userId) return { items: [], refreshing: false };
    let catalog: Pick<SourceCatalog, "apps" | "failed"> = { apps: [], failed: [] };
    let catalogError: string | undefined;
    try {
      catalog = await packages.catalog(userId, isAsked);
      // Two failed sources give `A: reason; B: reason`. None give an empty string, which becomes
      // undefined, so the snapshot carries no `catalogError`.
      catalogError =
        catalog.failed.map(({ source, reason }) => `${source}: ${reason}`).join("; ") || undefined;
    } catch (error) {
      catalogError = messageOf(error);
    }
    const installed = await listInstalled(folderOf(userId));
    // Catalog entries come first, then installed apps that no catalog offers. An id in both
    // appears once, with the catalog's entry, so that its version can be held against the
    // installed one.
    const known = [
      ...catalog.apps,
      ...installed.map(({ entry }) => entry).filter(({ id }) => !catalog.apps.some((app) => app.id === id)),
    ];
    const items = known.map((app) =>
      describe(
        app,
        installed.find(({ entry }) => entry.id === app.id),
        working.get(`${userId} ${app.id}`),
        failed.has(`${userId} ${app.id}`),
      ),
    );
    return { items, refreshing, ...(catalogError && { catalogError }) };
  }
}

const NOTE = "installed.json";
const FILES = "files";

async function listInstalled(folder: string): Promise<Installed[]> {
  // Before the first install there is no folder, which means no apps.
  const names = await readdir(folder).catch(() => []);
  const notes = await Promise.all(names.map((name) => readJson<Installed>(join(folder, name, NOTE))));
  return notes.filter((note) => note !== null && note !== undefined);
}

function describe(
  { id, name, description, version, size, source }: PackageEntry,
  installed: Installed | undefined,
  work: Work | undefined,
  hasFailed: boolean,
): AppCenterItem {
  // Versions are compared for being different, not for order: installed 2 and offered 1 also
  // counts as an update.
  const isOld =
    installed !== undefined && installed.entry.sha256 !== undefined && installed.entry.version !== version;
  const standing = installed ? (isOld ? "update-available" : "installed") : "not-installed";
  // Running work wins over a failure, and a failure over the plain standing. An installed app
  // whose update failed therefore shows `error` and can still be opened.
  return {
    app: { id, name, description, version, size, source },
    status: work?.status ?? (hasFailed ? "error" : standing),
    ...(installed && { installedVersion: installed.entry.version }),
    canOpen: installed !== undefined && !work,
  };
}

/** Whole or not at all: the last version stays until the new one lies there. */
async function lay(folder: string, entry: PackageEntry, files: readonly PackageFile[], signal: AbortSignal) {
  // A missing `app.json` comes back as undefined and fails the schema like a wrong one, so both
  // end in the same error. The entry page must also be among the files, by its exact path.
  const { data } = manifest.safeParse(readManifest(files, "app.json"));
  if (!data || !files.some(({ path }) => path === data.entry))
    throw new HostFailure("DAMAGED_ARCHIVE", "The package has no app.json that names its first page.");
  // A sibling of the real folder, so the rename at the end stays on one file system.
  const aside = `${folder}.new`;
  // Leftovers of an interrupted install would otherwise mix with the new files.
  await rm(aside, { recursive: true, force: true });
  try {
    for (const { path, bytes } of files) {
      signal.throwIfAborted();
      const place = join(aside, FILES, ...path.split("/"));
      await mkdir(dirname(place), { recursive: true });
      await writeFile(place, bytes);
    }
    const note: Installed = { entry: { ...entry, name: data.name ?? entry.name }, page: data.entry };
    await writeFile(join(aside, NOTE), JSON.stringify(note));
    // The last point at which a cancel counts; after it the old version goes.
    signal.throwIfAborted();
    // A rename onto a folder with content fails, so the old one has to go first.
    await rm(folder, { recursive: true, force: true });
    await rename(aside, folder);
  } finally {
    // After the rename there is nothing left to remove; after an error or a cancel this clears the
    // half-written copy.
    await rm(aside, { recursive: true, force: true });
  }
}
