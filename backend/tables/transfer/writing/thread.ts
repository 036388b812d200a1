// Runs in a thread of its own, beside what people do with the table.
import { once } from "node:events";
import { createWriteStream } from "node:fs";
import { writeFile } from "node:fs/promises";
import { finished } from "node:stream/promises";
import type { TableRecord } from "#protocol/tables/model.ts";
import type { DecimalSign } from "#protocol/tables/numberText.ts";
import { CSV_BEGIN, csvLines } from "../../../core/csv.ts";
import type { StoredField } from "../../fields.ts";
import { openSource } from "../../query/source.ts";
import { readRecords } from "../../recordRows.ts";
import type { TableRow } from "../../schema.ts";
import {
  amountFormat,
  csvWriter,
  jsonWriter,
  type PeopleNames,
  sheetWriter,
  shownWriter,
  type WriteCell,
} from "./cellValues.ts";
import { joinPdfs } from "./joinPdfs.ts";
import { htmlPage, type PrintedTable } from "./printedTable.ts";
import { createXlsxFile } from "./xlsxFile.ts";

export interface FileToWrite extends PrintedTable {
  format: "csv" | "excel" | "pdf" | "json";
  /** The path of the file. Of a PDF a piece of this name, with its number behind it, for each run of records. */
  path: string;
  database: string;
  table: Pick<TableRow, "id" | "no">;
  /** The fields in the order of the columns. */
  fields: readonly StoredField[];
  /** The numbers of the records, in their order. */
  records: Int32Array;
  people: readonly (readonly [id: string, name: string])[];
  hasHeading: boolean;
  /** The decimal sign of a CSV file. */
  decimal: DecimalSign;
  sheetName: string;
  /** The language of whoever reads a PDF, or a CSV file with decimal commas. */
  language: string;
}

/** How many records the browser draws at once. */
const PRINTED_AT_ONCE = 5000;
const READ_AT_ONCE = 500;

/** Writes a file, and answers the paths of what it has written. */
export default async function write(job: FileToWrite | { join: string[]; path: string }): Promise<string[]> {
  if ("join" in job) {
    await joinPdfs(job.join, job.path);
    return [job.path];
  }
  switch (job.format) {
    case "csv":
      return [await writeText(job.path, csvOf(job))];
    case "json":
      return [await writeText(job.path, jsonOf(job))];
    case "excel":
      return [await writeWorkbook(job)];
    case "pdf":
      return writePages(job);
  }
}

async function writeText(path: string, parts: Iterable<string>): Promise<string> {
  const file = createWriteStream(path);
  for (const part of parts) if (!file.write(part)) await once(file, "drain");
  file.end();
  await finished(file);
  return path;
}

function* csvOf(job: FileToWrite): Generator<string> {
  const lineOf = csvLines(job.decimal);
  yield CSV_BEGIN + (job.hasHeading ? lineOf(job.fields.map(({ name }) => name)) : "");
  for (const some of rowsOf(job, csvWriter(job.decimal, job.language))) yield some.map(lineOf).join("");
}

function* jsonOf(job: FileToWrite): Generator<string> {
  let before = "[";
  for (const some of rowsOf(job, jsonWriter))
    for (const row of some) {
      const record = Object.fromEntries(job.fields.map(({ name }, column) => [name, row[column]]));
      yield before + JSON.stringify(record, null, 2);
      before = ",\n";
    }
  yield before === "[" ? "[]\n" : "]\n";
}

async function writeWorkbook(job: FileToWrite): Promise<string> {
  const widths = job.fields.map(({ name, width }) =>
    width === null ? Math.min(40, Math.max(14, name.length * 2)) : Math.round(width / 8),
  );
  const { sheetName: name, hasHeading } = job;
  const formatOf = (field: StoredField) => amountFormat(field, job.language);
  const formats = [...new Set(job.fields.flatMap((field) => formatOf(field) ?? []))];
  const file = await createXlsxFile(job.path, { name, widths, hasHeading, formats });
  if (hasHeading) await file.write(file.row(job.fields.map((field) => field.name)));
  const writerFor = (field: StoredField, people: PeopleNames) =>
    sheetWriter(field, people, formats.indexOf(formatOf(field) ?? ""));
  for (const some of rowsOf(job, writerFor)) await file.write(some.map(file.row).join(""));
  await file.close();
  return job.path;
}

async function writePages(job: FileToWrite): Promise<string[]> {
  const paths: string[] = [];
  let rows: string[][] = [];
  const writePage = async () => {
    const path = `${job.path}${paths.length}`;
    await writeFile(path, htmlPage(job, rows, paths.length === 0));
    paths.push(path);
    rows = [];
  };
  for (const some of rowsOf(job, shownWriter(job.language))) {
    rows.push(...some);
    if (rows.length >= PRINTED_AT_ONCE) await writePage();
  }
  if (rows.length > 0 || paths.length === 0) await writePage();
  return paths;
}

/** Some rows at a time: a long reading would keep the database from tidying up. */
function* rowsOf<Written>(
  { database, table, fields, records, people }: FileToWrite,
  writerFor: (field: StoredField, people: ReadonlyMap<string, string>) => WriteCell<Written>,
): Generator<Written[][]> {
  const source = openSource(database);
  const names = new Map(people);
  const columns = fields.map((field) => ({ id: field.id, write: writerFor(field, names) }));
  const rowOf = ({ fields: cells }: TableRecord) =>
    columns.map(({ id, write: writeCell }) => writeCell(cells[id]));
  for (let at = 0; at < records.length; at += READ_AT_ONCE)
    yield readRecords(source, table, fields, [...records.subarray(at, at + READ_AT_ONCE)]).map(rowOf);
}
