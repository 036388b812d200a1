// A process of its own, in which agents' queries run: nothing else could end one. It imports nothing of the backend.
import { constants, DatabaseSync, type SQLInputValue } from "node:sqlite";
import { pathToFileURL } from "node:url";
import { isMainThread, parentPort, Worker } from "node:worker_threads";
import { clockAt } from "#protocol/tables/dates.ts";

/** What a query sees of one table. All texts but the names are put together from fixed pieces and whole numbers. */
export interface TableCopy {
  /** The table's name in the query. */
  name: string;
  from: string;
  columns: { name: string; value: { text: string; values: (string | number)[] } }[];
  /** The records to copy; all without this. */
  only?: { column: "id" | "n"; values: readonly (string | number)[] };
}

export interface SqlJob {
  database: string;
  copies: readonly TableCopy[];
  sql: string;
}

export type SqlOutcome =
  | { columns: string[]; rows: (string | number | null)[][]; total_rows: number }
  /** The refusal in the database's words. */
  | { refusal: string };

const MOST_ROWS = 1000;
/** Characters of an answer. */
const MOST_TEXT = 2_000_000;
const LONGEST_LIFE = 10_000;
const MOST_MEMORY = 500 * 1024 * 1024;

if (isMainThread) {
  const guard = new Worker(new URL(import.meta.url));
  process.once("message", (job: SqlJob) => {
    const start = () => process.send!(outcomeOf(job), () => process.exit());
    guard.once("message", start);
    guard.postMessage("ready?");
  });
  process.once("disconnect", () => process.exit());
} else {
  // a query holds up the main thread, and may ask for more memory than the computer has
  const end = () => process.kill(process.pid, "SIGKILL");
  setInterval(() => {
    if (process.memoryUsage.rss() > MOST_MEMORY) end();
  }, 20);
  // the backend ends it sooner, unless it has ended itself
  setTimeout(end, LONGEST_LIFE);
  parentPort!.once("message", () => parentPort!.postMessage("ready"));
}

function outcomeOf({ database, copies, sql }: SqlJob): SqlOutcome {
  const connection = new DatabaseSync(":memory:", { timeout: 2000 });
  try {
    connection.prepare("ATTACH ? AS source").run(`${pathToFileURL(database).href}?mode=ro`);
    // what a query sorts counts as its memory, and fills nobody's disk
    connection.exec("PRAGMA temp_store = MEMORY; BEGIN");
    connection.function("by_clock", { deterministic: true }, byClock);
    for (const copy of copies) copyTable(connection, copy);
    connection.exec("COMMIT");
    connection.exec("DETACH source");
    connection.setAuthorizer((action) => (READING.has(action) ? constants.SQLITE_OK : constants.SQLITE_DENY));
    return read(connection, sql);
  } catch (error) {
    return { refusal: (error as Error).message };
  }
}

/** A time as the clocks of a zone show it, in the form of SQLite's own; days stay as they are. */
function byClock(time: unknown, zone: unknown): SQLInputValue {
  const instant = typeof time === "string" && time.length > 10 ? Date.parse(time) : Number.NaN;
  return Number.isNaN(instant) ? (time as SQLInputValue) : clockAt(instant, String(zone)).replace("T", " ");
}

const READING = new Set([
  constants.SQLITE_SELECT,
  constants.SQLITE_READ,
  constants.SQLITE_FUNCTION,
  constants.SQLITE_RECURSIVE,
]);

function copyTable(connection: DatabaseSync, { name, from, columns, only }: TableCopy) {
  const names = ["id", ...columns.map((column) => column.name)].map(quoted).join(", ");
  const values: SQLInputValue[] = columns.flatMap(({ value }) => value.values);
  connection.exec(`CREATE TABLE main.${quoted(name)} (${names})`);
  connection
    .prepare(
      `INSERT INTO main.${quoted(name)}
        SELECT ${["own.id", ...columns.map(({ value }) => value.text)].join(", ")} FROM source.${from} AS own
        ${only ? `WHERE own.${only.column} IN (SELECT value FROM json_each(?))` : ""} ORDER BY own.position`,
    )
    .run(...values, ...(only ? [JSON.stringify(only.values)] : []));
}

const quoted = (name: string) => `"${name.replaceAll('"', '""').replaceAll("\0", "")}"`;

function read(connection: DatabaseSync, sql: string): SqlOutcome {
  const statement = connection.prepare(sql);
  statement.setReturnArrays(true);
  const columns = statement.columns().map(({ name }) => name);
  const rows: (string | number | null)[][] = [];
  let [total, length] = [0, 0];
  for (const row of statement.iterate() as Iterable<unknown>) {
    total++;
    if (rows.length >= MOST_ROWS || length > MOST_TEXT) continue;
    const cells = (row as unknown[]).map((cell) =>
      cell instanceof Uint8Array ? Buffer.from(cell).toString("hex") : (cell as string | number | null),
    );
    length += JSON.stringify(cells).length;
    rows.push(cells);
  }
  return { columns, rows, total_rows: total };
}
