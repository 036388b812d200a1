import type { Backend } from "../core/backend.ts";
import type { SearchKind } from "../core/searchDesk.ts";
import { inSlices } from "../core/slices.ts";
import { SECOND } from "../core/time.ts";
import type { IndexEntry } from "./index.ts";

/** What is being written changes many times. */
const DELAY = SECOND;
/** A window that opens has more to do. */
const START_DELAY = 5 * SECOND;
const RETRY = 60 * SECOND;
const AT_ONCE = 50;
/** A search waits for no more than this to be written. */
const LETTERS_AT_ONCE = 200_000;
/** How many letters of a text can be found: nobody looks for what stands behind a thousand pages. */
const MOST_LETTERS = 2_000_000;
const ROWS_AT_ONCE = 1_000;

export const SEARCH_MIGRATIONS = [
  `CREATE TABLE search_queue (
    number INTEGER PRIMARY KEY,
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    changes INTEGER NOT NULL DEFAULT 1,
    UNIQUE (kind, id)
  ) STRICT;`,
];

interface QueueRow {
  number: number;
  kind: string;
  id: string;
  changes: number;
}

/**
 * Keeps the index at what the tables hold. Each change notes its thing in `search_queue`, within its own transaction; a
 * moment later the thread gets its words.
 */
export function followChanges(backend: Backend, kinds: ReadonlyMap<string, SearchKind>) {
  const { db, reader } = backend;
  let timer: NodeJS.Timeout | undefined;
  let last: Promise<void> = Promise.resolve();
  let isClosed = false;

  db.onTrigger("search_changed", () => workSoon());
  for (const [name, kind] of kinds) watch(name, kind);
  workSoon(START_DELAY);

  return {
    changed(kind: string, id: string) {
      db.run`INSERT INTO search_queue (kind, id) VALUES (${kind}, ${id})
        ON CONFLICT DO UPDATE SET changes = changes + 1`;
      workSoon();
    },
    settled() {
      clearTimeout(timer);
      timer = undefined;
      return workNow();
    },
    async close() {
      isClosed = true;
      clearTimeout(timer);
      await last.catch(() => undefined);
    },
  };

  function workSoon(delay = DELAY) {
    if (isClosed || timer) return;
    timer = setTimeout(() => {
      timer = undefined;
      void workNow();
    }, delay);
    timer.unref();
  }

  function workNow(): Promise<void> {
    const done = last.then(work);
    last = done.catch((error: unknown) => {
      if (isClosed) return;
      console.error("[backend] the search index is behind:", error);
      workSoon(RETRY);
    });
    return done;
  }

  /** The triggers end with the connection, so that they are always those of this version. */
  function watch(name: string, { table, columns, idOf }: SearchKind) {
    const note = (row: string) => `BEGIN
      INSERT INTO search_queue (kind, id) VALUES ('${name}', ${idOf(row)})
        ON CONFLICT DO UPDATE SET changes = changes + 1;
      SELECT search_changed();
    END`;
    const isAnother = columns.map((column) => `OLD.${column} IS NOT NEW.${column}`).join(" OR ");
    for (const text of [
      `CREATE TEMP TRIGGER search_${name}_added AFTER INSERT ON ${table} ${note("NEW")}`,
      `CREATE TEMP TRIGGER search_${name}_changed AFTER UPDATE OF ${columns.join(", ")} ON ${table}
        WHEN ${isAnother} ${note("NEW")}`,
      `CREATE TEMP TRIGGER search_${name}_removed AFTER DELETE ON ${table} ${note("OLD")}`,
    ])
      db.query({ text });
  }

  async function work() {
    if (isClosed) return;
    const isWhole = JSON.parse(new TextDecoder().decode(await reader("search").ask("isWhole"))) as boolean;
    if (!isWhole) {
      for (const [name, kind] of kinds) await inSlices(queueAll(name, kind));
      await reader("search").ask("becomeWhole");
    }
    // oxlint-disable-next-line no-unmodified-loop-condition -- `close` ends it
    while (!isClosed) {
      const rows = db.all<QueueRow>`SELECT * FROM search_queue ORDER BY number DESC LIMIT ${AT_ONCE}`;
      if (rows.length === 0) return;
      const entries: IndexEntry[] = [];
      await inSlices(read(rows, entries));
      await reader("search").ask("write", entries);
      forget(rows.slice(0, entries.length));
    }
  }

  function* queueAll(name: string, { table, idOf }: SearchKind) {
    const [{ last } = { last: 0 }] = db.query<{ last: number }>({
      text: `SELECT coalesce(max(rowid), 0) AS last FROM ${table}`,
    });
    for (let first = 0; first < last; first += ROWS_AT_ONCE)
      yield db.query({
        text: `INSERT OR IGNORE INTO search_queue (kind, id) SELECT '${name}', ${idOf(table)} FROM ${table}
          WHERE rowid > ? AND rowid <= ?`,
        values: [first, first + ROWS_AT_ONCE],
      });
  }

  function* read(rows: readonly QueueRow[], entries: IndexEntry[]) {
    let letters = 0;
    for (const { kind, id } of rows) {
      const entry = entryOf(kind, id);
      letters += entry.words?.text.length ?? 0;
      entries.push(entry);
      if (letters > LETTERS_AT_ONCE) return;
      yield;
    }
  }

  /** What the index gets of a thing. One that can't be read must not keep all others from being found. */
  function entryOf(kind: string, id: string): IndexEntry {
    try {
      const found = kinds.get(kind)?.words(id);
      if (!found) return { kind, id };
      const { title, text, place, at, facts = {} } = found;
      const words = { title, text: text.slice(0, MOST_LETTERS), place, at: Date.parse(at) || 0, facts };
      return { kind, id, words };
    } catch (error) {
      console.warn(`[backend] a ${kind} can't be found:`, error);
      return { kind, id };
    }
  }

  /** Forgets what was handed over, but for things that have changed meanwhile. */
  function forget(rows: readonly QueueRow[]) {
    db.transaction(() => {
      for (const { number, changes } of rows)
        db.run`DELETE FROM search_queue WHERE number = ${number} AND changes = ${changes}`;
    });
  }
}
