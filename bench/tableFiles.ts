import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { Worker } from "node:worker_threads";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { IMPORT_EXPORT, type ImportResult } from "#protocol/api/table.ts";
import { createTableClient } from "../backend/tables/testing.ts";
import { createXlsxFile } from "../backend/tables/transfer/writing/xlsxFile.ts";
import { startTestBackend } from "../backend/testing.ts";

const RECORDS = 100_000;
const COLUMNS = 40;
const STATUSES = ["open", "done", "late"];

/** As large as a table gets that still has to be quick: out into files, in from files, and what others notice of it. */
export default async function measureTableFiles(): Promise<Record<string, string>> {
  const folder = mkdtempSync(join(tmpdir(), "norvane-bench-"));
  const workbook = join(folder, "orders.xlsx");
  await writeWorkbook(workbook);
  const backend = await startTestBackend();
  try {
    const ann = await backend.signUp();
    const { id } = await backend.createTeam(ann);
    const tables = createTableClient(backend, id);
    const figures: Record<string, string> = {};

    const measure = async (name: string, path: string, bodyPath: string, answerPath: string) => {
      const pauses = monitorEventLoopDelay({ resolution: 1 });
      pauses.enable();
      let memory = 0;
      const watching = setInterval(() => (memory = Math.max(memory, process.memoryUsage().rss)), 50);
      const begun = performance.now();
      await send({
        url: `${backend.url}/api${path}`,
        headers: backend.headersOf(ann.token),
        bodyPath,
        answerPath,
      });
      const seconds = (performance.now() - begun) / 1000;
      pauses.disable();
      clearInterval(watching);
      const [pause, megabytes] = [pauses.max / 1e6, memory / 1e6].map(Math.round);
      figures[`tables: ${name}`] = `${seconds.toFixed(1)} s, longest pause ${pause} ms, ${megabytes} MB`;
    };
    const bringIn = async (name: string, file: string) => {
      const table = await tables.createTable(ann, { name });
      const answer = join(folder, "answer");
      await measure(name, IMPORT_EXPORT.IMPORT_FILE(table.id), file, answer);
      const { data } = JSON.parse(readFileSync(answer, "utf8")) as ApiEnvelope<ImportResult>;
      if (data?.created_count !== RECORDS) throw new Error(readFileSync(answer, "utf8").slice(0, 1000));
      return table.id;
    };

    const request = join(folder, "request");
    writeFileSync(
      request,
      JSON.stringify({ table_id: await bringIn("import of a workbook, 100,000 × 40", workbook) }),
    );
    await measure("export as a workbook", IMPORT_EXPORT.EXPORT_EXCEL, request, join(folder, "out.xlsx"));
    await measure("export as CSV", IMPORT_EXPORT.EXPORT_CSV, request, join(folder, "out.csv"));
    await bringIn("import of that CSV", join(folder, "out.csv"));
    return figures;
  } finally {
    await backend.close();
    rmSync(folder, { recursive: true });
  }
}

async function writeWorkbook(path: string) {
  const columns = Array.from({ length: COLUMNS }, (_, column) => column);
  const file = await createXlsxFile(path, { name: "Orders", widths: [], hasHeading: true });
  await file.write(file.row(columns.map((column) => `Column ${column}`)));
  for (let row = 0; row < RECORDS; row++)
    await file.write(
      file.row(
        columns.map((column) => {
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

interface Sent {
  url: string;
  headers: Record<string, string>;
  bodyPath: string;
  answerPath: string;
}

/** Asks from a thread of its own, so that only the backend's pauses are measured. */
const send = (sent: Sent) =>
  new Promise<void>((resolve, reject) => {
    const worker = new Worker(ASKING, { eval: true, workerData: sent });
    worker.once("error", reject);
    worker.once("exit", () => resolve());
  });

const ASKING = `
  const { workerData: { url, headers, bodyPath, answerPath } } = require("node:worker_threads");
  const { createWriteStream, openAsBlob } = require("node:fs");
  const { pipeline } = require("node:stream/promises");
  openAsBlob(bodyPath)
    .then((body) => fetch(url, { method: "POST", headers, body }))
    .then((answer) => pipeline(answer.body, createWriteStream(answerPath)));`;
