import { accounts } from "#src/services/accountsPort.ts";
import { answerTo, completed } from "#src/services/indexedDb.ts";
import type { DocumentDraft } from "./state.ts";

/**
 * What somebody wrote and the server has not stored, one record for each document. Each account has a database of its
 * own: nobody gets the words of whoever used this computer before them.
 */
export interface OfflineDraft extends DocumentDraft {
  documentId: string;
  /** Which version it began from; null when it is no whole text, but what was left over of one. */
  baseVersion: number | null;
  /** Milliseconds since the epoch. */
  savedAt: number;
}

const PREFIX = "kivdoc-offline-drafts@";
const DRAFTS = "drafts";
const KEPT_MS = 7 * 24 * 60 * 60 * 1000;

export async function writeOfflineDraft(draft: Omit<OfflineDraft, "savedAt">): Promise<void> {
  await write((drafts) => drafts.put({ ...draft, savedAt: Date.now() }));
}

export const readOfflineDraft = (documentId: string): Promise<OfflineDraft | undefined> =>
  read((drafts) => answerTo(drafts.get(documentId)));

export async function deleteOfflineDraft(documentId: string): Promise<void> {
  await write((drafts) => drafts.delete(documentId));
}

/** Nobody came back for them. */
export async function pruneOfflineDrafts(): Promise<void> {
  const drafts = await listOfflineDrafts();
  const old = drafts.filter(({ savedAt }) => savedAt < Date.now() - KEPT_MS);
  await Promise.all(old.map(({ documentId }) => deleteOfflineDraft(documentId)));
}

export const listOfflineDrafts = (): Promise<OfflineDraft[]> =>
  read((drafts) => answerTo<OfflineDraft[]>(drafts.getAll()));

export function bytesOf(draft: unknown): number {
  try {
    return new TextEncoder().encode(JSON.stringify(draft)).length;
  } catch {
    return 0;
  }
}

interface OpenDatabase {
  name: string;
  database: Promise<IDBDatabase>;
}

let opened: OpenDatabase | undefined;

function openDatabase(): Promise<IDBDatabase> {
  // after a sign-out the last words of its owner still find their way
  const userId = accounts().userId();
  const name = userId ? PREFIX + userId : opened?.name;
  if (!name) return Promise.reject(new Error("nobody is signed in"));
  if (opened?.name !== name) {
    const next: OpenDatabase = { name, database: open(name, forget) };
    opened = next;
    next.database.catch(forget);
    function forget() {
      if (opened === next) opened = undefined;
    }
  }
  return opened!.database;
}

async function open(name: string, onClosed: () => void): Promise<IDBDatabase> {
  const opening = indexedDB.open(name, 1);
  opening.addEventListener("upgradeneeded", () => {
    const { objectStoreNames } = opening.result;
    if (!objectStoreNames.contains(DRAFTS))
      opening.result.createObjectStore(DRAFTS, { keyPath: "documentId" });
  });
  const database = await answerTo(opening);
  database.addEventListener("close", onClosed);
  database.addEventListener("versionchange", () => {
    database.close();
    onClosed();
  });
  return database;
}

async function read<Result>(ask: (drafts: IDBObjectStore) => Promise<Result>): Promise<Result> {
  return ask((await openDatabase()).transaction(DRAFTS).objectStore(DRAFTS));
}

async function write(change: (drafts: IDBObjectStore) => unknown): Promise<void> {
  const transaction = (await openDatabase()).transaction(DRAFTS, "readwrite");
  const done = completed(transaction);
  change(transaction.objectStore(DRAFTS));
  await done;
}
