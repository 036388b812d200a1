import { IndexeddbPersistence } from "y-indexeddb";
import {
  type Doc,
  type Snapshot,
  applyUpdate,
  decodeSnapshot,
  emptySnapshot,
  encodeSnapshot,
  encodeStateAsUpdate,
  snapshot,
  snapshotContainsUpdate,
  transact,
} from "yjs";
import { createLogger } from "#src/services/log.ts";
import { withTimeout } from "#src/services/flow.ts";
import { answerTo, completed } from "#src/services/indexedDb.ts";
import { messageOf } from "#src/bridge/values.ts";
import { BLOCKED_DELETION_MS, COMPACT_FROM } from "./constants.ts";

const log = createLogger("CollabProvider");

const UPDATES = "updates";
/** The part of a copy for single values by their keys, beside the updates. */
const NOTES = "custom";
const ON_SERVER = "on-server";

interface CacheReports {
  onLoaded(): void;
  /**
   * Called when the local copy can't be used. Without it a document works on, but edits made offline live in the page
   * alone.
   */
  onProblem(text: string): void;
  /** Called when another window has deleted the copy. */
  onDeleted(): void;
}

/** The copy of a document on this machine, which keeps what was edited while the server was away. */
export class DocumentCache {
  private readonly name: string;
  private readonly store: IndexeddbPersistence;
  /** Settles when the copy is in the document, or can't be. */
  private readonly loaded: Promise<unknown>;

  /** Throws when there is no place for a copy of the document. */
  constructor(name: string, document: Doc, reports: CacheReports) {
    if (typeof indexedDB === "undefined") throw new Error("there is no IndexedDB here");
    this.name = name;
    this.store = new IndexeddbPersistence(name, document);
    const opened = this.store._db.then(
      (database) => this.watch(database, reports),
      (error: unknown) => {
        log.error("IndexedDB sync failed:", error);
        reports.onLoaded();
        reports.onProblem(`IndexedDB sync failed: ${messageOf(error)}`);
        throw error;
      },
    );
    this.loaded = Promise.all([opened, this.store.whenSynced]).catch(() => undefined);
    this.store.on("synced", () => {
      void this.maybeCompactIndexedDB();
      reports.onLoaded();
    });
  }

  /** Resolves once everything edited so far is on disk. */
  async flush(): Promise<void> {
    try {
      await this.loaded;
      // transactions on the same records wait for one another
      const records = this.store.db?.transaction(UPDATES, "readwrite").objectStore(UPDATES);
      if (records) await answerTo(records.count());
    } catch (error) {
      log.error("flushToIndexedDB failed:", error);
    }
  }

  /** Notes that the server has the document as it is at this moment. */
  async noteOnServer(): Promise<void> {
    const { db, doc, synced } = this.store;
    if (!db || !synced) return;
    const state = encodeSnapshot(snapshot(doc));
    try {
      await answerTo(db.transaction(NOTES, "readwrite").objectStore(NOTES).put(state, ON_SERVER));
    } catch (error) {
      log.warn("the copy goes on as if the server lacked some of it:", error);
    }
  }

  /** Ends copying. What was edited before the copy had loaded still gets into it. */
  async close(): Promise<void> {
    if (!this.store.synced) await this.loaded;
    await this.store.destroy();
  }

  /** Puts many small updates together. Another window may write at the same time, and must lose nothing. */
  async maybeCompactIndexedDB(): Promise<void> {
    const { db, doc } = this.store;
    try {
      if (!db?.objectStoreNames.contains(UPDATES)) return;
      const transaction = db.transaction(UPDATES, "readwrite");
      const records = transaction.objectStore(UPDATES);
      const keys = await answerTo(records.getAllKeys());
      if (keys.length < COMPACT_FROM) return;

      const updates = await answerTo<Uint8Array[]>(records.getAll());
      transact(doc, () => updates.forEach((update) => applyUpdate(doc, update)), this.store, false);
      const state = encodeStateAsUpdate(doc);
      records.delete(IDBKeyRange.upperBound(keys.at(-1)));
      records.add(state);
      await completed(transaction);
      this.store._dbsize = 1;
      log.info(`IndexedDB compacted for ${this.name}: ${keys.length} updates → 1 (${state.length} bytes)`);
    } catch (error) {
      log.warn("IndexedDB compaction failed:", error);
    }
  }

  private watch(database: IDBDatabase, { onProblem, onDeleted }: CacheReports): void {
    database.addEventListener("error", (event) => {
      log.error("IndexedDB write error:", event);
      onProblem("IndexedDB write failed, local cache may be unavailable");
    });
    database.addEventListener("abort", (event) => {
      log.error("IndexedDB transaction aborted:", event);
      onProblem("IndexedDB transaction aborted, local cache may be unavailable");
    });
    database.addEventListener("versionchange", () => {
      void this.store.destroy();
      onDeleted();
    });
  }
}

/** Whether any of the document's lists, maps or texts holds something, also while no editor has asked for them. */
export function detectCachedContent(document: Doc): boolean {
  return [...document.share.values()].some(
    (value) => value._length > 0 || [...value._map.values()].some((item) => !item.deleted),
  );
}

export interface CopyContent {
  updates: readonly Uint8Array[];
  /** What the server has of the document, as far as the copy knows. */
  known: Snapshot;
}

/** Reads a copy, only one that exists. */
export async function readCopy(name: string): Promise<CopyContent> {
  const database = await answerTo(indexedDB.open(name));
  try {
    const stores = database.transaction([UPDATES, NOTES]);
    const [updates, note] = await Promise.all([
      answerTo<Uint8Array[]>(stores.objectStore(UPDATES).getAll()),
      answerTo<Uint8Array | undefined>(stores.objectStore(NOTES).get(ON_SERVER)),
    ]);
    return { updates, known: note ? decodeSnapshot(note) : emptySnapshot };
  } finally {
    database.close();
  }
}

/** Whether something was edited here that the server lacks. */
export const holdsUnsentEdits = ({ updates, known }: CopyContent): boolean =>
  !updates.every((update) => snapshotContainsUpdate(known, update));

/** Whether the server has all that a copy holds, as far as the copy knows. */
export async function isOnServer(name: string): Promise<boolean> {
  try {
    return !holdsUnsentEdits(await readCopy(name));
  } catch (error) {
    log.warn("a copy that can't be read stays:", error);
    return false;
  }
}

/** Deletes a copy, or leaves it to the browser when another window keeps it open for too long. */
export async function deleteCopy(name: string): Promise<void> {
  if (typeof indexedDB === "undefined") return;
  const deletion = new Promise<string>((resolve) => {
    const request = indexedDB.deleteDatabase(name);
    request.addEventListener("success", () => resolve("deleted"));
    request.addEventListener("error", () => {
      log.error("Failed to delete IndexedDB:", request.error);
      resolve("failed");
    });
    request.addEventListener("blocked", () =>
      log.warn("IndexedDB delete blocked by other tabs, waiting up to 3s"),
    );
  });
  if ((await withTimeout(deletion, BLOCKED_DELETION_MS, "blocked")) === "blocked")
    log.warn("IndexedDB delete still blocked after 3s, proceeding anyway");
}
