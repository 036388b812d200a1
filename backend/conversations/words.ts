// Runs in the thread "messages", which alone writes messageWords.db. The file can be deleted at any time.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { inTransaction } from "../core/inTransaction.ts";
import type { ReaderJobs } from "../core/reader.ts";
import { spread, WORDS_FORM } from "../core/words.ts";
import { nameOf } from "./preview.ts";
import { keyOf, type MessageRow, seqOf, SPAN, STATE } from "./schema.ts";
import { matchOf } from "./match.ts";

/** The form of the index's tables; rises with every change of them. */
const TABLES_FORM = 2;
const FORM = TABLES_FORM * 1000 + WORDS_FORM;

/** A search waits for no more than this to be written. */
const AT_ONCE = 2_000;

export interface WordsQuery {
  /** The words to find, as `termsOf` reads them: all of them must be there. */
  terms: readonly string[];
  userId: string;
  organizationId: string;
  /** Looks in one conversation alone, and there in what stands before this message. */
  within?: { no: number; before: number } | undefined;
  offset: number;
  most: number;
  /** How many hits to give in each conversation. */
  hits: number;
}

/** The person's conversations in which the words were found, the ones that were active last first. */
export interface WordsAnswer {
  places: { no: number; count: number; keys: number[] }[];
  /** The number of conversations in all. */
  conversations: number;
  messages: number;
}

export interface Progress {
  /** The change up to which everything can be found. */
  done: number;
  isBehind: boolean;
}

/** Three letters are the shortest beginning that is searched for, and the one that most words have. */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS state (id INTEGER PRIMARY KEY CHECK (id = 1), change INTEGER NOT NULL, next INTEGER) STRICT;
  CREATE VIRTUAL TABLE IF NOT EXISTS im_words USING fts5(words, content='', contentless_delete=1, detail=none,
    tokenize='ascii', prefix=3);`;

const jobs: ReaderJobs = ({ database, folder }) => {
  const messages = new DatabaseSync(database, { readOnly: true, timeout: 5_000 });
  const words = open(join(folder, "messageWords.db"));
  const remove = words.prepare("DELETE FROM im_words WHERE rowid = ?");
  const add = words.prepare("INSERT INTO im_words (rowid, words) VALUES (?, ?)");
  const changed = messages.prepare(`SELECT number, im_changes.key, content, metadata, type
    FROM im_changes LEFT JOIN im_messages USING (key) WHERE number > ? ORDER BY number LIMIT ${AT_ONCE}`);
  const earlier = messages.prepare(`SELECT key, content, metadata, type FROM im_messages
    WHERE key < ? ORDER BY key DESC LIMIT ${AT_ONCE}`);
  const seats = messages.prepare(`SELECT no, max(from_seq, cleared_seq) AS floor
    FROM conversation_members AS mine JOIN conversations USING (no)
    WHERE mine.organization_id = ? AND member_id = ? AND state <> ${STATE.AWAY}
    ORDER BY last_message_at DESC`);
  let take: (key: number) => void = () => undefined;
  // sorting hundreds of thousands of hits by their conversations would take longer than finding them
  words.aggregate("take", { start: 0, step: (count, key) => (take(key as number), (count as number) + 1) });
  const takeHits = words.prepare(
    "SELECT take(rowid) AS count FROM im_words WHERE im_words MATCH ? AND rowid BETWEEN ? AND ?",
  );

  return {
    /** Takes in what was written, and of older messages some, as long as a new index lacks them. */
    follow() {
      const state = stateOf(words, messages);
      return inTransaction(words, () => {
        const changes = takeChanges(state.change);
        const lacksOlder = state.next !== null && takeEarlier(state.next);
        return encode({ done: changes.done, isBehind: changes.isBehind || lacksOlder } satisfies Progress);
      });
    },
    find(query: WordsQuery) {
      const match = matchOf(query.terms);
      const places = match === null ? [] : placesWith(match, query);
      return encode({
        places: places.slice(query.offset, query.offset + query.most),
        conversations: places.length,
        messages: places.reduce((sum, { count }) => sum + count, 0),
      } satisfies WordsAnswer);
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

  function placesWith(match: string, { userId, organizationId, within, hits }: WordsQuery) {
    const members = seats.all(organizationId, userId) as unknown as { no: number; floor: number }[];
    const places = new Map(
      members.map(({ no, floor }) => [no, { no, floor, count: 0, keys: new Array<number>() }]),
    );
    // they come conversation by conversation, in each from the oldest to the newest
    let [place, behind] = [places.get(0), 0];
    take = (key) => {
      if (key >= behind) {
        const no = Math.floor(key / SPAN);
        [place, behind] = [places.get(no), keyOf(no + 1, 0)];
      }
      if (!place || seqOf(key) <= place.floor) return;
      place.count++;
      place.keys.push(key);
      if (place.keys.length >= hits * 2) place.keys.splice(0, hits);
    };
    const [start, end] = within
      ? [keyOf(within.no, 0), keyOf(within.no, within.before) - 1]
      : [0, Number.MAX_SAFE_INTEGER];
    takeHits.get(match, start, end);
    return [...places.values()]
      .filter(({ count }) => count > 0)
      .map(({ no, count, keys }) => ({ no, count, keys: keys.slice(-hits).toReversed() }));
  }
};

export default jobs;

type WordsRow = Pick<MessageRow, "key" | "type" | "metadata"> & { content: string | null };
type ChangedRow = WordsRow & { number: number };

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

/** Opens the index. One of another form or damaged begins anew. */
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
