import { open } from "node:fs/promises";
import { type ImportIssue, TABLE_EVENT } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import { choicesNamed } from "#protocol/tables/choiceColors.ts";
import type { FieldChoice } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import { inSlices } from "../../core/slices.ts";
import { createFields, updateField } from "../catalog/changeFields.ts";
import { tellTable } from "../events.ts";
import { fieldsOf, type StoredField } from "../fields.ts";
import { makeSlots } from "../physical.ts";
import { refusalText } from "../records/refusals.ts";
import { allOrNothing, type BegunWork, takeBegunBack } from "../records/wholeWork.ts";
import { writeRecords, type WrittenRecords } from "../records/writeRecords.ts";
import type { Admitted } from "../rights.ts";
import { findTable } from "../schema.ts";
import type { ImportPlan, PlannedSlice } from "./reading/planImport.ts";
import { reserveTable } from "./reserveTable.ts";

const IMPORT = "table-import";

/** How often windows hear of new records: each time they ask for those in sight. */
const TELL_EVERY_MS = 500;
/** How many changed records windows learn by name. */
const IDS_TOLD = 1000;

interface Writing {
  /** The path of the plan. */
  path: string;
  language: string;
  skipsErrors: boolean;
  /** What the field of the records' titles is called from now on. */
  titleName: string | undefined;
  tell(processed: number): void;
  tellUndoing(): void;
}

interface Written {
  created: number;
  updated: number;
  skipped: number;
  issues: ImportIssue[];
}

/**
 * Writes what was planned in pieces, so that everybody else is served in between. All of it is one step to undo, and
 * what comes to nothing is taken back: right away, or at the next start.
 */
export async function writeImport(
  backend: Backend,
  admitted: Admitted,
  plan: ImportPlan,
  writing: Writing,
): Promise<Written> {
  const { table, who } = admitted;
  const about: BegunWork = { tableId: table.id, groupId: newId(backend.now()) };
  try {
    return await allOrNothing(backend, IMPORT, who, about, async (signal) => {
      try {
        return await writePlan(backend, admitted, plan, { ...writing, groupId: about.groupId, signal });
      } catch (error) {
        if (!signal.aborted) writing.tellUndoing();
        throw error;
      }
    });
  } catch (error) {
    if (error instanceof RefusedRows) return { ...error.written, created: 0, updated: 0 };
    throw error;
  }
}

/** Takes back half-done imports. To be called at the start. */
export function takeHalfImportsBack(backend: Backend) {
  backend.jobs.resume<BegunWork>(IMPORT, async ({ userId, about }) => {
    const release = reserveTable(about.tableId);
    await takeBegunBack(backend, { userId }, about).finally(release);
  });
}

/** Thrown when somebody has changed the table since the file was checked. */
class RefusedRows extends Error {
  readonly written: Written;
  constructor(written: Written) {
    super("The table doesn't take these records.");
    this.written = written;
  }
}

async function writePlan(
  backend: Backend,
  admitted: Admitted,
  plan: ImportPlan,
  {
    path,
    language,
    skipsErrors,
    titleName,
    tell,
    groupId,
    signal,
  }: Writing & { groupId: string; signal: AbortSignal },
): Promise<Written> {
  const { db } = backend;
  const { table, who } = admitted;
  const written: Written = { created: 0, updated: 0, skipped: 0, issues: [] };
  const news = createNews(backend, admitted, groupId);
  let known: { version?: number | undefined; fields: ReadonlyMap<string, StoredField> } = {
    fields: new Map(),
  };

  const made = plan.newFields.map((field) => {
    const choices = plan.newChoices[field.id]?.map((value) => ({ value, label: value }));
    return { ...field, options: { ...field.options, ...(choices && { choices }) } };
  });
  if (made.length > 0) {
    await inSlices(makeSlots(db, table, made.length));
    createFields(backend, admitted, made, { groupId, via: "import" });
  }

  const file = await open(path);
  try {
    for await (const line of file.readLines({ highWaterMark: 1024 * 1024 })) {
      signal.throwIfAborted();
      await inSlices(once(() => writeSlice(JSON.parse(line) as PlannedSlice)));
      if (news.tellIfDue()) tell(written.created + written.updated + written.skipped);
    }
  } finally {
    news.tell();
    await file.close();
  }
  await finishFields();
  return written;

  /** The fields as they are now, as somebody may change them meanwhile. */
  function currentFields(): ReadonlyMap<string, StoredField> {
    const version = findTable(db, table.id)?.schema_version;
    if (version !== known.version)
      known = { version, fields: new Map(fieldsOf(db, table.id).map((field) => [field.id, field])) };
    return known.fields;
  }

  function writeSlice(slice: PlannedSlice) {
    const fields = currentFields();
    const rows = new Map<string, number>();
    const create = slice.create.map(({ row, cells }) => {
      const id = newId(backend.now());
      rows.set(id, row);
      return { id, fields: cellsOf(cells, (field) => field.default_value !== null) };
    });
    const update = slice.update.map(({ row, id, cells }) => {
      rows.set(id, row);
      // a blank cell says nothing about what is there already
      return { id, fields: cellsOf(cells) };
    });
    const done = writeRecords(
      backend,
      table,
      { create, update },
      { who, groupId, via: "import", isQuiet: true },
    );
    news.add(done);
    written.created += done.created.length;
    written.updated += done.updated.length;
    for (const refusal of done.refused) {
      const row = rows.get(refusal.record_id ?? "");
      const message = refusalText(refusal, [...fields.values()], language);
      written.issues.push({ type: "refused", ...(row !== undefined && { row }), message });
    }
    written.skipped += new Set(done.refused.map(({ record_id }) => record_id)).size;
    if (done.refused.length > 0 && !skipsErrors) throw new RefusedRows(written);

    /**
     * The cells of an imported record, without those of fields that somebody has deleted meanwhile, and without empty
     * ones where they say nothing.
     */
    function cellsOf(
      cells: PlannedSlice["create"][number]["cells"],
      saysEmpty?: (field: StoredField) => boolean,
    ) {
      const record: Record<string, unknown> = {};
      for (const [index, id] of plan.fieldIds.entries()) {
        const [field, cell] = [fields.get(id), cells[index]];
        if (field && (cell !== null || saysEmpty?.(field))) record[id] = cell;
      }
      return record;
    }
  }

  /** Fields that were there before the import change last, when nothing of it is taken back any more. */
  async function finishFields() {
    for (const field of fieldsOf(db, table.id)) {
      const isNew = plan.newFields.some(({ id }) => id === field.id);
      const { choices = [] } = isNew ? {} : choicesFor(plan.newChoices[field.id], field.options.choices);
      const name = field.is_primary ? titleName : undefined;
      if (choices.length === 0 && name === undefined) continue;
      const options = { ...field.options, choices: [...(field.options.choices ?? []), ...choices] };
      await updateField(backend, admitted, field, {
        ...(name !== undefined && { name }),
        ...(choices.length > 0 && { options }),
      }).catch((error: unknown) => console.warn("[backend] a field stays as it was after an import:", error));
    }
  }
}

const choicesFor = (values: readonly string[] | undefined, known: readonly FieldChoice[] = []) =>
  values ? { choices: choicesNamed(values, known) } : {};

function* once(work: () => void) {
  yield work();
}

/** Tells lists and windows now and then what was written since the last time. */
function createNews(backend: Backend, { who, table }: Admitted, groupId: string) {
  let since: number | undefined;
  let latest = 0;
  let ids: string[] = [];
  let last = Number.NEGATIVE_INFINITY;

  const news = {
    add({ previousVersion, version, created, updated }: WrittenRecords) {
      since ??= previousVersion;
      latest = version;
      ids.push(...created, ...updated);
    },
    tell() {
      if (since === undefined || since === latest) return;
      backend.resources.changed("kivdata", table.id, { by: who.userId, change: "updated", run: who.run });
      tellTable(backend, table, TABLE_EVENT.DELTA, {
        table_id: table.id,
        action: "records.changed",
        record_ids: ids.length > IDS_TOLD ? [] : ids,
        latest_version: latest,
        previous_version: since,
        operation_group_id: groupId,
        metadata: { total: findTable(backend.db, table.id)?.record_count ?? 0 },
      });
      [since, ids, last] = [undefined, [], performance.now()];
    },
    tellIfDue(): boolean {
      const isDue = performance.now() - last >= TELL_EVERY_MS;
      if (isDue) news.tell();
      return isDue;
    },
  };
  return news;
}
