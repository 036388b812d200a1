/*
 * Stores the errors that pages report, through one route for people signed in and one for
 * everybody else. Both check the body against the same schema and hand it to keep, which inserts
 * the events and trims the table in one transaction.
 */
import { z } from "zod";
import { CLIENT_ERRORS } from "#protocol/api/clientErrors.ts";
import type { BackendPart } from "../core/backend.ts";
import { answer, readBody } from "../core/http.ts";
import { createLimiter } from "../core/limiter.ts";
import { MINUTE, isoTime } from "../core/time.ts";

/** How many errors stay, the newest of them. */
const MAX_KEPT = 2000;
const MAX_ANONYMOUS_A_MINUTE = 10;

const MIGRATIONS = [
  `CREATE TABLE client_errors (
    id INTEGER PRIMARY KEY,
    user_id TEXT REFERENCES users (id) ON DELETE SET NULL,
    received_at TEXT NOT NULL,
    event TEXT NOT NULL
  ) STRICT;`,
];

/**
 * The fields of an event are free and end up as JSON text; only their number per report is
 * limited.
 */
const report = z.object({ events: z.array(z.record(z.string(), z.unknown())).max(100) });

/** Unexpected errors that the pages report. */
export const clientErrors: BackendPart = ({ api, db, sessions, now }) => {
  db.migrate("client-errors", MIGRATIONS);
  const anonymous = createLimiter(MAX_ANONYMOUS_A_MINUTE, MINUTE, now);

  api.post(CLIENT_ERRORS.REPORT, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    keep(userId, await readBody(c, report));
    return answer<typeof CLIENT_ERRORS.REPORT>(c);
  });

  api.post(CLIENT_ERRORS.REPORT_ANONYMOUS, async (c) => {
    // All anonymous senders share this one key, and it is taken before the body is read.
    anonymous.take("all");
    keep(null, await readBody(c, report));
    return answer<typeof CLIENT_ERRORS.REPORT_ANONYMOUS>(c);
  });

  function keep(userId: string | null, { events }: z.infer<typeof report>) {
    db.transaction(() => {
      for (const event of events)
        db.run`INSERT INTO client_errors (user_id, received_at, event)
          VALUES (${userId}, ${isoTime(now())}, ${JSON.stringify(event)})`;
      // With 2500 as the highest id, 1 to 500 go. On an empty table max(id) is null, and nothing
      // is deleted.
      db.run`DELETE FROM client_errors WHERE id <= (SELECT max(id) FROM client_errors) - ${MAX_KEPT}`;
    });
  }
};
