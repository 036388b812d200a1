import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";
import { isDiskFull } from "#machine/fullDisk.ts";

/**
 * What brings an area's tables one step further. Where data of before can lie in two ways, it is a function that asks
 * whether a "table" or "table.column" `isThere`.
 */
export type MigrationStep = string | ((isThere: (name: string) => boolean) => string);

/**
 * The one SQLite file. Queries are tagged templates whose values are always bound, never pasted in:
 *
 *     db.get<{ name: string }>`SELECT name FROM users WHERE id = ${userId}`
 *
 * Everything here is synchronous, so what runs inside `transaction` cannot interleave with another request.
 */
export function openDatabase(path: string) {
  const connection = connect(path);
  const statements = connection.createTagStore();
  const prepared = createStatementCache(connection);
  const waiting = new Array<() => void>();

  return {
    path,
    get: <Row>(query: TemplateStringsArray, ...values: SQLInputValue[]) =>
      statements.get(query, ...values) as Row | undefined,
    all: <Row>(query: TemplateStringsArray, ...values: SQLInputValue[]) =>
      statements.all(query, ...values) as Row[],
    /** Answers how many rows changed. */
    run: (query: TemplateStringsArray, ...values: SQLInputValue[]) =>
      Number(statements.run(query, ...values).changes),

    /**
     * Runs a query of an area whose columns people make themselves. The text consists of fixed pieces and whole
     * numbers; whatever was typed or sent stands among the values.
     */
    query: <Row>({ text, values = [] }: { text: string; values?: SQLInputValue[] }) =>
      prepared(text).all(...values) as Row[],

    /** Does all of some work or nothing. `work` must not wait for anything; a transaction within another joins it. */
    transaction<Result>(work: () => Result): Result {
      if (connection.isTransaction) return work();
      connection.exec("BEGIN IMMEDIATE");
      try {
        const result = work();
        connection.exec("COMMIT");
        runWaiting();
        return result;
      } catch (error) {
        if (connection.isTransaction) connection.exec("ROLLBACK");
        waiting.length = 0;
        throw error;
      }
    },

    /** Does some work, and undoes it again: answers what would come of it. */
    rehearse<Result>(work: () => Result): Result {
      connection.exec("BEGIN IMMEDIATE");
      try {
        return work();
      } finally {
        if (connection.isTransaction) connection.exec("ROLLBACK");
        waiting.length = 0;
      }
    },

    /** Does after the transaction what must not happen when that is undone, such as telling the windows. */
    afterCommit(work: () => void) {
      waiting.push(work);
      if (!connection.isTransaction) runWaiting();
    },

    /** Runs whenever a trigger asks for it: `SELECT name();`. The change may still be undone. */
    onTrigger(name: string, work: () => void) {
      connection.function(name, () => {
        work();
        return null;
      });
    },

    /**
     * Brings an area's tables up to date. Each area numbers its own steps, by their place in the list: only
     * ever add to its end.
     */
    migrate(area: string, steps: readonly MigrationStep[]) {
      const row = this.get<{ version: number }>`SELECT version FROM migrations WHERE area = ${area}`;
      const done = row?.version ?? 0;
      if (done > steps.length)
        throw new Error(
          `A newer version of Norvane has written this data ("${area}"). Start that version again, ` +
            "or choose another data folder with NORVANE_DATA_DIR.",
        );
      if (done === steps.length) return;

      // A step that replaces a table drops the old one, which would delete every row that refers to it. Within
      // a transaction this setting can't be changed.
      connection.exec("PRAGMA foreign_keys = OFF");
      try {
        for (const [index, entry] of steps.entries()) {
          if (index < done) continue;
          this.transaction(() => {
            const step = typeof entry === "string" ? entry : entry((name) => isThere(connection, name));
            connection.exec(step);
            // reads the whole database, so only where rows can have lost what they refer to
            if (/\b(DROP TABLE|DELETE FROM)\b/i.test(step)) requireWholeReferences(connection, area);
            this.run`INSERT OR REPLACE INTO migrations (area, version) VALUES (${area}, ${index + 1})`;
          });
        }
      } finally {
        connection.exec("PRAGMA foreign_keys = ON");
      }
    },

    /**
     * Makes the file smaller by what was deleted, for `inSlices`. Some room stays, since it is soon used again.
     */
    *shrink() {
      const free = connection.prepare("PRAGMA freelist_count");
      while ((free.get() as { freelist_count: number }).freelist_count > SPARE_PAGES)
        yield connection.exec("PRAGMA incremental_vacuum(200)");
    },

    /** How long the write-ahead log may get before a write brings it into the file; 0 leaves that to others. */
    checkpointAfter(pages: number) {
      connection.exec(`PRAGMA wal_autocheckpoint = ${Math.trunc(pages)}`);
    },

    close() {
      // so that the file alone holds everything: whoever copies it has a backup
      connection.exec("PRAGMA wal_checkpoint(TRUNCATE)");
      connection.close();
    },
  };

  /**
   * Runs what waits for a transaction's end. What fails here can't undo what was stored, so the caller isn't told that
   * it failed.
   */
  function runWaiting() {
    for (const work of waiting.splice(0))
      try {
        work();
      } catch (error) {
        console.error("[backend] after a change was stored:", error);
      }
  }
}

const SPARE_PAGES = 2000;
const STATEMENTS_KEPT = 500;

/** The statements used last stay prepared. */
function createStatementCache(connection: DatabaseSync) {
  const statements = new Map<string, StatementSync>();
  return (text: string) => {
    const statement = statements.get(text) ?? connection.prepare(text);
    statements.delete(text);
    statements.set(text, statement);
    if (statements.size > STATEMENTS_KEPT) statements.delete(statements.keys().next().value!);
    return statement;
  };
}

function connect(path: string): DatabaseSync {
  try {
    const connection = new DatabaseSync(path, { enableForeignKeyConstraints: true, timeout: 5000 });
    letShrink(connection);
    // with a write-ahead log, NORMAL loses nothing when the program dies, and never corrupts
    connection.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;");
    connection.exec(
      "CREATE TABLE IF NOT EXISTS migrations (area TEXT PRIMARY KEY, version INTEGER NOT NULL)",
    );
    return connection;
  } catch (error) {
    if (isDiskFull(error))
      throw new Error(`The disk that holds ${path} is full. Free some space, then start Norvane again.`, {
        cause: error,
      });
    const reason = error instanceof Error ? error.message : String(error);
    throw new Error(
      `The database ${path} can't be used (${reason}). Put a copy of it in its place, ` +
        "or choose another data folder with NORVANE_DATA_DIR.",
      { cause: error },
    );
  }
}

/** Files made before this was thought of are written anew once, where that takes less than a second. */
function letShrink(connection: DatabaseSync) {
  const read = (name: string) => Number(Object.values(connection.prepare(`PRAGMA ${name}`).get()!)[0]);
  // counts for a file that is empty yet, or that is written anew
  connection.exec("PRAGMA auto_vacuum = INCREMENTAL");
  if (read("auto_vacuum") !== 0 || read("page_count") > 25_000) return;
  try {
    connection.exec("VACUUM");
  } catch (error) {
    console.warn("[backend] the database stays as large as it is:", error);
  }
}

function isThere(connection: DatabaseSync, name: string): boolean {
  const [table = "", column] = name.split(".");
  const columns = connection.prepare("SELECT name FROM pragma_table_info(?)").all(table);
  return column ? columns.some((found) => found.name === column) : columns.length > 0;
}

function requireWholeReferences(connection: DatabaseSync, area: string) {
  const lost = connection.prepare("PRAGMA foreign_key_check").get();
  if (lost)
    throw new Error(`The data of "${area}" can't be brought up to date: "${lost.table}" would lose rows.`);
}

export type Database = ReturnType<typeof openDatabase>;
