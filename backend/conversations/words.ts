// Runs in the thread "messages", which alone writes messageWords.db. The file can be deleted at any time.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { ReaderJobs } from "../core/reader.ts";
import { spread, WORDS_FORM, wordsOf } from "../core/words.ts";
import { nameOf } from "./preview.ts";
import { keyOf, type MessageRow, SPAN } from "./schema.ts";

/** Rises with every change of the tables. */
const TABLES_FORM = 1;
const FORM = TABLES_FORM * 1000 + WORDS_FORM;

/** A search waits for no more than this to be written. */
const AT_ONCE = 2_000;
/** Newer ones are looked at first, since the hits that people want are nearly always among them. */
const NEAR = 60;
/** From here on the beginning of a word finds it, too. */
const SHORTEST_BEGINNING = 3;

/** Conversations, each with the message after which the person reads it. */
export type Places = readonly (readonly [no: number, floor: number])[];

export interface WordsQuery {
  /** As `termsOf` reads them: all of them must be found. */
  terms: readonly string[];
  places: Places;
}

/** How often the words were found in a conversation, and where last. */
export interface PlaceHits {
  no: number;
  count: number;
  last: number;
}

export interface Progress {
  /** Up to which change everything can be found. */
  done: number;
  isBehind: boolean;
}

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS state (id INTEGER PRIMARY KEY CHECK (id = 1), change INTEGER NOT NULL, next INTEGER) STRICT;
  CREATE VIRTUAL TABLE IF NOT EXISTS im_words USING fts5(words, content='', contentless_delete=1, detail=none,
    tokenize='ascii');`;

const jobs: ReaderJobs = ({ database, folder }) => {
  const messages = new DatabaseSync(database, { readOnly: true, timeout: 5_000 });
  const words = open(join(folder, "messageWords.db"));
  const remove = words.prepare("DELETE FROM im_words WHERE rowid = ?");
  const add = words.prepare("INSERT INTO im_words (rowid, words) VALUES (?, ?)");
  const changed = messages.prepare(`SELECT number, im_changes.key, content, metadata, type
    FROM im_changes LEFT JOIN im_messages USING (key) WHERE number > ? ORDER BY number LIMIT ${AT_ONCE}`);
  const earlier = messages.prepare(`SELECT key, content, metadata, type FROM im_messages
    WHERE key < ? ORDER BY key DESC LIMIT ${AT_ONCE}`);

  return {
    /** Takes in what was written, and of older messages some, as long as a new index lacks them. */
    follow() {
      const state = stateOf(words, messages);
      words.exec("BEGIN");
      try {
        const changes = takeChanges(state.change);
        const lacksOlder = state.next !== null && takeEarlier(state.next);
        words.exec("COMMIT");
        return encode({ done: changes.done, isBehind: changes.isBehind || lacksOlder } satisfies Progress);
      } catch (error) {
        words.exec("ROLLBACK");
        throw error;
      }
    },
    find({ terms, places }: WordsQuery) {
      const match = matchOf(terms);
      return encode(match === null ? [] : count(match, places));
    },
    /** The newest messages of one conversation, below `before`, in which these words stand. */
    within({ terms, no, floor, before, most }: WithinQuery) {
      const match = matchOf(terms);
      return encode(match === null ? [] : newest(match, { no, floor, before, most }));
    },
  };

  function takeChanges(done: number): Progress {
    const rows = changed.all(done) as unknown as ChangedRow[];
    for (const row of rows) write(row);
    const last = rows.at(-1)?.number ?? done;
    words.prepare("UPDATE state SET change = ?").run(last);
    return { done: last, isBehind: rows.length === AT_ONCE };
  }

  /** The newest first, which people look for most. Answers whether there are more. */
  function takeEarlier(next: number): boolean {
    const rows = earlier.all(next) as unknown as WordsRow[];
    for (const row of rows) write(row);
    const isMore = rows.length === AT_ONCE;
    words.prepare("UPDATE state SET next = ?").run(isMore ? rows.at(-1)!.key : null);
    return isMore;
  }

  function write({ key, type, content, metadata }: WordsRow) {
    remove.run(key);
    // it has gone with its conversation
    if (content === null) return;
    const text = spread(`${content} ${nameOf(type, metadata)}`);
    if (text) add.run(key, text);
  }

  function count(match: string, places: Places): PlaceHits[] {
    return words
      .prepare(
        `WITH places AS MATERIALIZED (
          SELECT value ->> 0 AS no, value ->> 1 AS floor FROM json_each(?)
        ), hits AS MATERIALIZED (
          SELECT rowid / ${SPAN} AS no, count(*) AS count, min(rowid) AS first, max(rowid) AS last
          FROM im_words WHERE im_words MATCH ? GROUP BY 1
        )
        SELECT no, count, first, last, floor FROM places JOIN hits USING (no)`,
      )
      .all(JSON.stringify(places), match)
      .flatMap((row) => {
        const {
          no,
          last,
          first,
          count: all,
          floor,
        } = row as unknown as PlaceHits & { first: number; floor: number };
        const start = keyOf(no, floor);
        if (last <= start) return [];
        return [{ no, last, count: first > start ? all : countAfter(match, start, last) }];
      });
  }

  function countAfter(match: string, start: number, last: number): number {
    const row = words
      .prepare("SELECT count(*) AS count FROM im_words WHERE im_words MATCH ? AND rowid BETWEEN ? AND ?")
      .get(match, start + 1, last);
    return (row as { count: number }).count;
  }

  function newest(match: string, { no, floor, before, most }: Omit<WithinQuery, "terms">): number[] {
    const find =
      words.prepare(`SELECT rowid AS key FROM im_words WHERE im_words MATCH ? AND rowid BETWEEN ? AND ?
      ORDER BY rowid DESC LIMIT ?`);
    const [start, end] = [keyOf(no, floor) + 1, keyOf(no, before) - 1];
    const keysIn = (from: number) =>
      (find.all(match, from, end, most) as { key: number }[]).map(({ key }) => key);
    const near = keysIn(Math.max(start, end - NEAR));
    return near.length >= most ? near : keysIn(start);
  }
};

export default jobs;

export interface WithinQuery {
  terms: readonly string[];
  no: number;
  floor: number;
  before: number;
  most: number;
}

type WordsRow = Pick<MessageRow, "key" | "type" | "metadata"> & { content: string | null };
type ChangedRow = WordsRow & { number: number };

/**
 * The index knows only which words a message has. Chinese, Japanese and Korean stand in it as pairs of characters, and
 * one that was typed alone begins some of them.
 */
function matchOf(terms: readonly string[]): string | null {
  const found = terms.map(wordsOf).filter((words) => words.length > 0);
  const parts = found.flatMap((words, index) => {
    const isBeingTyped = index === found.length - 1;
    return words.flatMap((word, place) => {
      const isLast = place === words.length - 1;
      const isUnspaced = /^[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}ー]/u.test(word);
      if (isUnspaced && [...word].length === 1) return words.length > 1 ? [] : [`"${word}"*`];
      const isBeginning = !isUnspaced && isLast && isBeingTyped && word.length >= SHORTEST_BEGINNING;
      return [isBeginning ? `"${word}"*` : `"${word}"`];
    });
  });
  return parts.length > 0 ? [...new Set(parts)].join(" AND ") : null;
}

function stateOf(words: DatabaseSync, messages: DatabaseSync): { change: number; next: number | null } {
  const known = words.prepare("SELECT change, next FROM state").get();
  if (known) return known as { change: number; next: number | null };
  const { change } = messages.prepare("SELECT coalesce(max(number), 0) AS change FROM im_changes").get() as {
    change: number;
  };
  const state = { change, next: Number.MAX_SAFE_INTEGER };
  words.prepare("INSERT INTO state VALUES (1, ?, ?)").run(state.change, state.next);
  return state;
}

const encode = (answer: unknown) => new TextEncoder().encode(JSON.stringify(answer));

/** One of another form or damaged begins anew. */
function open(path: string): DatabaseSync {
  try {
    const words = connect(path);
    const { user_version: form } = words.prepare("PRAGMA user_version").get() as { user_version: number };
    if (form === 0 || form === FORM) return words;
    words.close();
  } catch (error) {
    console.warn("[backend] the index of messages can't be read and is made anew:", error);
  }
  for (const suffix of ["", "-wal", "-shm"]) rmSync(path + suffix, { force: true });
  return connect(path);
}

function connect(path: string): DatabaseSync {
  const words = new DatabaseSync(path, { timeout: 5_000 });
  words.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;");
  words.exec(SCHEMA);
  if ((words.prepare("PRAGMA user_version").get() as { user_version: number }).user_version === 0)
    words.exec(`PRAGMA user_version = ${FORM}`);
  return words;
}
