import type { Database } from "../core/database.ts";
import {
  DROPPED_AT_ONCE,
  KEPT_BYTES,
  KEPT_EVENTS,
  KEPT_TIME,
  MEASURED_AT_ONCE,
  TRIM_EVERY,
} from "./limits.ts";

export interface StoredEvent {
  /** The event's place in the order of all; the larger the later. */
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
  `DROP TABLE gateway_acknowledgements;`,
];

/** Positions a millisecond. They hold the time, so that they go on rising when a data folder starts afresh. */
const PER_MILLISECOND = 1_000;

/** A position before every event, but after "from the start". */
const BEFORE_ALL = 1;

export const toEventId = (position: number) =>
  `${Math.floor(position / PER_MILLISECOND)}-${position % PER_MILLISECOND}`;

/** The place in the log from which the events after this moment follow. */
export const placeAt = (time: number) => toEventId(Math.max(0, time) * PER_MILLISECOND);

/** The position of an event id; nothing for a text that is none. */
export function toPosition(eventId: unknown): number | undefined {
  const [, time, count] = /^(\d{1,13})-(\d{1,3})$/.exec(String(eventId)) ?? [];
  return time === undefined ? undefined : Number(time) * PER_MILLISECOND + Number(count);
}

/** Keeps the newest events of every stream, for clients that were away. */
export function createEventLog(db: Database, now: () => number, keptBytes = KEPT_BYTES) {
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

    /** The newest of all events that is stored. */
    newest: () =>
      db.get<{ last: number | null }>`SELECT max(position) AS last FROM gateway_events`?.last ?? 0,

    /** The stream's newest event. */
    newestOf(stream: string): number {
      const newest = db.get<{ position: number }>`SELECT position FROM gateway_events
        WHERE stream = ${stream} ORDER BY position DESC LIMIT 1`;
      return newest?.position ?? (lossOf(stream) || BEFORE_ALL);
    },

    /** Whether events after this position are gone. "From the start" means what there still is. */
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

    /**
     * Drops what is too old, and the oldest of what takes too much room. After a long absence that is work for
     * minutes, so it goes in small steps: whoever calls it does something else in between.
     */
    *dropOld() {
      const expired = (now() - KEPT_TIME) * PER_MILLISECOND;
      while (drop(expired)) yield;
      let from = last + 1;
      for (let bytes = 0; from > 0 && bytes < keptBytes; yield) {
        const newest = measure(from);
        bytes += newest.bytes;
        from = newest.from;
      }
      while (drop(from)) yield;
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

  /** Drops some of the events before this position. False when there are none. */
  function drop(before: number): boolean {
    const until = db.get<{ position: number }>`SELECT max(position) AS position FROM
      (SELECT position FROM gateway_events WHERE position < ${before} ORDER BY position LIMIT ${DROPPED_AT_ONCE})`;
    if (!until?.position) return false;
    db.transaction(() => {
      db.run`INSERT OR REPLACE INTO gateway_losses (stream, until)
        SELECT stream, max(position) FROM gateway_events NOT INDEXED WHERE position <= ${until.position} GROUP BY stream`;
      db.run`DELETE FROM gateway_events WHERE position <= ${until.position}`;
    });
    return true;
  }

  /** The size of some of the events before this position, and where they begin: at 0 when there are no more. */
  function measure(before: number): { from: number; bytes: number } {
    const found = db.get<{ first: number | null; bytes: number | null }>`
      SELECT min(position) AS first, sum(size) AS bytes FROM
      (SELECT position, octet_length(text) AS size FROM gateway_events
        WHERE position < ${before} ORDER BY position DESC LIMIT ${MEASURED_AT_ONCE})`;
    return { from: found?.first ?? 0, bytes: found?.bytes ?? 0 };
  }

  return log;
}

export type EventLog = ReturnType<typeof createEventLog>;
