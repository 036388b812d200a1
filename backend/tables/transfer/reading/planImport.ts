import { closeSync, openSync, writeSync } from "node:fs";
import type { ImportColumn, ImportIssue, NumberForm } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import { ownTimeZone } from "#protocol/tables/dates.ts";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { CellValue, FieldOptions } from "#protocol/tables/model.ts";
import { NO_SETTINGS, type StoredField } from "../../fields.ts";
import { openSource } from "../../query/source.ts";
import { checkCells, type CheckedCells } from "../../records/checkCells.ts";
import { refusalText } from "../../records/refusals.ts";
import type { TableRow } from "../../schema.ts";
import { belowHeading } from "./heading.ts";
import { createIssues, issueText, problemIssue, sheetIssues } from "./issues.ts";
import { newChoicesOf, peopleNames, recordFinder, recordNames } from "./lookUps.ts";
import { createCellReader, type Names, type ReadCell, UnknownName } from "./readCells.ts";
import { readRows, type TableFile } from "./readRows.ts";
import { type FileCell, UnreadFile } from "./rows.ts";

export interface FileToPlan {
  file: TableFile;
  mapping: readonly ImportColumn[];
  /** The fields that the person may see. */
  fields: readonly StoredField[];
  table: TableRow;
  /** The path of the database, only to be read. */
  database: string;
  /** Whom cells can name. */
  people: readonly (readonly [id: string, name: string])[];
  /** Ids of link fields whose other table the person may read: titles of others are nothing to try out. */
  readableLinks: readonly string[];
  skipsErrors: boolean;
  /** Id of the field by which records are found again. */
  keyFieldId?: string | undefined;
  language: string;
  /** Where the plan is written. */
  path: string;
}

/** All rows are checked; only writing is left. The records stand in the file, a slice in each line. */
export interface ImportPlan {
  newFields: PlannedField[];
  /** The ids of the fields in the order of a record's cells. */
  fieldIds: string[];
  /** Choices that fields don't offer yet, by the ids of the fields. */
  newChoices: Record<string, string[]>;
  /** How many records the file holds, and how many of them are new. */
  total: number;
  created: number;
  skipped: number;
  issues: ImportIssue[];
}

interface PlannedField {
  id: string;
  name: string;
  field_type: FieldType;
  options: FieldOptions;
}

export interface PlannedSlice {
  create: PlannedRecord[];
  update: (PlannedRecord & { id: string })[];
}

interface PlannedRecord {
  row: number;
  cells: (CellValue | null)[];
}

/** How many records the main thread writes at once. */
const AT_ONCE = 100;
/** A small workbook can name the same long text in millions of cells. */
const MOST_BYTES = 2 * 1024 ** 3;

interface Target {
  /** The index of the column. */
  index: number;
  field: StoredField;
  read: ReadCell;
}

/** Reads and checks a whole file. */
export async function planImport(job: FileToPlan): Promise<ImportPlan> {
  const { language, skipsErrors, table } = job;
  const source = openSource(job.database);
  const newFields: PlannedField[] = [];
  const targets = job.mapping.flatMap((one): Target[] => {
    if (one.is_skipped) return [];
    const field = job.fields.find(({ id }) => id === one.field_id) ?? planField(one);
    return [{ index: one.index, field, read: createCellReader(field, one.writing, namesFor(field)) }];
  });
  const fields = targets.map(({ field }) => field);
  const keyField = fields.find(({ id }) => id === job.keyFieldId);
  const findRecord = keyField && recordFinder(source, table, keyField);
  const choices = newChoicesOf(fields);
  const issues = createIssues();
  const out = openSync(job.path, "w");
  let [total, created, bytes] = [0, 0, 0];
  let slice: { row: number; fields: Record<string, unknown> }[] = [];

  const below = belowHeading(
    () => undefined,
    (cells, row) => {
      total++;
      const record = recordOf(cells, row);
      if (record) slice.push({ row, fields: record });
      if (slice.length >= AT_ONCE) planSlice();
      // nobody reads more than that, and no table takes more
      return (skipsErrors || !issues.isFull) && created <= TABLE_LIMITS.records;
    },
  );
  try {
    const { problems, otherSheets = [] } = await readRows(job.file, below.take);
    problems.push(...below.end());
    planSlice();
    return {
      newFields,
      fieldIds: fields.map(({ id }) => id),
      newChoices: choices.found(),
      total,
      created,
      skipped: issues.rows,
      issues: [
        ...issues.all,
        ...problems.map((problem) => problemIssue(problem, language)),
        ...sheetIssues(otherSheets, language),
      ],
    };
  } finally {
    closeSync(out);
  }

  function planField({ name, field_type, form }: ImportColumn): StoredField {
    const options = optionsOfNew(field_type, form);
    const field: PlannedField = { id: newId(), name, field_type, options };
    newFields.push(field);
    const nowhere = { table_id: table.id, is_primary: false, sort_order: 0, no: 0, slot: 0, link: null };
    return { ...NO_SETTINGS, ...field, ...nowhere };
  }

  function namesFor(field: StoredField): () => Names {
    if (field.link === null) return peopleNames(job.people);
    return job.readableLinks.includes(field.id) ? recordNames(source, field) : () => new Map();
  }

  /** A record by field id; undefined when one of its names is unknown. */
  function recordOf(cells: readonly FileCell[], row: number): Record<string, unknown> | undefined {
    const record: Record<string, unknown> = {};
    let isWhole = true;
    for (const { index, field, read } of targets) {
      const cell = cells[index] ?? "";
      const value = cell === "" ? null : read(cell);
      record[field.id] = value;
      if (!(value instanceof UnknownName)) continue;
      const message = issueText(value.isAmbiguous ? "ambiguous" : "unknown", language, { name: value.name });
      issues.add({ type: "unknown_name", row, field_name: field.name, message });
      isWhole = false;
    }
    return isWhole ? record : undefined;
  }

  function planSlice() {
    const { cells, refused } = checkCells(fields, slice, { alone: false });
    for (const refusal of refused)
      issues.add({
        type: "invalid_value",
        row: slice[refusal.index]!.row,
        field_name: fields.find(({ id }) => id === refusal.field_id)!.name,
        message: refusalText(refusal, [], language),
      });
    const planned: PlannedSlice = { create: [], update: [] };
    for (const [index, checked] of cells.entries())
      if (checked) planRecord(planned, slice[index]!.row, checked);
    if (planned.create.length + planned.update.length > 0)
      bytes += writeSync(out, `${JSON.stringify(planned)}\n`);
    if (bytes > MOST_BYTES) throw new UnreadFile("FILE_TOO_LARGE");
    slice = [];
  }

  function planRecord({ create, update }: PlannedSlice, row: number, checked: CheckedCells) {
    const known = findRecord?.(checked.get(keyField!.id) ?? null);
    if (known && "problem" in known) {
      const message = issueText(known.problem, language, { name: known.name });
      return issues.add({ type: known.problem, row, field_name: keyField!.name, message });
    }
    choices.note(checked);
    for (const { id, options } of newFields)
      if (options.formatting && String(checked.get(id) ?? "").includes("T"))
        options.formatting.time = "HH:mm";
    const record = { row, cells: fields.map(({ id }) => checked.get(id) ?? null) };
    if (known?.id) update.push({ ...record, id: known.id });
    else {
      create.push(record);
      created++;
    }
  }
}

/** What a column says of the field that is made for it. */
export function optionsOfNew(type: FieldType, { currency, ...form }: NumberForm = {}): FieldOptions {
  // times in a file are those of the clock on the wall
  if (type === "date") return { formatting: { time: "None", timeZone: ownTimeZone() } };
  if (type === "currency") return currency ? { currency } : {};
  return type === "number" ? form : {};
}
