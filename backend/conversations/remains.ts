import type { Backend } from "../core/backend.ts";
import { inSlices } from "../core/slices.ts";
import { MINUTE, every } from "../core/time.ts";
import { PICTURE_CONTEXT } from "./conversationRecords.ts";
import { keyOf, SPAN } from "./schema.ts";
import { FILE_CONTEXT } from "./sending.ts";

const AT_ONCE = 200;

/**
 * Removes what is left of conversations that have gone, with their files, in the pauses of other work. Answers the
 * function that ends it; what is still there goes after the next start.
 */
export function removeRemains(backend: Backend): () => void {
  const { db, storage } = backend;
  let isClosed = false;
  let isAtWork = false;
  work();
  const end = every(MINUTE, work);
  return () => {
    isClosed = true;
    end();
  };

  function work() {
    if (isAtWork || !db.get`SELECT 1 FROM gone_conversations`) return;
    isAtWork = true;
    inSlices(steps())
      .catch((error: unknown) => console.error("[backend] old messages could not be removed:", error))
      .finally(() => (isAtWork = false));
  }

  function* steps() {
    const gone = db.all<{ no: number; id: string }>`SELECT * FROM gone_conversations`;
    for (const { no, id } of gone) {
      while (!isClosed && removeSome(no)) yield;
      if (isClosed) return;
      db.transaction(() => {
        storage.drop(PICTURE_CONTEXT, id);
        db.run`DELETE FROM gone_conversations WHERE no = ${no}`;
      });
      yield;
    }
  }

  /** Removes some of what is left, and answers whether there may be more. */
  function removeSome(no: number): boolean {
    return db.transaction(() => {
      const rows = db.all<{ key: number; ref: string; type: number }>`SELECT key, ref, type FROM im_messages
        WHERE key BETWEEN ${keyOf(no, 0)} AND ${keyOf(no, SPAN - 1)} ORDER BY key LIMIT ${AT_ONCE}`;
      const last = rows.at(-1);
      if (!last) return false;
      for (const { ref, type } of rows) if (type === 2 || type === 3) storage.drop(FILE_CONTEXT, ref);
      const first = rows[0]!.key;
      db.run`DELETE FROM im_reactions WHERE key BETWEEN ${first} AND ${last.key}`;
      db.run`DELETE FROM im_messages WHERE key BETWEEN ${first} AND ${last.key}`;
      db.run`INSERT INTO im_changes (key) SELECT value FROM json_each(${JSON.stringify(rows.map(({ key }) => key))})`;
      return true;
    });
  }
}
