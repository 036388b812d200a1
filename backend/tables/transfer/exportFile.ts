/*
 * Turns what a person may see of a table into a file, and counts beforehand what such a file would
 * hold. Records and fields are worked out here, by the same helpers for both purposes; a thread
 * then writes them into a folder that `fromOwnFolder` provides, and the path returned from there
 * becomes the stream. A PDF takes two more steps: the thread's pages are printed by a hidden
 * browser page and, if there are several, joined by the thread.
 */
import type { ReadStream } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ThreadFailure, inThread } from "#machine/threads.ts";
import type { ExportRequest, ExportSelection, ExportStats } from "#protocol/api/table.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { fromOwnFolder } from "../../core/ownFolder.ts";
import { viewsOf } from "../catalog/viewRows.ts";
import { tableFailure } from "../failures.ts";
import type { StoredField } from "../fields.ts";
import type { AskedView } from "../query/asked.ts";
import { listedNumbers } from "../query/listedNumbers.ts";
import { namesIn } from "../query/people.ts";
import { WHOLE } from "../query/recordList.ts";
import { resolveDisplayedFields } from "#protocol/tables/displayedFields.ts";
import { type Admitted, fieldsFor } from "../rights.ts";
import type { FileToWrite } from "./writing/thread.ts";

const LIMITS = { megabytes: 1024, seconds: 600 };
/** What programs for workbooks take as the name of a sheet. */
const MOST_SHEET_LETTERS = 31;

/** What somebody may see of a table, as a file for other programs. */
export async function exportFile(
  backend: Backend,
  admitted: Admitted,
  request: ExportRequest,
  format: FileToWrite["format"],
  language: string,
): Promise<ReadStream> {
  const { db } = backend;
  const { table } = admitted;
  const records = await listRecords(backend, admitted, request);
  // Checked before a folder or a thread exists, and for PDF alone. Exactly as many records as the
  // limit still pass.
  if (format === "pdf" && records.length > TABLE_LIMITS.printed)
    throw tableFailure("EXPORT_TOO_LARGE", { values: { limit: TABLE_LIMITS.printed } });
  return fromOwnFolder(async (folder) => {
    // The thread gets the database's path and the records' numbers, not their values. An empty
    // `sheet_name` falls back to the table's name, while an empty `title` stays empty.
    const job: FileToWrite = {
      format,
      path: join(folder, "file"),
      database: db.path,
      table: { id: table.id, no: table.no },
      fields: exportedFields(backend, admitted, request),
      records,
      people: [...namesIn(db, table)],
      hasHeading: request.include_headers !== false,
      decimal: request.decimal_sign ?? ".",
      sheetName: sheetNameOf(request.sheet_name || table.name),
      title: request.title ?? table.name,
      orientation: request.orientation ?? "portrait",
      language,
    };
    const paths = await write(job);
    return format === "pdf" ? print(backend, paths, job.path) : paths[0]!;
  });
}

export async function exportStats(
  backend: Backend,
  admitted: Admitted,
  selection: ExportSelection,
): Promise<ExportStats> {
  return {
    record_count: (await listRecords(backend, admitted, selection)).length,
    field_count: exportedFields(backend, admitted, selection).length,
    total_records: admitted.table.record_count,
  };
}

async function write(job: FileToWrite | { join: string[]; path: string }): Promise<string[]> {
  const module = import.meta.resolve("./writing/thread.ts");
  // A `ThreadFailure` becomes PAYLOAD_TOO_LARGE whatever its code; other errors pass unchanged.
  return (await inThread(module, job, LIMITS).catch((error) => {
    throw error instanceof ThreadFailure ? failure("PAYLOAD_TOO_LARGE") : error;
  })) as string[];
}

/** Prints one run of records after the other: the browser needs much memory for each. */
async function print({ hiddenPages }: Backend, pages: readonly string[], path: string): Promise<string> {
  const printed: string[] = [];
  for (const page of pages) {
    const file = `${page}.pdf`;
    await writeFile(file, await hiddenPages.print(await readFile(page, "utf8")));
    printed.push(file);
  }
  // A single printed file is the answer as it is, and `path` stays unused.
  return printed.length === 1 ? printed[0]! : (await write({ join: printed, path }))[0]!;
}

function listRecords(
  backend: Backend,
  { table, role }: Admitted,
  { query = {}, record_ids, ...selection }: ExportSelection,
): Promise<Int32Array> {
  const view = viewFor(backend, table.id, selection);
  return listedNumbers(backend, { tableId: table.id, role, view, query, recordIds: record_ids });
}

function viewFor({ db }: Pick<Backend, "db">, tableId: string, { view_id }: ExportSelection): AskedView {
  const view = view_id ? viewsOf(db, tableId).find(({ id }) => id === view_id) : WHOLE;
  // An unknown view must not fall back to `WHOLE`, or the export would hold more than was asked
  // for.
  if (!view) throw failure("NOT_FOUND");
  return view;
}

function exportedFields(
  backend: Backend,
  admitted: Admitted,
  request: ExportSelection & Pick<ExportRequest, "field_ids">,
): StoredField[] {
  const fields = fieldsFor(backend, admitted);
  if (!request.field_ids) return resolveDisplayedFields(fields, viewFor(backend, admitted.table.id, request));
  // Keeps the order asked for and drops ids that the person may not see: "b", "x", "a" with fields
  // a and b gives b, a.
  return request.field_ids.flatMap((wanted) => fields.find(({ id }) => id === wanted) ?? []);
}

/**
 * Cutting may split a surrogate pair, so `toWellFormed` comes after `slice`. "'Q1/Q2'" becomes
 * "_Q1_Q2_"; a name of nothing but spaces becomes "Sheet1".
 */
const sheetNameOf = (name: string) =>
  name
    .replace(/[\\/*?:[\]]/g, "_")
    .replace(/^'|'$/g, "_")
    .slice(0, MOST_SHEET_LETTERS)
    .toWellFormed()
    .trim() || "Sheet1";
