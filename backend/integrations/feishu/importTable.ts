/*
 * Copies Feishu tables into ours in stages that have to run in order. importTable reads a table
 * and writes its plain fields and records; once all chosen tables are through, linkTables makes
 * the fields between them, and writeLinks and bringAttachments fill the cells that were left out.
 * ImportedTable carries the records read and the maps from Feishu's names and ids to ours from
 * stage to stage, and linkTables adds to fieldIds what writeLinks looks up. The later stages look
 * for the table again before they write, because people can already use it or delete it.
 */
import type { FeishuTableChoice } from "#protocol/api/feishu.ts";
import { path } from "#protocol/api/path.ts";
import { newId } from "#protocol/ids.ts";
import type { Language } from "#protocol/language.ts";
import { ownTimeZone } from "#protocol/tables/dates.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { AttachmentReference } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import { ApiFailure } from "../../core/failure.ts";
import type { WantedPlace } from "../../core/resourceDesk.ts";
import { inSlices } from "../../core/slices.ts";
import { fieldsOf } from "../../tables/fields.ts";
import { tableFailure } from "../../tables/failures.ts";
import {
  createFields,
  createTable,
  reorderFields,
  updateField,
  writeRecords,
} from "../../tables/newTables.ts";
import type { Admitted } from "../../tables/rights.ts";
import { FILE_CONTEXT, findTable } from "../../tables/schema.ts";
import { integrationFailure } from "../failures.ts";
import {
  ATTACHMENT,
  type BitableField,
  type BitableRecord,
  type Column,
  createColumn,
  goesBothWays,
  isRelation,
} from "./columns.ts";
import type { FeishuClient } from "./client.ts";

/**
 * The kind of job under which importTable notes a table in the making. removeHalfTables has to
 * resume the same kind, or unfinished tables would stay.
 */
const HALF_TABLE = "feishu-table";
/** How many records the main thread writes at once. */
const AT_ONCE = 100;
const PAGE = 500;

/**
 * What the stages of one import share. The client carries the signal that stops the work, so a job
 * made for one table can be stopped without stopping the others.
 */
export interface TableJob {
  backend: Backend;
  userId: string;
  organization_id: string;
  space_id: string | null;
  collection_id: string | null;
  /** Called when something can't go where the person wants it. */
  onMisplaced(): void;
  language: Language;
  client: FeishuClient;
  includesAttachments: boolean;
}

/** Where an imported table goes by now: hours can lie between the question and the last document. */
export function placeFor(job: TableJob): WantedPlace {
  const { backend, userId, organization_id, space_id, collection_id } = job;
  const left = backend.resources.placeLeft(userId, { organization_id, space_id, collection_id });
  // The wish in the job stays as it was, so each later call compares with it again and reports
  // again. onMisplaced must therefore bear being called repeatedly.
  if (left.collection_id !== collection_id || left.space_id !== space_id) job.onMisplaced();
  return left;
}

/** A table that stands, and what of it is still to come. */
export interface ImportedTable extends FeishuTableChoice {
  /**
   * Our id of the table; table_id from the choice remains Feishu's. The fields below are the
   * complete list from Feishu, relations and attachments included, because the later stages pick
   * theirs from it.
   */
  id: string;
  fields: readonly BitableField[];
  records: readonly BitableRecord[];
  /** The ids of our fields by their names there. */
  fieldIds: Map<string, string>;
  /** The ids of our records by theirs. */
  recordIds: ReadonlyMap<string, string>;
  /** What belongs together is undone together. */
  groupId: string;
}

/**
 * What the job remembers. The id is enough to remove the table after a restart.
 */
interface HalfTable {
  tableId: string;
}

/** Removes tables that were half imported: nobody keeps those. To be called at the start. */
export function removeHalfTables(backend: Backend) {
  backend.jobs.resume<HalfTable>(HALF_TABLE, async ({ userId, about }) =>
    removeTable(backend, userId, about.tableId),
  );
}

/** A new table with the fields and records of one in Feishu, but without what leads to other tables, and files. */
export async function importTable(job: TableJob, choice: FeishuTableChoice): Promise<ImportedTable> {
  const { backend, userId, language, client } = job;
  const source = path`/bitable/v1/apps/${choice.app_token}/tables/${choice.table_id}`;
  const fields = await readFields(client, source);
  const timeZone = ownTimeZone();
  // Relations wait because the tables they lead to may not exist yet. Attachments wait only if
  // they are wanted; otherwise their fields go through createColumn like the rest.
  const isLater = (field: BitableField) =>
    isRelation(field) || (field.type === ATTACHMENT && job.includesAttachments);
  const columns = fields.filter((field) => !isLater(field)).map((field) => createColumn(field, timeZone));
  const records: BitableRecord[] = [];
  const pages = client.pages<{ items?: BitableRecord[] }>(
    `${source}/records/search`,
    { page_size: PAGE },
    {},
  );
  for await (const { items = [] } of pages) {
    records.push(...items);
    // Checked after each page, so a table that is too large stops the reading early. Nothing of
    // ours has been created by then, so there is nothing to remove.
    if (records.length > TABLE_LIMITS.records)
      throw tableFailure("TABLE_FULL", { values: { limit: TABLE_LIMITS.records } });
    // Each column looks at the records of each page before settle is called below. The pieces are
    // single columns, so the work can pause between two of them.
    await inPieces(columns, 1, ([column]) => column!.look(items));
  }

  // A name that is missing or blank gives way to Feishu's id of the table, so the new table has
  // one in any case.
  const name = (choice.name ?? "").trim().slice(0, 100) || choice.table_id;
  const table = createTable(backend, { userId }, { ...placeFor(job), name }, language);
  // Goes along with the fields and records written here, and later with links and attachments, so
  // that they form one group.
  const groupId = newId(backend.now());
  const about: HalfTable = { tableId: table.id };
  // Inside the job a failure is returned as a value after the table has been removed, and thrown
  // again outside. The job itself then ends normally and leaves no half table to be resumed.
  const outcome = await backend.jobs.run(HALF_TABLE, { userId, about }, async ({ signal }) => {
    try {
      const admitted: Admitted = { who: { userId }, table, role: "manager" };
      // Comes after the last page, since a column may decide by what it has seen in the records.
      const settled = columns.map((column) => ({ field: column.field, column: column.settle() }));
      const fieldIds = await makeFields(job, admitted, settled, groupId);
      // These fields are created even if no record holds a file. bringAttachments later finds them
      // by name in fieldIds.
      if (job.includesAttachments)
        for (const field of createFields(
          backend,
          admitted,
          fields
            .filter(({ type }) => type === ATTACHMENT)
            .map(({ field_name }) => ({ name: field_name, field_type: "attachment" })),
          { groupId, via: "import" },
        ))
          fieldIds.set(field.name, field.id);
      // Our ids are made before the records are written. The map then serves twice: for creating
      // the records here, and for translating links in writeLinks.
      const recordIds = new Map(records.map(({ record_id }) => [record_id, newId(backend.now())]));
      // With 250 records this writes 100, 100 and 50. Both signals are asked before each piece:
      // the client's stops this import or table, and the job's says that the backend ends.
      await inPieces(records, AT_ONCE, (some) => {
        client.signal?.throwIfAborted();
        signal.throwIfAborted();
        const create = some.map((record) => ({
          id: recordIds.get(record.record_id)!,
          fields: Object.fromEntries(
            settled.map(({ column }) => [fieldIds.get(column.name)!, column.cellOf(record)]),
          ),
        }));
        const { refused } = writeRecords(
          backend,
          table,
          { create },
          { who: { userId }, groupId, via: "import" },
        );
        // One refused record gives up the whole table: the catch below removes it, so nobody gets
        // a table that silently lacks rows.
        if (refused.length > 0) throw integrationFailure("FEISHU_RECORDS_REFUSED");
      });
      return { fieldIds, recordIds };
    } catch (error) {
      // the backend ends: its next start removes it
      if (signal.aborted) throw error;
      removeTable(backend, userId, table.id);
      return { error };
    }
  });
  if ("error" in outcome) throw outcome.error;
  // The trimmed name comes after the choice and replaces the name in it. The outcome adds fieldIds
  // and recordIds.
  return { ...choice, name, id: table.id, fields, records, groupId, ...outcome };
}

async function readFields(client: FeishuClient, source: string): Promise<BitableField[]> {
  const fields: BitableField[] = [];
  for await (const { items = [] } of client.pages<{ items?: BitableField[] }>(`${source}/fields`, {
    page_size: 100,
  }))
    fields.push(...items);
  return fields;
}

/** The field of the records' titles stands already, and only gets its name. */
async function makeFields(
  { backend }: TableJob,
  admitted: Admitted,
  settled: readonly { field: BitableField; column: Column }[],
  groupId: string,
): Promise<Map<string, string>> {
  // A new table already has its primary field, so this one is renamed rather than created.
  const titles = fieldsOf(backend.db, admitted.table.id).find(({ is_primary }) => is_primary)!;
  // Feishu's own primary field can be missing from the settled ones, for instance if it is a
  // relation. Then the first text column provides the titles. Without one, the primary field keeps
  // its name and all columns are created beside it.
  const first =
    settled.find(({ field }) => field.is_primary) ??
    settled.find(({ column }) => column.field_type === "text");
  const ids = new Map<string, string>();
  if (first) {
    await updateField(backend, admitted, titles, { name: first.column.name });
    ids.set(first.column.name, titles.id);
  }
  // The column chosen for the titles is left out, or it would appear a second time as a field of
  // its own.
  const others = settled.filter((one) => one !== first).map(({ column }) => column);
  const made = others.map(({ name, field_type, options }) => ({ name, field_type, options }));
  if (made.length > 0)
    for (const { id, name } of createFields(backend, admitted, made, { groupId, via: "import" }))
      ids.set(name, id);
  return ids;
}

/** Fields by which the imported tables name each other's records. One that shows from both sides is made once. */
export async function linkTables({ backend, userId }: TableJob, tables: readonly ImportedTable[]) {
  const who = { userId };
  const standing = (id: string) => findTable(backend.db, id);
  for (const imported of tables)
    for (const field of imported.fields.filter(isRelation)) {
      const table = standing(imported.id);
      const other = targetOf(imported, field, tables);
      // Skips a field if either table is gone, if the target wasn't imported, or if the name has
      // an id already. The last is how a pair is made once: if "Orders" in A and "Customer" in B
      // belong together, the turn of A makes both and notes "Customer" for B, so the turn of B
      // passes over it.
      if (!table || !other || !standing(other.id) || imported.fieldIds.has(field.field_name)) continue;
      // Without a name for the other side the link is made one-way, and no counterpart has to be
      // looked for.
      const back = goesBothWays(field) ? field.property?.back_field_name : undefined;
      const options = { foreignTableId: other.id, relationship: "ManyMany" as const, isOneWay: !back };
      const admitted: Admitted = { who, table, role: "manager" };
      const [made] = createFields(backend, admitted, [
        { name: field.field_name, field_type: "link", options },
      ]);
      imported.fieldIds.set(field.field_name, made!.id);
      if (!back) continue;
      // Creating a two-way link also creates its counterpart in the other table, under a name of
      // its own. It is found by id and then gets the name it has in Feishu.
      const counterpart = fieldsOf(backend.db, other.id).find(
        ({ id }) => id === made!.options.symmetricFieldId,
      )!;
      const there: Admitted = { who, table: standing(other.id)!, role: "manager" };
      if (counterpart.name !== back) await updateField(backend, there, counterpart, { name: back });
      // Has to be noted on the other table, because both the check above and writeLinks rely on
      // it.
      other.fieldIds.set(back, counterpart.id);
    }
  for (const { id, fields, fieldIds } of tables) {
    const table = standing(id);
    // Puts our fields in Feishu's order, which the stages above have broken up: plain fields came
    // first, then attachments, then links. Names without a field of ours drop out.
    const order = fields.flatMap(({ field_name }) => fieldIds.get(field_name) ?? []);
    if (table) reorderFields(backend, { who, table, role: "manager" }, order);
  }
}

/** What stands in those fields. Each link is written from one side, and shows from both. */
export async function writeLinks(job: TableJob, tables: readonly ImportedTable[]) {
  // Our ids of the link fields whose cells are already filled, whether directly or from their
  // other side.
  const written = new Set<string>();
  for (const imported of tables)
    for (const field of imported.fields.filter(isRelation)) {
      const fieldId = imported.fieldIds.get(field.field_name);
      const other = targetOf(imported, field, tables);
      if (!fieldId || !other || written.has(fieldId)) continue;
      const back = other.fieldIds.get(field.property?.back_field_name ?? "");
      // Marks the counterpart as done, so that its own turn doesn't write the same links again.
      if (back && goesBothWays(field)) written.add(back);
      const update = imported.records.flatMap(({ record_id, fields }) => {
        // Links to records that weren't imported are dropped. A record left without links needs no
        // update.
        const links = linkedIds(fields[field.field_name]).flatMap((id) => other.recordIds.get(id) ?? []);
        const id = imported.recordIds.get(record_id)!;
        return links.length > 0 ? [{ id, fields: { [fieldId]: links } }] : [];
      });
      await inPieces(update, AT_ONCE, (some) => writeCells(job, imported, some));
    }
}

/** Answers how many Feishu didn't hand over. */
export async function bringAttachments(job: TableJob, imported: ImportedTable): Promise<number> {
  const { backend, userId, organization_id, client } = job;
  // Counts files, not records: if two of three downloads of a cell end in an ApiFailure, this
  // grows by two and the cell still gets the third.
  let missing = 0;
  for (const { field_name } of imported.fields.filter(({ type }) => type === ATTACHMENT))
    for (const { record_id, fields } of imported.records) {
      const files = fields[field_name];
      if (!Array.isArray(files) || files.length === 0) continue;
      const cell: AttachmentReference[] = [];
      for (const { file_token, name, type, url } of files as Attachment[]) {
        // Asked before each file, as the downloads can take long. If somebody has deleted the
        // table meanwhile, the rest is neither fetched nor counted.
        if (!findTable(backend.db, imported.id)) return missing;
        try {
          // where only some may read, its own address says that this is about the table
          const { content, content_type } = await client.download(
            path`/drive/v1/medias/${file_token}/download`,
            url,
          );
          // The type given in the record goes before the one of the download, which only fills in
          // when the record has none or an empty one.
          const stored = await backend.storage.add(
            { name, content_type: type || content_type, content, organization_id, user_id: userId },
            FILE_CONTEXT,
            imported.id,
          );
          const { file_id, file_size: size, content_type: mime_type } = stored;
          cell.push({ reference_id: file_id, file_id, name, size, mime_type });
        } catch (error) {
          client.signal?.throwIfAborted();
          if (!(error instanceof ApiFailure)) throw error;
          missing++;
        }
      }
      // Each record is written once, after all its files were tried, so the cell keeps their
      // order. If none arrived, it isn't touched.
      const id = imported.recordIds.get(record_id)!;
      if (cell.length > 0)
        writeCells(job, imported, [{ id, fields: { [imported.fieldIds.get(field_name)!]: cell } }]);
    }
  return missing;
}

interface Attachment {
  file_token: string;
  name: string;
  type?: string;
  url?: string;
}

/** Writes cells of imported records, as far as nobody has deleted the table, or a record of it, meanwhile. */
function writeCells(
  { backend, userId, client }: TableJob,
  { id, groupId }: ImportedTable,
  update: readonly { id: string; fields: Record<string, unknown> }[],
) {
  // Thrown before anything is written. A deleted table, by contrast, is no error here: the cells
  // are passed over quietly.
  client.signal?.throwIfAborted();
  const table = findTable(backend.db, id);
  if (table) writeRecords(backend, table, { update }, { who: { userId }, groupId, via: "import" });
}

/**
 * A relation names its target only by table_id, so the target is sought within the same app. The
 * result is undefined if that table isn't among those imported.
 */
const targetOf = (from: FeishuTableChoice, { property }: BitableField, tables: readonly ImportedTable[]) =>
  tables.find(({ app_token, table_id }) => app_token === from.app_token && table_id === property?.table_id);

/**
 * Takes the shapes in which links can arrive: an object with link_record_ids or record_ids, or a
 * list of such objects. [{ record_ids: ["r1"] }, { record_ids: ["r2"] }] gives ["r1", "r2"]; null
 * or an empty cell gives [].
 */
function linkedIds(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(linkedIds);
  const { link_record_ids, record_ids } = (value ?? {}) as Record<string, string[] | undefined>;
  return link_record_ids ?? record_ids ?? [];
}

/**
 * Does nothing if the table is already gone, so resuming a job whose table was deleted does no
 * harm. The removal and the notice of it share one transaction.
 */
function removeTable({ db, resources }: Backend, userId: string, id: string) {
  if (!findTable(db, id)) return;
  db.transaction(() => {
    resources.kindOf("kivdata")!.remove(id);
    resources.changed("kivdata", id, { by: userId, change: "deleted" });
  });
}

/**
 * The generator yields after each piece, so that inSlices can let other work in between. A piece
 * itself runs without a pause, which makes its size the longest stretch of blocking. An empty list
 * does no work.
 */
function inPieces<Item>(all: readonly Item[], size: number, work: (some: Item[]) => void): Promise<void> {
  const steps = function* () {
    for (let start = 0; start < all.length; start += size) yield work(all.slice(start, start + size));
  };
  return inSlices(steps());
}
