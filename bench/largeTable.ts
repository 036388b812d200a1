/*
 * Writes a workbook of 100,000 rows, starts a backend in a child process and times it with long
 * transfers and with small requests. Each long request leaves from a worker thread and is framed
 * by the messages "begin" and "end", after which the child answers with its longest pause and its
 * memory. Small requests go from the main thread through `ask`. Files in one temporary folder link
 * the steps: the workbook becomes a table, that table becomes a CSV, and the CSV is brought in
 * again. The figures end up as readable text under their labels.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import {
  FIELD,
  IMPORT_EXPORT,
  type ImportResult,
  RECORD,
  TABLE,
  VIEW,
  type ViewRecordsResponse,
} from "#protocol/api/table.ts";
import type { TableField, TableInfo, TableRecord, TableView } from "#protocol/tables/model.ts";
import { createXlsxFile } from "../backend/tables/transfer/writing/xlsxFile.ts";
import { ONE_ARENA } from "../host/launcher/programs.ts";
import type { BackendLoad, BackendStarted } from "./programs/backend.ts";

/**
 * An import counts as done only if it reports exactly this number. The label of the first import
 * spells out both sizes, so it has to change along with these constants.
 */
const RECORDS = 100_000;
const COLUMNS = 40;
const STATUSES = ["open", "done", "late"];

/** As large as a table gets that still has to be quick: out into files, in from files, and what others notice of it. */
export default async function measureLargeTable(): Promise<Record<string, string>> {
  const folder = mkdtempSync(join(tmpdir(), "norvane-bench-"));
  const workbook = join(folder, "orders.xlsx");
  await writeWorkbook(workbook);
  const program = fork(join(import.meta.dirname, "programs/backend.ts"), {
    env: { ...process.env, ...ONE_ARENA },
  });
  // Takes one message from the child: first the start, later one load for each "end". `once` hears
  // only what arrives after the call, so it has to be called in the same turn as the `send` it
  // answers.
  const told = async () => (await once(program, "message"))[0] as unknown;
  const { url, headers, organizationId } = (await told()) as BackendStarted;
  try {
    const figures: Record<string, string> = {};
    // Throws the envelope's message when there is no data, so a refused request ends the run. The
    // HTTP status itself isn't looked at.
    const ask = async <Data>(method: string, path: string, body?: object): Promise<Data> => {
      const answer = await fetch(`${url}/api${path}`, {
        method,
        headers: { ...headers, "Content-Type": "application/json" },
        ...(body && { body: JSON.stringify(body) }),
      });
      const { data, message } = (await answer.json()) as ApiEnvelope<Data>;
      if (data === undefined || data === null) throw new Error(`${path}: ${message}`);
      return data;
    };

    // Body and answer are both paths, so a whole workbook and a few bytes of JSON take the same
    // way and neither passes through this thread. The time includes starting the worker and
    // writing the answer to disk.
    const measure = async (name: string, path: string, bodyPath: string, answerPath: string) => {
      program.send("begin");
      const begun = performance.now();
      await send({ url: `${url}/api${path}`, headers, bodyPath, answerPath });
      const seconds = (performance.now() - begun) / 1000;
      program.send("end");
      const { pause, memory } = (await told()) as BackendLoad;
      figures[`tables: ${name}`] =
        `${seconds.toFixed(1)} s, longest pause ${Math.round(pause)} ms, ${Math.round(memory)} MB`;
    };
    // Every import gets a new table, whose id is returned for the steps that follow. The file
    // "answer" is written over each time.
    const bringIn = async (name: string, file: string) => {
      const table = await ask<TableInfo>("POST", String(TABLE.CREATE), {
        organization_id: organizationId,
        name,
      });
      const answer = join(folder, "answer");
      await measure(name, IMPORT_EXPORT.IMPORT_FILE(table.id), file, answer);
      const { data } = JSON.parse(readFileSync(answer, "utf8")) as ApiEnvelope<ImportResult>;
      // The worker stores an error's body just like a good answer, so the count is what proves the
      // import. The message is cut to 1,000 characters because the answer may be long.
      if (data?.created_count !== RECORDS) throw new Error(readFileSync(answer, "utf8").slice(0, 1000));
      return table.id;
    };

    const request = join(folder, "request");
    const tableId = await bringIn("import of a workbook, 100,000 × 40", workbook);
    // Both exports send this same body. It is replaced below, once they are through, by the one
    // for the statistics.
    writeFileSync(request, JSON.stringify({ table_id: tableId }));
    await measure("export as a workbook", IMPORT_EXPORT.EXPORT_EXCEL, request, join(folder, "out.xlsx"));
    await measure("export as CSV", IMPORT_EXPORT.EXPORT_CSV, request, join(folder, "out.csv"));
    const { fields } = await ask<{ fields: TableField[] }>("GET", FIELD.LIST(tableId));
    const { views } = await ask<{ views: TableView[] }>("GET", VIEW.LIST(tableId));
    const columns = fields.map(({ id }) => ({ field_id: id, func: "Unique" }));
    writeFileSync(request, JSON.stringify({ columns }));
    await measure("statistics of all fields", VIEW.STATISTICS(views[0]!.id), request, join(folder, "answer"));
    // This changes cells, so it comes after the exports: the CSV still holds the table as it was
    // imported.
    Object.assign(figures, await measureAnswers(ask, fields, views[0]!.id));
    await bringIn("import of that CSV", join(folder, "out.csv"));
    return figures;
  } finally {
    // The folder can go only after the child has exited, since until then it may still have files
    // open there.
    program.send("close");
    await once(program, "exit");
    rmSync(folder, { recursive: true });
  }
}

/** What people wait for while they work in it. */
async function measureAnswers(
  ask: <Data>(method: string, path: string, body?: object) => Promise<Data>,
  fields: readonly TableField[],
  viewId: string,
): Promise<Record<string, string>> {
  const path = VIEW.RECORDS(viewId);
  const read = (query: object) => ask<ViewRecordsResponse>("POST", path, { page_size: 100, ...query });
  const timed = async (work: () => Promise<unknown>) => {
    const begun = performance.now();
    await work();
    return performance.now() - begun;
  };
  // The middle of the sorted times, so single outliers don't count. With 100 edits this is the
  // 51st, with 27 pages the 14th.
  const half = (times: number[]) => times.toSorted((one, other) => one - other)[times.length >> 1]!;
  // Taken apart from the others, so that what only a first request costs isn't lost in their
  // median.
  const first = await timed(() => read({ page: 1 }));
  const pages: number[] = [];
  // Pages 1, 38, 75 and so on up to 963: 27 samples spread over the 1,000 pages that 100,000
  // records fill.
  for (let page = 1; page < 1000; page += 37) pages.push(await timed(() => read({ page })));

  // Relies on the fields coming in the order of the workbook's columns: 0 is text, 1 a number, 2
  // the skipped date, 3 a status.
  const [text, number, , choice] = fields.map(({ id }) => id);
  // Row 27, for example, meets all three: its number is 27 × 1, 27 % 3 is 0 and so "open", and
  // "Order 27 0" contains a 7.
  const filters = [
    { id: "1", field_id: number, operator: "greater_than", value: 10 },
    { id: "2", field_id: choice, operator: "is", value: STATUSES[0] },
    { id: "3", field_id: text, operator: "contains", value: "7" },
  ];
  // Column 6 is a number again, as 6 % 5 is 1, and holds six times the row.
  const sorts = [{ field_id: fields[6]!.id, direction: "desc" }];
  const asked = await timed(() => read({ filters, sorts }));

  const { records } = await read({ page: 500 });
  const edits: number[] = [];
  for (const { id } of records as readonly TableRecord[])
    edits.push(
      await timed(() =>
        ask("POST", String(RECORD.BULK_UPDATE), { updates: [{ record_id: id, fields: { [text!]: "new" } }] }),
      ),
    );
  return {
    "tables: a page of 100 anywhere": `${half(pages).toFixed(0)} ms, ${Math.max(...pages).toFixed(0)} at most, the first one ${first.toFixed(0)}`,
    "tables: with three rules and another order": `${asked.toFixed(0)} ms`,
    "tables: one cell changed": `${half(edits).toFixed(1)} ms`,
  };
}

async function writeWorkbook(path: string) {
  const columns = Array.from({ length: COLUMNS }, (_, column) => column);
  const file = await createXlsxFile(path, { name: "Orders", widths: [], hasHeading: true, formats: [] });
  await file.write(file.row(columns.map((column) => `Column ${column}`)));
  for (let row = 0; row < RECORDS; row++)
    await file.write(
      file.row(
        columns.map((column) => {
          // The column picks the kind and the row the value, so a column keeps one type all the
          // way down. Row 7 has 7 × 6 = 42 in column 6, and "done" in column 8, as 8 % 5 is 3 and
          // 7 % 3 is 1.
          const kinds = [
            `Order ${row} ${column}`,
            row * column,
            { value: 46_000 + (row % 500), style: "date" as const },
            STATUSES[row % STATUSES.length]!,
            row % 2 === 0,
          ];
          return kinds[column % kinds.length]!;
        }),
      ),
    );
  await file.close();
}

/**
 * Goes to the worker as `workerData`, which is cloned, so it may hold plain data but no functions.
 */
interface Sent {
  url: string;
  headers: Record<string, string>;
  bodyPath: string;
  answerPath: string;
}

/** Asks from a thread of its own, so that only the backend's pauses are measured. */
const send = (sent: Sent) =>
  new Promise<void>((resolve, reject) => {
    // A rejection nobody handles in the worker arrives here as "error". The "exit" that follows
    // then changes nothing, because the promise is already settled.
    const worker = new Worker(ASKING, { eval: true, workerData: sent });
    worker.once("error", reject);
    worker.once("exit", () => resolve());
  });

/**
 * Run as a CommonJS script, hence `require`. The body is read from disk as it is sent and the
 * answer is piped to disk, so large files needn't fit in memory. The thread ends by itself when
 * nothing is left to do.
 */
const ASKING = `
  const { workerData: { url, headers, bodyPath, answerPath } } = require("node:worker_threads");
  const { createWriteStream, openAsBlob } = require("node:fs");
  const { pipeline } = require("node:stream/promises");
  openAsBlob(bodyPath)
    .then((body) => fetch(url, { method: "POST", headers, body }))
    .then((answer) => pipeline(answer.body, createWriteStream(answerPath)));`;
