import type { Database } from "../core/database.ts";
import { KEPT_EVENTS, KEPT_TIME, TRIM_EVERY } from "./limits.ts";

export interface StoredEvent {
  /** Order of all events; the larger the later. */
  position: number;
  stream: string;
  /** The message as it goes out. */
  text: string;
}

const MIGRATIONS = [
  `CREATE TABLE gateway_events (
    position INTEGER PRIMARY KEY,
    stream TEXT NOT NULL,
    text TEXT NOT NULL
  ) STRICT;
  CREATE INDEX gateway_events_by_stream ON gateway_events (stream, position);
  CREATE TABLE gateway_losses (
    stream TEXT PRIMARY KEY,
    until INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE gateway_acknowledgements (
    user_id TEXT NOT NULL,
    position INTEGER NOT NULL,
    PRIMARY KEY (user_id, position)
  ) STRICT, WITHOUT ROWID;`,
];

/** Positions a millisecond. They hold the time, so that they go on rising when a data folder starts afresh. */
const PER_MILLISECOND = 1_000;

/** Before every event, but after "from the start". */
const BEFORE_ALL = 1;

export const toEventId = (position: number) =>
  `${Math.floor(position / PER_MILLISECOND)}-${position % PER_MILLISECOND}`;

/** Nothing for a text that is no event id. */
export function toPosition(eventId: unknown): number | undefined {
  const [, time, count] = /^(\d{1,13})-(\d{1,3})$/.exec(String(eventId)) ?? [];
  return time === undefined ? undefined : Number(time) * PER_MILLISECOND + Number(count);
}

/** Keeps the newest events of every stream, for clients that were away. */
export function createEventLog(db: Database, now: () => number) {
  db.migrate("gateway", MIGRATIONS);
  let last = db.get<{ last: number | null }>`SELECT max(position) AS last FROM gateway_events`?.last ?? 0;
  const sinceTrim = new Map<string, number>();

  const log = {
    nextPosition(): number {
      last = Math.max(last + 1, now() * PER_MILLISECOND);
      return last;
    },

    append(events: StoredEvent[]) {
      db.transaction(() => {
        for (const { position, stream, text } of events) {
          db.run`INSERT INTO gateway_events (position, stream, text) VALUES (${position}, ${stream}, ${text})`;
          const count = (sinceTrim.get(stream) ?? 0) + 1;
          sinceTrim.set(stream, count);
          if (count >= TRIM_EVERY) trim(stream);
        }
      });
    },

    /** Of all events, the newest that is stored. */
    newest: () =>
      db.get<{ last: number | null }>`SELECT max(position) AS last FROM gateway_events`?.last ?? 0,

    /** The stream's newest event. */
    newestOf(stream: string): number {
      const newest = db.get<{ position: number }>`SELECT position FROM gateway_events
        WHERE stream = ${stream} ORDER BY position DESC LIMIT 1`;
      return newest?.position ?? (lossOf(stream) || BEFORE_ALL);
    },

    /** True when events after this position are gone. "From the start" means what there still is. */
    hasLost: (stream: string, after: number) => after > 0 && after < lossOf(stream),

    /** Events of one stream, after one position and up to another. */
    read: (stream: string, after: number, until: number, limit: number) =>
      db.all<StoredEvent>`SELECT * FROM gateway_events
        WHERE stream = ${stream} AND position > ${after} AND position <= ${until}
        ORDER BY position LIMIT ${limit}`,

    /** Events of several streams in their common order. */
    readAll: (streams: string[], after: number, until: number, limit: number) =>
      db.all<StoredEvent>`SELECT * FROM gateway_events NOT INDEXED
        WHERE position > ${after} AND position <= ${until}
          AND stream IN (SELECT value FROM json_each(${JSON.stringify(streams)}))
        ORDER BY position LIMIT ${limit}`,

    acknowledge(userId: string, position: number) {
      db.run`INSERT OR IGNORE INTO gateway_acknowledgements (user_id, position) VALUES (${userId}, ${position})`;
    },

    isAcknowledged: (userId: string, position: number) =>
      db.get`SELECT 1 FROM gateway_acknowledgements
        WHERE user_id = ${userId} AND position = ${position}` !== undefined,

    dropOld() {
      const limit = (now() - KEPT_TIME) * PER_MILLISECOND;
      db.transaction(() => {
        db.run`INSERT OR REPLACE INTO gateway_losses (stream, until)
          SELECT stream, max(position) FROM gateway_events WHERE position < ${limit} GROUP BY stream`;
        db.run`DELETE FROM gateway_events WHERE position < ${limit}`;
        db.run`DELETE FROM gateway_acknowledgements WHERE position < ${limit}`;
      });
    },
  };

  const lossOf = (stream: string) =>
    db.get<{ until: number }>`SELECT until FROM gateway_losses WHERE stream = ${stream}`?.until ?? 0;

  function trim(stream: string) {
    sinceTrim.delete(stream);
    const oldest = db.get<{ position: number }>`SELECT position FROM gateway_events
      WHERE stream = ${stream} ORDER BY position DESC LIMIT 1 OFFSET ${KEPT_EVENTS}`;
    if (!oldest) return;
    db.run`DELETE FROM gateway_events WHERE stream = ${stream} AND position <= ${oldest.position}`;
    db.run`INSERT OR REPLACE INTO gateway_losses (stream, until) VALUES (${stream}, ${oldest.position})`;
  }

  log.dropOld();
  return log;
}

export type EventLog = ReturnType<typeof createEventLog>;
