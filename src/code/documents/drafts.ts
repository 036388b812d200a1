import type { TextForm } from "#protocol/host/files.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { answerTo, completed } from "#src/services/indexedDb.ts";

/**
 * What people have written into files and not saved, on this computer. Each window keeps its own; what one left behind
 * when it ended without a word, the next to open the file takes over.
 */
export interface FileDraft extends TextForm {
  path: string;
  text: string;
  /** The version of the file from which the draft began; null where there was none. */
  version: string | null;
}

interface DraftRecord extends FileDraft {
  account: string;
  window: string;
  keptAt: number;
}

const DATABASE = "norvane-file-drafts";
const DRAFTS = "drafts";

const windowId = crypto.randomUUID();
const LOCK = "norvane:file-drafts:";

/** Whose drafts these are; stays known while the account is being left. */
let owner = "";
const account = () => (owner = accounts().userId() ?? owner);

export async function keepFileDraft(draft: FileDraft): Promise<void> {
  const record: DraftRecord = { ...draft, account: account(), window: windowId, keptAt: Date.now() };
  await isHere();
  await write((drafts) => {
    drafts.put(record);
    // a window that ends now takes along what isn't committed
    drafts.transaction.commit();
  });
}

export async function dropFileDraft(path: string): Promise<void> {
  const key = [account(), path, windowId];
  await write((drafts) => drafts.delete(key));
}

/** All drafts of this person, whichever window holds them. */
export async function listFileDrafts(): Promise<(FileDraft & { clear: () => Promise<void> })[]> {
  const own = below(account());
  const all = await read((drafts) => answerTo<DraftRecord[]>(drafts.getAll(own)));
  return all.map((draft) => ({
    ...draft,
    clear: () => write((drafts) => drafts.delete([draft.account, draft.path, draft.window])),
  }));
}

/** The latest that no open window holds. From now on it is this window's. */
export async function takeFileDraft(path: string): Promise<FileDraft | undefined> {
  const own = below(account(), path);
  // hardly any file has one
  if ((await read((drafts) => answerTo(drafts.count(own)))) === 0) return undefined;
  return alone(async () => {
    const open = await openWindows();
    let taken: DraftRecord | undefined;
    await write(async (drafts) => {
      const left = (await answerTo<DraftRecord[]>(drafts.getAll(own))).filter(
        (draft) => !open.has(draft.window),
      );
      taken = left.toSorted((one, other) => other.keptAt - one.keptAt)[0];
      if (!taken) return;
      drafts.delete([taken.account, path, taken.window]);
      drafts.put({ ...taken, window: windowId });
    });
    return taken;
  });
}

/** The files in which a window that has ended left something. */
export async function listLeftFileDrafts(): Promise<string[]> {
  const own = below(account());
  const open = await openWindows();
  const keys = await read((drafts) => answerTo(drafts.getAllKeys(own)));
  return keys.flatMap((key) => {
    const [, path, window] = key as string[];
    return path && window && !open.has(window) ? [path] : [];
  });
}

const below = (...start: string[]) => IDBKeyRange.bound(start, [...start, []]);

let opened: Promise<IDBDatabase> | undefined;

function openDatabase(): Promise<IDBDatabase> {
  opened ??= open().catch((error) => {
    opened = undefined;
    throw error;
  });
  return opened;
}

async function open(): Promise<IDBDatabase> {
  const opening = indexedDB.open(DATABASE, 1);
  opening.addEventListener("upgradeneeded", () =>
    opening.result.createObjectStore(DRAFTS, { keyPath: ["account", "path", "window"] }),
  );
  const database = await answerTo(opening);
  // a later version of Norvane wants to change it, or the browser has lost it
  const leave = () => {
    database.close();
    opened = undefined;
  };
  database.addEventListener("versionchange", leave);
  database.addEventListener("close", leave);
  return database;
}

async function read<Result>(ask: (drafts: IDBObjectStore) => Promise<Result>): Promise<Result> {
  return ask((await openDatabase()).transaction(DRAFTS).objectStore(DRAFTS));
}

async function write(change: (drafts: IDBObjectStore) => unknown): Promise<void> {
  const transaction = (await openDatabase()).transaction(DRAFTS, "readwrite");
  const done = completed(transaction);
  await Promise.all([change(transaction.objectStore(DRAFTS)), done]);
}

let presence: Promise<void> | undefined;

/** The browser gives back the lock of a window that has ended, however it did. A window that ends can't ask for it. */
export function isHere(): Promise<void> {
  presence ??= new Promise((resolve) => {
    if (!navigator.locks) return resolve();
    void navigator.locks.request(LOCK + windowId, () => {
      resolve();
      return new Promise<never>(() => {});
    });
  });
  return presence;
}

/** The others: what is left from this one, an account that was signed out here left behind. */
async function openWindows(): Promise<Set<string>> {
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  const names = held.flatMap(({ name }) => (name?.startsWith(LOCK) ? [name.slice(LOCK.length)] : []));
  return new Set(names.filter((name) => name !== windowId));
}

/** Does something in one window at a time: two that open at once must not both take the same draft. */
async function alone<Result>(work: () => Promise<Result>): Promise<Result> {
  await isHere();
  return navigator.locks ? navigator.locks.request(`${LOCK}taking`, work) : work();
}
