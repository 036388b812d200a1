/*
 * Previews and carries out the import of a person's file into a table. A preview is one question
 * to the file's reader. An import reserves the table, settles which column goes into which field,
 * and has the reader check all rows and leave a plan at a path in the given folder; only then does
 * `writeImport` write records from that path. Progress goes out as table events throughout, and
 * the reservation ends however the import does.
 */
import { join } from "node:path";
import {
  type ImportColumn,
  type ImportOptions,
  type ImportPreview,
  type ImportResult,
  type ImportStage,
  TABLE_EVENT,
} from "#protocol/api/table.ts";
import { ownTimeZone } from "#protocol/tables/dates.ts";
import { canBeKey } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { SECOND } from "../../core/time.ts";
import { convertField } from "../catalog/convertField.ts";
import { tellTable } from "../events.ts";
import { tableFailure } from "../failures.ts";
import type { StoredField } from "../fields.ts";
import { namesIn } from "../query/people.ts";
import { type Admitted, fieldsFor, roleFor } from "../rights.ts";
import { findTable, type TableRow } from "../schema.ts";
import type { FileReader } from "./fileReader.ts";
import { issueText, roomIssues } from "./reading/issues.ts";
import type { FileToPlan, ImportPlan } from "./reading/planImport.ts";
import { countWithoutRoom } from "./reading/proposeMapping.ts";
import type { TableFile } from "./reading/readRows.ts";
import { reserveTable } from "./reserveTable.ts";
import { writeImport } from "./writeImport.ts";

const MOST_ISSUES = 1000;
/** A window that hears nothing for long takes the import for stuck. */
const HEARTBEAT = 5 * SECOND;

interface FileOfPerson {
  file: TableFile;
  reader: FileReader;
  /** The language that the person's requests name. */
  language: string;
}

/** Shows what an import would do. Without a table, it is as if the file went into a new one. */
export function previewImport(
  backend: Backend,
  admitted: Admitted | undefined,
  { file, reader, language }: FileOfPerson,
  { previewRows, makesFields = true }: { previewRows: number; makesFields?: boolean },
): Promise<ImportPreview> {
  // Without a table there are no fields, and `isEmpty` is false, as it stands for an existing
  // table with no records.
  const fields = admitted ? fieldsFor(backend, admitted) : [];
  const target = { fields, isEmpty: admitted?.table.record_count === 0, makesFields };
  return reader.ask("survey", { file, language, previewRows, ...target }, backend.jobs.ending);
}

/**
 * Brings a file's rows into a table: first all of them are read and checked, then they are written in small pieces.
 * Whatever ends that in between, the table is as before.
 */
export async function importFile(
  backend: Backend,
  admitted: Admitted,
  { file, reader, language }: FileOfPerson,
  options: ImportOptions,
  folder: string,
): Promise<ImportResult> {
  const { table, who } = admitted;
  // Stands before the `try`: if the reservation itself fails, there is nothing to release. From
  // here on, the `finally` below has to be reached, or the table would stay reserved.
  const release = reserveTable(table.id);
  const { ending } = backend.jobs;
  const tell = (stage: ImportStage, processed = 0, total = 0) => {
    // the database may be closed
    if (ending.aborted) return;
    // Rounded down, so that 999 of 1000 rows show as 99. A total of 0 gives 0 instead of a
    // division by zero.
    tellTable(backend, table, TABLE_EVENT.IMPORT, {
      table_id: table.id,
      processed,
      total,
      percentage: stage === "done" ? 100 : total > 0 ? Math.floor((processed * 100) / total) : 0,
      stage,
    });
  };
  // The reader reports no progress of its own, so the same stage is repeated while it works.
  const heartbeat = setInterval(() => tell("reading"), HEARTBEAT);
  try {
    tell("reading");
    let fields = fieldsFor(backend, admitted);
    const makesFields = options.auto_create_missing_fields !== false;
    const mapping =
      options.field_mapping ??
      (await previewImport(backend, admitted, { file, reader, language }, { previewRows: 0, makesFields }))
        .field_mapping;
    // Throws before anything is changed if the mapping no longer fits the table.
    const columns = readMapping(mapping, fields, makesFields);
    // nobody has done anything to it yet: it was made for the file
    const isFresh = table.record_count === 0 && table.schema_version === 1 && !options.field_mapping;
    const title = fields.find(({ is_primary }) => is_primary);
    // The column that fills the primary field, looked for only in a fresh table; its name goes to
    // `writeImport` as `titleName`.
    const titles = isFresh ? columns.find((one) => one.field_id === title?.id && !one.is_skipped) : undefined;
    if (title && titles?.field_type === "date") {
      // One sample with a colon is enough: "2024-05-01 14:30" among plain dates gives the whole
      // field "HH:mm".
      const time = titles.samples.some((sample) => sample.includes(":")) ? "HH:mm" : "None";
      const target_options = { formatting: { time, timeZone: ownTimeZone() } };
      await convertField(backend, admitted, title, { target_type: "date", target_options });
      // Read again, because the conversion changed the title field and the plan must be made for
      // its new type.
      fields = fieldsFor(backend, admitted);
    }
    const path = join(folder, "plan");
    // `path` links the two halves: the reader gets it here and `writeImport` gets the same one
    // below. The key is checked while this object is built, so a missing one fails before the long
    // reading starts.
    const question: FileToPlan = {
      file,
      language,
      path,
      fields,
      table,
      mapping: columns,
      database: backend.db.path,
      people: peopleOf(backend, table),
      readableLinks: fields.filter((field) => mayReadOther(backend, who, field)).map(({ id }) => id),
      skipsErrors: options.skip_errors === true,
      keyFieldId: options.update_existing ? keyIn(options.primary_key_field, fields, columns) : undefined,
    };
    const plan = await reader.ask("plan", question, ending);
    // All that is needed from the file is in the plan now, so the thread's memory is given back
    // before the writing. The heartbeat has to stop here too, or "reading" would be told in
    // between the "writing" stages.
    reader.end();
    clearInterval(heartbeat);
    // Without `skip_errors` one bad row is enough to write no records at all. This is returned as
    // a result, not thrown, so that the person gets the list of issues.
    if (plan.skipped > 0 && !options.skip_errors) return failed(plan, language);
    // Only new records count towards the limit; updated ones take no more room.
    if (table.record_count + plan.created > TABLE_LIMITS.records)
      throw tableFailure("TABLE_FULL", { values: { limit: TABLE_LIMITS.records } });

    const written = await writeImport(backend, admitted, plan, {
      path,
      language,
      skipsErrors: options.skip_errors === true,
      titleName: titles?.name,
      // Rows that the plan left out are never written, so they don't count: of 100 rows with 4
      // skipped, 48 written ones are 50 percent.
      tell: (processed) => tell("writing", processed, plan.total - plan.skipped),
      tellUndoing: () => tell("undoing"),
    });
    // whoever chose the columns has seen it
    const leftOut = options.field_mapping ? 0 : countWithoutRoom(mapping, fields.length);
    // The list is cut at its end, so what concerns the whole file comes first and survives, and
    // issues from the writing are the first to go.
    const issues = [...roomIssues(leftOut, language), ...plan.issues, ...written.issues].slice(
      0,
      MOST_ISSUES,
    );
    const skipped = plan.skipped + written.skipped;
    return {
      created_count: written.created,
      updated_count: written.updated,
      skipped_count: skipped,
      error_summary: skipped > 0 ? issueText("left_out", language, { count: skipped }) : "",
      errors: issues,
    };
  } finally {
    // Needed again for whatever throws before the reading is over. The table is released before
    // "done" is told, so that a window may start the next import as soon as it hears it. "done" is
    // told after failures too: it means that the import has ended, not that it worked.
    clearInterval(heartbeat);
    release();
    tell("done");
  }
}

const failed = ({ issues, skipped }: ImportPlan, language: string): ImportResult => ({
  created_count: 0,
  updated_count: 0,
  skipped_count: skipped,
  error_summary: issueText("not_written", language, { count: skipped }),
  errors: issues.slice(0, MOST_ISSUES),
});

/**
 * The mapping that the person chose, as far as it still fits the table: each field once, and none that they may not
 * see.
 */
function readMapping(
  mapping: readonly ImportColumn[],
  fields: readonly StoredField[],
  makesFields: boolean,
): ImportColumn[] {
  // Fields that a column has already claimed. A second column for the same field is refused, as
  // both would write into the same cells. Skipped columns return before that check, so an old
  // field id in one of them does no harm. A column with a null `field_id` asks for a new field,
  // and is skipped if none may be made.
  const taken = new Set<string>();
  const columns = mapping.map((column): ImportColumn => {
    const field = fields.find(({ id }) => id === column.field_id);
    if (column.is_skipped) return column;
    if (column.field_id !== null && (!field || taken.has(field.id))) throw tableFailure("MAPPING_OUTDATED");
    if (field) taken.add(field.id);
    return { ...column, is_skipped: !field && !makesFields };
  });
  // Also true for an empty mapping.
  if (columns.every(({ is_skipped }) => is_skipped)) throw tableFailure("NOTHING_TO_IMPORT");
  return columns;
}

function keyIn(
  named: string | undefined,
  fields: readonly StoredField[],
  columns: readonly ImportColumn[],
): string {
  // Ids go before names, so a field that happens to be named like another's id can't take its
  // place.
  const field = fields.find(({ id }) => id === named) ?? fields.find(({ name }) => name === named);
  // The key needs a column that is really imported, or the rows would have no value to find their
  // records by.
  const isThere = columns.some(({ field_id, is_skipped }) => field_id === field?.id && !is_skipped);
  if (!field || !isThere || !canBeKey(field)) throw tableFailure("KEY_FIELD_MISSING");
  return field.id;
}

/**
 * Leaves out people whose names the table still yields but who have no role in its organization.
 */
const peopleOf = ({ db, sessions }: Backend, table: TableRow) =>
  [...namesIn(db, table)].filter(([id]) => sessions.roleIn(table.organization_id, id));

/**
 * False for a field without a link, for a link whose table isn't found, and where the person has
 * no role in the other table.
 */
function mayReadOther(backend: Backend, who: Actor, { link, options }: StoredField): boolean {
  const other = link === null ? undefined : findTable(backend.db, options.foreignTableId ?? "");
  return other !== undefined && roleFor(backend, who, other) !== null;
}
