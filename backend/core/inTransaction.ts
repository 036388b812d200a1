import type { DatabaseSync } from "node:sqlite";

/** Does all of some work in a database or nothing, for files that one thread writes. */
export function inTransaction<Result>(db: DatabaseSync, work: () => Result): Result {
  db.exec("BEGIN");
  try {
    const result = work();
    db.exec("COMMIT");
    return result;
  } catch (error) {
    // on a full disk SQLite has undone it already
    if (db.isTransaction) db.exec("ROLLBACK");
    throw error;
  }
}
