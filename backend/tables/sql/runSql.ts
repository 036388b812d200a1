import { fork } from "node:child_process";
import { fileURLToPath } from "node:url";
import { withCompileCache } from "#machine/compileCache.ts";
import type { SqlAnswer, SqlRequest } from "#protocol/api/table.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { tableFailure } from "../failures.ts";
import { inTurn } from "../../core/inTurn.ts";
import { copiesFor } from "./copies.ts";
import type { SqlJob, SqlOutcome } from "./sqlProcess.ts";

const LONGEST = 5000;
const MOST_NAMED = 50;

/**
 * Answers a query that anybody may have written. It runs in a process that can be ended, on copies of the tables that
 * it names and the person may read, and can neither write nor see anything else.
 */
export function runSql(backend: Backend, who: Actor, request: SqlRequest): Promise<SqlAnswer> {
  // one at a time: each may need much memory
  return inTurn(`sql ${who.userId}`, async () => {
    const { copies, tables } = await copiesFor(backend, who, request);
    const outcome = await inProcess({ database: backend.db.path, copies, sql: request.sql });
    if ("refusal" in outcome) {
      const [, missing] = /^no such (table|column)/.exec(outcome.refusal) ?? [];
      const columns = copies.flatMap((copy) => ["id", ...copy.columns.map(({ name }) => name)]);
      const there = missing === "table" ? tables : missing ? [...new Set(columns)] : [];
      const names = there.slice(0, MOST_NAMED).map((name) => JSON.stringify(name));
      const reason = [outcome.refusal, names.length > 0 && `there are ${names.join(", ")}`];
      throw tableFailure("QUERY_REFUSED", { values: { reason: reason.filter(Boolean).join("; ") } });
    }
    return outcome;
  });
}

function inProcess(job: SqlJob): Promise<SqlOutcome> {
  return new Promise((resolve, reject) => {
    const program = fork(fileURLToPath(import.meta.resolve("./sqlProcess.ts")), {
      execArgv: ["--disable-warning=ExperimentalWarning"],
      env: withCompileCache(process.env),
      stdio: ["ignore", "ignore", "inherit", "ipc"],
    });
    const timer = setTimeout(() => program.kill("SIGKILL"), LONGEST);
    program.once("message", (outcome) => resolve(outcome as SqlOutcome));
    // one that can't be started says so more than once
    program.on("error", reject);
    program.once("exit", () => {
      clearTimeout(timer);
      // after an answer this changes nothing
      reject(tableFailure("QUERY_TOO_LARGE"));
    });
    program.send(job);
  });
}
