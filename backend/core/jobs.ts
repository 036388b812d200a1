import { newId } from "#protocol/ids.ts";
import type { Database } from "./database.ts";
import { ApiFailure, failure, failuresOf } from "./failure.ts";
import { isoTime } from "./time.ts";

export interface Job<Result> {
  id: string;
  /** "interrupted" when the backend ended before the work did: nothing begins anew by itself. */
  state: "running" | "done" | "failed" | "interrupted";
  /** The job's result; only of one that is done. */
  result: Result | null;
  /** Why there is no result, in words for its person. */
  failure: ApiFailure | null;
}

interface JobRow {
  id: string;
  state: Job<unknown>["state"];
  result: string | null;
  failure: string | null;
}

const jobFailure = failuresOf({
  JOB_INTERRUPTED: {
    status: 503,
    zh: "Norvane 在完成前已关闭，请重试",
    en: "Norvane was closed before this was finished. Please try again.",
  },
});

/** Work that somebody has asked for and comes back for, also after a reload or a restart. */
export function createJobs(db: Database, now: () => number) {
  db.migrate("jobs", [
    `CREATE TABLE jobs (
      id TEXT PRIMARY KEY,
      kind TEXT NOT NULL,
      user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
      state TEXT NOT NULL,
      result TEXT,
      failure TEXT,
      created_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX jobs_by_kind ON jobs (kind, created_at);
    CREATE INDEX jobs_by_user ON jobs (user_id);`,

    // what the next start needs to bring the work to its end
    `ALTER TABLE jobs ADD COLUMN about TEXT`,
  ]);
  db.run`UPDATE jobs SET state = 'interrupted' WHERE state = 'running'`;
  const ending = new AbortController();
  const running = new Set<Promise<void>>();

  const begin = (kind: string, userId: string, about?: object): string => {
    const id = newId(now());
    db.run`INSERT INTO jobs (id, kind, user_id, state, about, created_at)
      VALUES (${id}, ${kind}, ${userId}, 'running', ${about ? JSON.stringify(about) : null}, ${isoTime(now())})`;
    return id;
  };
  const attend = <Result>(work: Promise<Result>): Promise<Result> => {
    const ended: Promise<void> = work.then(
      () => void running.delete(ended),
      () => void running.delete(ended),
    );
    running.add(ended);
    return work;
  };

  return {
    /** Aborted once the backend ends, before its database closes; for work that is no job. */
    ending: ending.signal,

    /** Has the end wait for work that is no job, and that `ending` breaks off. */
    attend,

    /** Begins the work and answers the job's id. The result is kept as JSON. */
    start<Result>(
      kind: string,
      { userId }: { userId: string },
      work: (job: { id: string; signal: AbortSignal }) => Promise<Result>,
    ): string {
      const id = begin(kind, userId);
      const done = work({ id, signal: ending.signal })
        .then(
          (result) =>
            void db.run`UPDATE jobs SET state = 'done', result = ${JSON.stringify(result)}
            WHERE id = ${id}`,
        )
        .catch((error) => {
          // the next start says what became of it
          if (ending.signal.aborted) return;
          if (!(error instanceof ApiFailure)) console.error(`[backend] job "${kind}":`, error);
          const { code, text, details } = error instanceof ApiFailure ? error : failure("INTERNAL_ERROR");
          db.run`UPDATE jobs SET state = 'failed', failure = ${JSON.stringify([code, text, details])}
            WHERE id = ${id}`;
        });
      void attend(done);
      return id;
    },

    /**
     * Work whose person waits for its end, and of which no half may stay. When it fails, or the backend ends before it
     * does, `resume` gets `about` at the next start.
     */
    async run<Result>(
      kind: string,
      { userId, about }: { userId: string; about: object },
      work: (job: { id: string; signal: AbortSignal }) => Promise<Result>,
    ): Promise<Result> {
      const id = begin(kind, userId, about);
      const done = work({ id, signal: ending.signal }).then(
        (result) => {
          db.run`DELETE FROM jobs WHERE id = ${id}`;
          return result;
        },
        (error) => Promise.reject(ending.signal.aborted ? jobFailure("JOB_INTERRUPTED") : error),
      );
      return attend(done);
    },

    /** Mends what is left of `run`, one after the other. To be called once at the start. */
    resume<About extends object>(
      kind: string,
      mend: (job: { userId: string; about: About; signal: AbortSignal }) => Promise<void>,
    ) {
      const left = db.all<{ id: string; user_id: string; about: string }>`SELECT id, user_id, about FROM jobs
        WHERE kind = ${kind} AND about IS NOT NULL ORDER BY created_at, id`;
      const mendAll = async () => {
        for (const { id, user_id, about } of left) {
          if (ending.signal.aborted) return;
          const job = { userId: user_id, about: JSON.parse(about) as About, signal: ending.signal };
          await mend(job).then(
            () => void db.run`DELETE FROM jobs WHERE id = ${id}`,
            // the next start tries again
            (error) => console.error(`[backend] what is left of "${kind}":`, error),
          );
        }
      };
      void attend(mendAll());
    },

    /** Finds a job, only for the person who began it. */
    find<Result>(kind: string, id: string, userId: string): Job<Result> | undefined {
      const row = db.get<JobRow>`SELECT * FROM jobs WHERE id = ${id} AND kind = ${kind}
        AND user_id = ${userId}`;
      return row && readJob<Result>(row);
    },

    /** Forgets those of a kind that began before this time, and answers them. */
    forget<Result>(kind: string, before: number): Job<Result>[] {
      return db.all<JobRow>`DELETE FROM jobs WHERE kind = ${kind} AND created_at < ${isoTime(before)}
        AND state <> 'running' RETURNING *`.map((row) => readJob<Result>(row));
    },

    async close() {
      ending.abort();
      await Promise.all(running);
    },
  };
}

export type Jobs = ReturnType<typeof createJobs>;

function readJob<Result>({ id, state, result, failure: stored }: JobRow): Job<Result> {
  return {
    id,
    state,
    result: result === null ? null : (JSON.parse(result) as Result),
    failure: state === "interrupted" ? jobFailure("JOB_INTERRUPTED") : stored ? readFailure(stored) : null,
  };
}

const readFailure = (stored: string) =>
  new ApiFailure(...(JSON.parse(stored) as ConstructorParameters<typeof ApiFailure>));
