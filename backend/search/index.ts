// Runs in the thread "search", which alone writes search.db. The file can be deleted at any time.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync, type StatementSync } from "node:sqlite";
import type { SearchFacts } from "#protocol/api/search.ts";
import { inTransaction } from "../core/inTransaction.ts";
import type { ReaderJobs } from "../core/reader.ts";
import { spread, WORDS_FORM } from "../core/words.ts";
import { lettersApart } from "./lettersApart.ts";
import type { Match } from "./match.ts";

/** The form of the index's tables; rises with every change of them. */
const TABLES_FORM = 1;
const FORM = TABLES_FORM * 1000 + WORDS_FORM;

/** What the search knows of one thing. An entry without words has gone. */
export interface IndexEntry {
  kind: string;
  id: string;
  words?: { title: string; text: string; place: string; at: number; facts: SearchFacts };
}

export interface IndexQuery {
  match: Match;
  kinds: readonly string[];
  places: readonly string[];
  /** What was shared with the person, by id. */
  granted: readonly string[];
  facts: SearchFacts;
  after: number;
  before: number;
  /** How many things of each kind to find. */
  most: number;
  /** How long to wait for the rare word in a place full of others' texts. Milliseconds, for each kind and index. */
  patience: number;
}

/** What the search proposes, by kind. */
export type IndexAnswer = Record<string, Proposal>;

export interface Proposal {
  /** The newest first, those with the words in their titles before the others. */
  ids: string[];
  /** Whether patience ended before the index did. */
  isCut: boolean;
}

export interface NearWordsQuery {
  words: readonly string[];
  kinds: readonly string[];
}

export interface NearWord {
  word: string;
  /** A word that something has. */
  near: string;
}

/** Each kind has tables of its own, so that the many messages make nobody wait for the few agents. */
const schemaOf = (kind: string) => `
  CREATE TABLE IF NOT EXISTS ${kind}_entries (
    row INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    place TEXT NOT NULL,
    facts TEXT NOT NULL
  ) STRICT;
  CREATE VIRTUAL TABLE IF NOT EXISTS ${kind}_titles USING fts5(words, content='', contentless_delete=1, detail=full,
    prefix='1 2', tokenize='ascii');
  CREATE VIRTUAL TABLE IF NOT EXISTS ${kind}_texts USING fts5(words, content='', contentless_delete=1, detail=none,
    tokenize='ascii');`;

const INDEXES = ["titles", "texts"] as const;

/** From how many letters on a word may have two slips. */
const LONG_WORD = 8;
/** How long similar words are looked for, in milliseconds for all of them. */
const PATIENCE_FOR_NEAR = 50;

/** So many are read however long that takes: on a busy machine the first one may use up all patience. */
const ALWAYS_READ = 500;

const jobs: ReaderJobs = ({ folder }) => {
  const db = open(join(folder, "search.db"));
  const kinds = new Map<string, ReturnType<typeof openKind>>();
  const kindOf = (name: string) => {
    const known = kinds.get(name) ?? openKind(db, name);
    kinds.set(name, known);
    return known;
  };

  return {
    /** Whether the index is whole; false for a new file: everything has to be handed over. */
    isWhole: () => encode(formOf(db) === FORM),
    /** Notes that the index is whole: all that is still missing is on its way. */
    becomeWhole: () => db.exec(`PRAGMA user_version = ${FORM}`),

    write(entries: readonly IndexEntry[]) {
      inTransaction(db, () => {
        for (const entry of entries) write(entry);
      });
    },

    find(query: IndexQuery) {
      return encode(
        Object.fromEntries(query.kinds.map((kind) => [kind, find(query, kind)])) satisfies IndexAnswer,
      );
    },

    /** Words that look like these, the likeliest first. */
    near({ words, kinds }: NearWordsQuery) {
      const end = performance.now() + PATIENCE_FOR_NEAR;
      const found = words.flatMap((word) => kinds.flatMap((kind) => findNear(word, kind, end)));
      return encode(found.toSorted((one, other) => one.apart - other.apart || other.doc - one.doc));
    },
  };

  /** People seldom miss the first letter. */
  function findNear(word: string, kind: string, end: number) {
    const most = word.length < LONG_WORD ? 1 : 2;
    const found: (NearWord & { apart: number; doc: number })[] = [];
    const [first] = word;
    let read = 0;
    const terms = kindOf(kind).vocabulary.iterate(first!, `${first}\u{10ffff}`);
    for (const { term: near, doc } of terms as Iterable<{ term: string; doc: number }>) {
      if (++read > ALWAYS_READ && performance.now() > end) break;
      if (near === word || Math.abs(near.length - word.length) > most) continue;
      const apart = lettersApart(word, near);
      if (apart <= most) found.push({ word, near, apart, doc });
    }
    return found;
  }

  function write({ kind, id, words }: IndexEntry) {
    const { find, remove, add, addWords, removeWords, isTaken } = kindOf(kind);
    const known = find.get(id) as { row: number } | undefined;
    if (known) {
      remove.run(known.row);
      for (const index of INDEXES) removeWords[index].run(known.row);
    }
    if (!words) return;
    const row = freeRow(words.at, isTaken);
    const title = spread(words.title);
    add.run(row, id, words.place, JSON.stringify(words.facts));
    if (title) addWords.titles.run(row, title);
    const text = `${title} ${spread(words.text)}`.trim();
    if (text) addWords.texts.run(row, text);
  }

  function find({ match, most, patience, ...query }: IndexQuery, kind: string): Proposal {
    const [places, granted] = [new Set(query.places), new Set(query.granted)];
    const wanted = Object.entries(query.facts).filter(([, value]) => value !== undefined);
    const found = new Set<string>();
    let isCut = false;
    for (const index of INDEXES) {
      if (!match[index]) continue;
      const end = performance.now() + patience;
      let read = 0;
      const rows = kindOf(kind).search[index].iterate(match[index], query.after, query.before);
      for (const { id, place, facts } of rows as Iterable<FoundRow>) {
        const isTheirs = places.has(place) || granted.has(id);
        if (isTheirs && (wanted.length === 0 || isLike(JSON.parse(facts), wanted))) found.add(id);
        if (found.size >= most) break;
        if (++read < ALWAYS_READ || performance.now() < end) continue;
        isCut = true;
        break;
      }
    }
    return { ids: [...found], isCut };
  }
};
export default jobs;

interface FoundRow {
  id: string;
  place: string;
  facts: string;
}

/** Opens the table of a kind, whose name comes from the code. */
function openKind(db: DatabaseSync, kind: string) {
  db.exec(schemaOf(kind));
  db.exec(`CREATE VIRTUAL TABLE temp.${kind}_vocabulary USING fts5vocab(main, ${kind}_texts, row)`);
  const forEach = (query: (table: string) => string) => ({
    titles: db.prepare(query(`${kind}_titles`)),
    texts: db.prepare(query(`${kind}_texts`)),
  });
  return {
    find: db.prepare(`SELECT row FROM ${kind}_entries WHERE id = ?`),
    vocabulary: db.prepare(`SELECT term, doc FROM temp.${kind}_vocabulary WHERE term BETWEEN ? AND ?`),
    isTaken: db.prepare(`SELECT 1 FROM ${kind}_entries WHERE row = ?`),
    add: db.prepare(`INSERT INTO ${kind}_entries (row, id, place, facts) VALUES (?, ?, ?, ?)`),
    remove: db.prepare(`DELETE FROM ${kind}_entries WHERE row = ?`),
    addWords: forEach((table) => `INSERT INTO ${table} (rowid, words) VALUES (?, ?)`),
    removeWords: forEach((table) => `DELETE FROM ${table} WHERE rowid = ?`),
    // the index comes first, whatever the database thinks of it
    search: forEach(
      (table) => `SELECT id, place, facts FROM ${table}
        CROSS JOIN ${kind}_entries ON ${kind}_entries.row = ${table}.rowid
        WHERE ${table} MATCH ? AND ${table}.rowid BETWEEN ? AND ? ORDER BY ${table}.rowid DESC`,
    ),
  };
}

/**
 * Row numbers are times: so the newest are read first without any sorting, whenever they were written. Many things may
 * have been made in the same moment.
 */
function freeRow(at: number, isTaken: StatementSync): number {
  let row = at;
  for (let spread = 10; isTaken.get(row); spread = Math.min(spread * 2, 2 ** 31))
    row = at + Math.floor(Math.random() * spread);
  return row;
}

const isLike = (facts: Record<string, unknown>, wanted: readonly [string, unknown][]) =>
  wanted.every(([name, value]) => facts[name] === value);

const encode = (answer: unknown) => new TextEncoder().encode(JSON.stringify(answer));

const SQLITE_CORRUPT = 11;
const SQLITE_NOT_A_DATABASE = 26;

/**
 * Opens the index. One of another form, damaged, or not whole begins anew. On a full disk it stays: nothing could take
 * its place.
 */
function open(path: string): DatabaseSync {
  try {
    const db = connect(path);
    if (formOf(db) === FORM) return db;
    db.close();
  } catch (error) {
    const code = (error as { errcode?: number }).errcode ?? 0;
    // the lower byte says what it is, the others where it was met
    if (![SQLITE_CORRUPT, SQLITE_NOT_A_DATABASE].includes(code & 0xff)) throw error;
    console.warn("[backend] the search index can't be read and is made anew:", error);
  }
  for (const suffix of ["", "-wal", "-shm"]) rmSync(path + suffix, { force: true });
  return connect(path);
}

function connect(path: string): DatabaseSync {
  const db = new DatabaseSync(path, { timeout: 5000 });
  db.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;");
  return db;
}

const formOf = (db: DatabaseSync) =>
  (db.prepare("PRAGMA user_version").get() as { user_version: number }).user_version;
