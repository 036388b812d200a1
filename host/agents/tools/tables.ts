/*
 * Gives agents their tools for tables: each turns the agent's input into requests made in the name
 * of the run's user, and the answers into short data that the agent can read. A tool's `access`
 * tells whether it reads or writes and whether to ask in any case, `check` finds out beforehand
 * whether the call can work, and `run` does it. Writes of records share one path, `writingBy`,
 * which sends the same request first as a trial and then for real. A new table is filled under
 * `orRemove`, so that a failure on the way leaves no table behind. Names, ids and links of tables
 * in the answers come from `describe`.
 */
import { lstat } from "node:fs/promises";
import { basename, extname } from "node:path";
import { z } from "zod";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import {
  type BulkAnswer,
  FIELD,
  IMPORT_EXPORT,
  type ImportIssue,
  type ImportPreview,
  RECORD,
  TABLE,
  TABLE_QUERY,
} from "#protocol/api/table.ts";
import { withQuery } from "#protocol/api/path.ts";
import { PRIMARY_FIELD_ALLOWED_TYPES } from "#protocol/tables/fieldTypes.ts";
import { clockAt, ownTimeZone } from "#protocol/tables/dates.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { FilterRule } from "#protocol/tables/model.ts";
import { sqlNames } from "#protocol/tables/sqlNames.ts";
import { readInside } from "../../files/inside.ts";
import { valuesOfRecord } from "#protocol/agent/recordValues.ts";
import type { ToolResult } from "#protocol/agent/toolResults.ts";
import { zoneOfPerson } from "../../core/localTime.ts";
import type { OwnRequests } from "../../requests/ownRequests.ts";
import type { Access, CheckJob, RunRef, Tool, ToolJob, ToolSurroundings } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";
import { explainAs, linkTo, placeForNew, placeOf } from "./resources.ts";
import { cells, describeField, field, requestsFor, suitedTo } from "./tableFields.ts";

/** The tools that write into tables. */
export const CHANGING_TABLES = [
  "create_table",
  "add_fields",
  "create_record",
  "batch_create_records",
  "update_record",
  "batch_update_records",
  "delete_record",
  "batch_delete_records",
  "update_by_filter",
  "import_table_file",
];

/**
 * Each listed table costs a request of its own for its fields, so this also bounds how many
 * requests one call of `list_tables` sends at once.
 */
const MAX_LISTED = 20;
/** Beyond these, people are asked also where they let the agent write by itself. */
const MANY = 50;
/**
 * The most errors that the answer to a write or an import passes on to the agent.
 */
const MAX_ERRORS = 10;
/**
 * 150 MiB, handed to `readInside` as the limit for a file to import.
 */
const MAX_TABLE_FILE = 150 * 1024 * 1024;

const id = z.string().min(1);
const data = cells.describe(
  "Values by field name; 50 % as 0.5, linked records by id or exact title, people by name",
);
/**
 * An empty list is refused as well as one beyond the limit for a single write, so the tools below
 * can count on at least one item.
 */
const most = <Item extends z.ZodType>(item: Item) => z.array(item).min(1).max(TABLE_LIMITS.write);

/**
 * The descriptions are what the agent learns about its input, and the tools take their types from
 * these schemas. In `updateRecords` the records are loose objects because the values may stand
 * right beside `record_id`: a plain `z.object` would drop such unknown keys without a word. The
 * `value` of a filter accepts anything, and its `meta` only adds the usual types to the schema.
 */
const inputs = {
  list: z.object({ query: z.string().optional().describe("Words of a table's name, description or fields") }),
  query: z.object({
    sql: z.string().min(1),
    explanation: z.string().optional().describe("What you want to know, in a few words for the person"),
  }),
  create: z.object({
    name: z.string().min(1).max(100),
    fields: z.array(field).min(1).describe("The first one is the records' title"),
    records: most(cells).optional().describe("Values by field name"),
  }),
  addFields: z.object({ table_id: id, fields: z.array(field).min(1) }),
  createRecord: z.object({ table_id: id, data }),
  createRecords: z.object({ table_id: id, records: most(data) }),
  updateRecord: z.object({ table_id: id, record_id: id, data }),
  updateRecords: z.object({
    table_id: id,
    records: most(z.looseObject({ record_id: id })).describe("Each with its new values by field name"),
  }),
  deleteRecord: z.object({ table_id: id, record_id: id }),
  deleteRecords: z.object({ table_id: id, record_ids: most(id) }),
  updateByFilter: z.object({
    table_id: id,
    filters: z
      .array(
        z.object({
          field: z.string(),
          operator: z.string().describe('Such as "equals", "contains", "greater_than", "is_empty"'),
          value: z
            .unknown()
            .optional()
            .meta({ type: ["string", "number", "boolean"] }),
        }),
      )
      .min(1),
    match: z.enum(["all", "any"]).optional(),
    data,
    confirm_token: z.string().optional().describe("From the first answer"),
  }),
  importFile: z.object({
    path: z.string().min(1).describe("XLSX, XLS, ODS, CSV or JSON"),
    table_id: id.optional().describe("Without it, a new table is made"),
    name: z.string().min(1).max(100).optional().describe("Of the new table"),
    sheet: z.string().optional().describe("Of a workbook; the first one without it"),
    preview: z.boolean().optional().describe("Only tells what the file holds"),
  }),
};

const reading: Access = { kind: "object", name: "tables", writes: false };
/**
 * Without `asks`, the usual rules for writing hold. With it, the person is asked even where the
 * agent may write by itself. A table that is yet to be made has no id and so no resource.
 */
const writing = (tableId?: string, asks = false): Access => ({
  kind: "object",
  name: "tables",
  writes: true,
  ...(asks && { asks: "unlessFree" }),
  ...(tableId && { resource: { type: "kivdata", id: tableId } }),
});

/** What agents do with people's tables. */
export function tableTools(
  requests: Pick<OwnRequests, "call">,
  { messages, placeOf: placeOfPerson }: Pick<ToolSurroundings, "messages" | "placeOf">,
): Tool[] {
  const list: Tool<z.infer<typeof inputs.list>> = {
    name: "list_tables",
    description: "Lists the person's tables with their fields, and how sql_query calls them.",
    input: inputs.list,
    access: () => [reading],
    async run({ query = "" }, { run, signal }) {
      const { userId } = run.session;
      const { organization_id, space_id } = placeOf(run);
      const { tables } = await requests.call(userId, TABLE.LIST, {
        method: "GET",
        query: { organization_id, ...(space_id && { current_space_id: space_id }) },
        signal,
      });
      // The names are made from all tables and not just from those found, so the words of a search
      // can't change what a table is called in SQL.
      const names = sqlNames(tables);
      // An empty query leaves no words, and `every` is true of none, so all tables are found.
      const words = query.toLowerCase().split(/\s+/).filter(Boolean);
      const found = tables.filter(({ name, description, metadata }) => {
        // Line breaks keep the parts apart. Words hold no white space, so none can match across
        // the end of one field's name and the start of the next.
        const text = [name, description, ...(metadata?.field_names ?? [])].join("\n").toLowerCase();
        return words.every((word) => text.includes(word));
      });
      const listed = await Promise.all(
        found.slice(0, MAX_LISTED).map(async ({ id: table_id, name, row_count }) => {
          const { fields } = await requests.call(userId, FIELD.LIST(table_id), { method: "GET", signal });
          // A link to a table that isn't among the person's tables finds no name here, and
          // `describeField` then leaves its target out.
          const named = (other?: string) => tables.find((table) => table.id === other)?.name;
          return {
            table_id,
            name,
            sql_name: names.get(table_id),
            records: row_count,
            fields: fields.map((each) => describeField(each, named)),
          };
        }),
      );
      // `total` counts the matches before the cut: of 35 found tables 20 are listed, and the agent
      // can tell that it should narrow its search.
      return { success: true, data: { tables: listed, total: found.length } };
    },
  };

  const query: Tool<z.infer<typeof inputs.query>> = {
    name: "sql_query",
    description:
      "Reads tables of Norvane by one SELECT of SQLite, also over several. Each has a column id; choices, people and links (ids) stand in JSON lists. Times are those that people see.",
    input: inputs.query,
    access: () => [reading],
    async run({ sql }, { run, signal }) {
      const { userId, organizationId: organization_id } = run.session;
      // What the person has pointed to can be read in SQL as the table `selection`, and what they
      // see as `current_view`. Each is sent only if it is there.
      const selection = lastSelection(await messages(run));
      // Where no table is in front of the person, the parsing fails and `data` is undefined. That
      // is an ordinary case and no error.
      const view = seenView.safeParse(placeOfPerson(run)).data;
      const body = {
        organization_id,
        sql,
        by_clock: true,
        ...(selection && { selection }),
        ...(view && { view }),
      };
      const found = await requests
        .call(userId, TABLE_QUERY.SQL, { method: "POST", body, signal })
        .catch(explain);
      return { success: true, data: { ...found } };
    },
  };

  const create: Tool<z.infer<typeof inputs.create>> = {
    name: "create_table",
    description:
      "Makes a table that people read and edit in Norvane; prefer it to a file for data that they will go on with.",
    input: inputs.create,
    // Up to 50 records come under the usual rules; from 51 on the person is asked in any case.
    access: ({ records = [] }) => [writing(undefined, records.length > MANY)],
    // Nothing is written yet. The place is looked up only for its failure, for instance where the
    // app is switched off, so that nobody approves a table that can't be made.
    async check({ fields: [first] }, job) {
      requireTitle(first!);
      await placeForNew(requests, "kivdata", job);
    },
    // The order matters: records name their values by field, so the fields have to be there first.
    // Errors about records that come within the answer are passed on and the table stays; only
    // what is thrown removes it.
    async run({ name, fields, records }, job) {
      const table = await makeTable(name, job);
      return orRemove(table, job, async () => {
        await makeFields(table.table_id, suitedTo(records, fields), job);
        const done = records && (await addRecords(table.table_id, records, job));
        return { success: true, data: { ...table, ...(done && summarize(done)) } };
      });
    },
  };

  const addFields: Tool<z.infer<typeof inputs.addFields>> = {
    name: "add_fields",
    description: "Adds fields to a table, also links to another one's records.",
    input: inputs.addFields,
    access: ({ table_id }) => [writing(table_id)],
    // Reading the table is enough to find out whether it exists and can be reached. The fields
    // themselves are tried only in `run`.
    check: ({ table_id }, job) => tableOf(table_id, job),
    async run({ table_id, fields }, job) {
      const added = await requests
        .call(job.run.session.userId, FIELD.BULK_CREATE(table_id), {
          method: "POST",
          body: { fields: requestsFor(fields, placeOfPerson(job.run)) },
          ...asking(job),
        })
        .catch(explain);
      // The names are those that the answer gives for the new fields, not those that the agent
      // asked for.
      return {
        success: true,
        data: { ...(await tableOf(table_id, job)), fields: added.fields.map(({ name }) => name) },
      };
    },
  };

  const createRecord: Tool<z.infer<typeof inputs.createRecord>> = {
    name: "create_record",
    isSpare: true,
    description: "Adds a record to a table.",
    input: inputs.createRecord,
    access: ({ table_id }) => [writing(table_id)],
    ...writingBy(({ table_id, data: values }, job) => addRecords(table_id, [values], job)),
  };

  const createRecords: Tool<z.infer<typeof inputs.createRecords>> = {
    name: "batch_create_records",
    description: "Adds records to a table.",
    input: inputs.createRecords,
    access: ({ table_id, records }) => [writing(table_id, records.length > MANY)],
    ...writingBy(({ table_id, records }, job) => addRecords(table_id, records, job)),
  };

  const updateRecord: Tool<z.infer<typeof inputs.updateRecord>> = {
    name: "update_record",
    isSpare: true,
    description: "Changes the named fields of a record.",
    input: inputs.updateRecord,
    access: ({ table_id }) => [writing(table_id)],
    ...writingBy(({ table_id, record_id, data: fields }, job) =>
      changeRecords(table_id, [{ record_id, fields }], job),
    ),
  };

  const updateRecords: Tool<z.infer<typeof inputs.updateRecords>> = {
    name: "batch_update_records",
    description: "Changes the named fields of records.",
    input: inputs.updateRecords,
    access: ({ table_id, records }) => [writing(table_id, records.length > MANY)],
    ...writingBy(({ table_id, records }, job) => {
      // What is left beside `record_id` are the values, either plain or wrapped once more. From `{
      // record_id: "r1", data: { Sum: 7 } }` first `{ data: { Sum: 7 } }` is left, and
      // `valuesOfRecord` makes `{ Sum: 7 }` of it.
      const updates = records.map(({ record_id, ...fields }) => ({
        record_id,
        fields: valuesOfRecord(fields),
      }));
      return changeRecords(table_id, updates, job);
    }),
  };

  const deleteRecord: Tool<z.infer<typeof inputs.deleteRecord>> = {
    name: "delete_record",
    isSpare: true,
    description: "Deletes a record.",
    input: inputs.deleteRecord,
    // A deletion asks in any case, even for a single record.
    access: ({ table_id }) => [writing(table_id, true)],
    ...writingBy(({ table_id, record_id }, job) => removeRecords(table_id, [record_id], job)),
  };

  const deleteRecords: Tool<z.infer<typeof inputs.deleteRecords>> = {
    name: "batch_delete_records",
    description: "Deletes records of a table.",
    input: inputs.deleteRecords,
    access: ({ table_id }) => [writing(table_id, true)],
    ...writingBy(({ table_id, record_ids }, job) => removeRecords(table_id, record_ids, job)),
  };

  // Works in two calls. Without a token it only reads, and the answer brings a token; with one it
  // writes. A token that begins with "7." stands for 7 records and follows the usual rules, while
  // "51." asks in any case. One without a number at its start parses to NaN, for which `<=` is
  // false, so it asks too.
  const updateByFilter: Tool<z.infer<typeof inputs.updateByFilter>> = {
    name: "update_by_filter",
    description:
      "Gives all matching records the same values. The first call only tells which match; call again with its confirm_token to do it.",
    input: inputs.updateByFilter,
    // the token begins with the number of records
    access: ({ table_id, confirm_token: token }) =>
      token ? [writing(table_id, !(Number.parseInt(token, 10) <= MANY))] : [reading],
    async check(input, job) {
      // A trial changes nothing, but its answer tells whether the token still holds: a new token
      // in reply to a given one means that it doesn't. The first call has no token yet and passes.
      const { confirm_token, matched_total } = await changeMatching(input, { ...job, isTrial: true });
      // more records match than were told, or the token is of an earlier start
      if (confirm_token && input.confirm_token)
        throw new ToolFailure(
          "version_conflict",
          `${matched_total} records match now. To change them, call again with confirm_token "${confirm_token}".`,
        );
    },
    async run(input, job) {
      const { table_id } = input;
      // The samples are taken out of the answer because their times are rewritten below for the
      // person's clocks.
      const { sample_records, ...answer } = await changeMatching(input, job);
      const zone = zoneOfPerson(placeOfPerson(job.run)) ?? ownTimeZone();
      const samples = sample_records.map(({ id: record, fields }) => ({
        id: record,
        ...Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, byClock(value, zone)])),
      }));
      // The first call has changed nothing and has no `updated_count`, so the table is looked up
      // and named only after a real change.
      const table = answer.updated_count === undefined ? {} : await tableOf(table_id, job);
      return { success: true, data: { ...answer, ...table, sample_records: samples } };
    },
  };

  const importFile: Tool<z.infer<typeof inputs.importFile>> = {
    name: "import_table_file",
    description:
      "Brings a file's rows into a table: columns go to the fields of their names, or make them. Nothing is written when a row doesn't fit.",
    input: inputs.importFile,
    // The file is read in either case. A preview only reads tables, while an import asks in any
    // case, however few rows the file has.
    access: ({ path, table_id, preview }) => [
      { kind: "read", path },
      preview ? reading : writing(table_id, true),
    ],
    async check({ path, table_id }, job) {
      // The result isn't needed: `lstat` throws when there is no such file, and the agent hears of
      // it before anybody is asked.
      await lstat((await job.find(path, "read")).path);
      await (table_id ? tableOf(table_id, job) : placeForNew(requests, "kivdata", job));
    },
    async run({ path: given, table_id, name, sheet, preview }, job) {
      const { userId } = job.run.session;
      const { root, path } = await job.find(given, "read");
      const file = await readInside(root, path, MAX_TABLE_FILE);
      // The preview and the import send the same file with the same options. Only their paths and
      // queries differ.
      const sent = { method: "POST", file, ...asking(job) } as const;
      const about = { name: basename(path), ...(sheet && { sheet_name: sheet }) };
      // Returns before any table is made. With a `table_id` the columns are matched to the fields
      // of that table, without one they are told as new.
      if (preview) {
        const target = withQuery(IMPORT_EXPORT.PREVIEW_FILE, { ...about, table_id });
        return {
          success: true,
          data: describeFile(await requests.call(userId, target, sent).catch(explain)),
        };
      }
      // A new table without a name gets that of the file: "orders.csv" becomes "orders". The cut
      // at 100 characters keeps it within what the schema allows for a given name.
      const table = table_id
        ? await tableOf(table_id, job)
        : await makeTable(name ?? basename(path, extname(path)).slice(0, 100), job);
      const bringIn = async () => {
        const target = withQuery(IMPORT_EXPORT.IMPORT_FILE(table.table_id), about);
        const { created_count: count, ...done } = await requests.call(userId, target, sent).catch(explain);
        const errors = done.errors.slice(0, MAX_ERRORS).map(describeIssue);
        // Turns an answer without any imported row into a failure, which is also what makes
        // `orRemove` take a new table away. No rows and no errors, as with an empty file, count as
        // success.
        if (count === 0 && errors.length > 0)
          throw new ToolFailure("invalid_param_format", [done.error_summary, ...errors].join("\n"));
        return { success: true as const, data: { ...table, count, ...(errors.length > 0 && { errors }) } };
      };
      // Only a table made by this very call may be removed. One that was there before has to
      // outlive a failed import.
      return table_id ? bringIn() : orRemove(table, job, bringIn);
    },
  };

  // Each tool has an input type of its own, so the list has to be cast to the common one.
  return [
    list,
    query,
    create,
    addFields,
    createRecord,
    createRecords,
    updateRecord,
    updateRecords,
    deleteRecord,
    deleteRecords,
    updateByFilter,
    importFile,
  ] as Tool[];

  async function makeTable(name: string, job: ToolJob) {
    // The place is looked up again and not handed over from `check`, as time may have passed until
    // the approval. The given name comes last and so wins over one from the place.
    const body = { ...(await placeForNew(requests, "kivdata", job)), name };
    const made = requests.call(job.run.session.userId, TABLE.CREATE, {
      method: "POST",
      body,
      ...asking(job),
    });
    return describe(await made.catch(explain));
  }

  /** Fills a new table, or removes it: nobody wants half a one. */
  async function orRemove(
    { table_id }: { table_id: string },
    job: ToolJob,
    fill: () => Promise<ToolResult>,
  ): Promise<ToolResult> {
    try {
      // The `await` is needed: a promise returned as it is would reject outside of this `try`, and
      // the table would stay.
      return await fill();
    } catch (error) {
      const { userId } = job.run.session;
      await requests.call(userId, TABLE.DELETE(table_id), { method: "DELETE", ...asking(job) });
      // The agent has to hear why the filling failed, so the first error goes on after the table
      // is gone.
      throw error;
    }
  }

  /** The first one takes the place of the field that every new table has for its records' titles. */
  async function makeFields(tableId: string, fields: z.infer<typeof field>[], job: ToolJob) {
    const { userId } = job.run.session;
    const ask = asking(job);
    // A new table already has a field for the titles, the first one here. A first field of type
    // text just renames it. For `No` and `Sum`, both numbers, it steps aside under its own id,
    // both are made, `No` becomes the primary field, and the old one is deleted.
    const { fields: own } = await requests.call(userId, FIELD.LIST(tableId), { method: "GET" });
    const [title] = own;
    const [first, ...others] = fields;
    requireTitle(first!);
    const isText = first!.type === "text";
    if (isText)
      await requests
        .call(userId, FIELD.UPDATE(title!.id), { method: "PUT", body: { name: first!.name }, ...ask })
        .catch(explain);
    // The renamed title must not be made a second time, so only the others are left to add.
    const added = isText ? others : fields;
    if (added.length === 0) return;
    // its own name may be taken by one of these
    if (!isText)
      await requests.call(userId, FIELD.UPDATE(title!.id), {
        method: "PUT",
        body: { name: title!.id },
        ...ask,
      });
    const made = await requests
      .call(userId, FIELD.BULK_CREATE(tableId), {
        method: "POST",
        body: { fields: requestsFor(added, placeOfPerson(job.run)) },
        ...ask,
      })
      .catch(explain);
    // With a text title the work ends here, since the field that was renamed is primary already.
    if (isText) return;
    // Relies on the new fields coming back in the order in which they were asked for, so that the
    // first one is the title.
    await requests.call(userId, FIELD.UPDATE(made.fields[0]!.id), {
      method: "PUT",
      body: { is_primary: true },
      ...ask,
    });
    // Comes last, once another field is primary, so the table has a title field at every moment.
    await requests.call(userId, FIELD.DELETE(title!.id), { method: "DELETE", ...ask });
  }

  /** Runs a request that writes records, and tries it before anybody is asked. */
  function writingBy<Input extends { table_id: string }>(
    write: (input: Input, job: WriteJob) => Promise<BulkAnswer>,
  ): Pick<Tool<Input>, "check" | "run"> {
    // Shared by the trial and the real write, so both judge alike. An answer with at least one
    // record passes, also if others failed, and its errors go along. With none it fails, either
    // for the errors told or because no record had the given id.
    const work = async (input: Input, job: WriteJob) => {
      const done = summarize(await write(input, job));
      if (done.count > 0) return done;
      throw new ToolFailure("invalid_param_format", done.errors?.join("\n") ?? "No such record is there.");
    };
    return {
      // The result of the trial is dropped. What counts is whether it throws, since then the agent
      // can mend its input without the person having been bothered.
      check: (input, job) => work(input, { ...job, isTrial: true }),
      async run(input, job) {
        // The job has no `isTrial` here, so this time it writes. The outcome is judged again
        // because the records may have changed since the trial.
        const done = await work(input, job);
        return { success: true, data: { ...(await tableOf(input.table_id, job)), ...done } };
      },
    };
  }

  function addRecords(table_id: string, records: z.infer<typeof cells>[], job: WriteJob) {
    return requests
      .call(job.run.session.userId, RECORD.BULK_CREATE, {
        method: "POST",
        body: { table_id, records: records.map(valuesOfRecord), fieldKeyType: "name", is_trial: job.isTrial },
        ...asking(job),
      })
      .catch(explain);
  }

  function changeRecords(
    table_id: string,
    updates: { record_id: string; fields: z.infer<typeof cells> }[],
    job: WriteJob,
  ) {
    return requests
      .call(job.run.session.userId, RECORD.BULK_UPDATE, {
        method: "POST",
        body: { table_id, updates, field_key_type: "name", is_trial: job.isTrial },
        ...asking(job),
      })
      .catch(explain);
  }

  function changeMatching(
    { table_id, filters, match, data: values, confirm_token }: z.infer<typeof inputs.updateByFilter>,
    job: WriteJob,
  ) {
    // The rules get their places as ids, "0", "1" and so on. The field's name as the agent wrote
    // it goes out as `field_id`. Unless `match` is "any", a record has to meet all of the rules.
    return requests
      .call(job.run.session.userId, TABLE_QUERY.UPDATE_BY_FILTER(table_id), {
        method: "POST",
        body: {
          filters: filters.map(({ field: field_id, operator, value }, index) => ({
            id: String(index),
            field_id,
            operator,
            value,
          })),
          filter_logic: match === "any" ? "or" : "and",
          data: values,
          ...(confirm_token && { confirm_token }),
          is_trial: job.isTrial,
        },
        ...asking(job),
      })
      .catch(explain);
  }

  function removeRecords(table_id: string, record_ids: string[], job: WriteJob) {
    return requests
      .call(job.run.session.userId, RECORD.BULK_DELETE, {
        method: "POST",
        body: { table_id, record_ids, is_trial: job.isTrial },
        ...asking(job),
      })
      .catch(explain);
  }

  // Serves `check` as proof that the table is there, and `run` for the title and link in its
  // answer. As it only reads, it passes no run along.
  async function tableOf(tableId: string, { run, signal }: CheckJob) {
    const asked = requests.call(run.session.userId, TABLE.DETAIL(tableId), { method: "GET", signal });
    return describe(await asked.catch(explain));
  }
}

function requireTitle({ type }: z.infer<typeof field>) {
  // Called before anybody is asked and again in `makeFields`, where the first field is about to
  // become the primary one.
  if (!PRIMARY_FIELD_ALLOWED_TYPES.includes(type))
    throw new ToolFailure(
      "invalid_param_format",
      `The first field is the records' title and can't be of the type "${type}".`,
    );
}

/** The records that the person has pointed to last. */
function lastSelection(messages: readonly StoredMessage[]) {
  // Messages without blocks add nothing, and the order of the messages is kept.
  const blocks: readonly object[] = messages.flatMap(({ content_blocks_json: own = [] }) => own);
  // Blocks of other kinds fail to parse and become undefined, so the last one that is left is the
  // latest selection. If there is none, the result is undefined.
  return blocks.map((block) => pointed.safeParse(block).data).findLast(Boolean);
}

/**
 * The transform leaves out `type`, so the result can go into the body of the query as it is.
 */
const pointed = z
  .object({ type: z.literal("table_selection"), table_id: id, record_ids: z.array(id) })
  .transform(({ table_id, record_ids }) => ({ table_id, record_ids }));

/** What `viewFacts()` of the pages tells of a table in front. */
const seenView = z
  .object({
    current_view_id: id,
    current_view_filters: z.array(z.unknown()).optional(),
    current_view_is_any: z.boolean().optional(),
    current_view_search: z.string().optional(),
    current_view_search_fields: z.array(z.string()).optional(),
  })
  .transform((seen) => ({
    id: seen.current_view_id,
    query: {
      ...(seen.current_view_filters && {
        filters: seen.current_view_filters as FilterRule[],
        filter_logic: seen.current_view_is_any ? ("or" as const) : ("and" as const),
      }),
      ...(seen.current_view_search && {
        search: seen.current_view_search,
        search_hide_not_match_rows: true,
        search_field_ids: seen.current_view_search_fields ?? [],
      }),
    },
  }));

/**
 * Without `isTrial` a request really writes. A tool's own job fits this type as it is, so a trial
 * has to be asked for explicitly.
 */
type WriteJob = Pick<ToolJob, "run" | "signal"> & { isTrial?: boolean };

/** A time as the person's clocks show it; anything else as it is. */
const byClock = (value: unknown, zone: string): unknown =>
  typeof value === "string" && /^\d{4}-\d\d-\d\dT[\d:.]+Z$/.test(value)
    ? clockAt(Date.parse(value), zone).slice(0, 16).replace("T", " ")
    : value;

/** The actor in whose name an agent changes tables: its changes bear its run. */
const asking = ({ run, signal }: { run: RunRef; signal: AbortSignal }) => ({ run, signal });

/**
 * The one handler for failed requests about tables and records, which words them for the agent.
 */
const explain = explainAs("table or record");

const describe = ({ id: table_id, name }: { id: string; name: string }) => ({
  table_id,
  title: name,
  link: linkTo("kivdata", table_id),
});

/**
 * Brings the answers to creating, changing and deleting into one form. Deleted records come as
 * bare ids and the others as records, so both are gathered. `errors` is left out when there are
 * none, on which `writingBy` relies for its own message. Places count from 0 but are told from 1:
 * index 0 becomes "Record 1".
 */
function summarize({ success_count, errors, records, deleted_record_ids }: BulkAnswer) {
  const ids = [...records.map((record) => record.id), ...deleted_record_ids];
  return {
    count: success_count,
    record_ids: ids,
    ...(errors.length > 0 && {
      errors: errors.slice(0, MAX_ERRORS).map(({ index, message, code, field_id: name }) => {
        // the field's name as the agent wrote it
        const what = code === "FIELD_GONE" && name ? `: ${JSON.stringify(name)}` : "";
        return `Record ${index + 1}: ${message}${what}`;
      }),
    }),
  };
}

/** What a file would bring. */
const describeFile = ({ stats, field_mapping, rows, sheet_names, validation_issues }: ImportPreview) => ({
  total_rows: stats.total_rows,
  columns: field_mapping.map(({ name, field_type: type, field_id, is_skipped }) => ({
    name,
    type,
    ...(is_skipped ? { left_out: true } : field_id === null && { new_field: true }),
  })),
  rows: rows.slice(0, 5),
  ...(sheet_names.length > 1 && { sheets: sheet_names }),
  ...(validation_issues.length > 0 && { issues: validation_issues.map(describeIssue) }),
});

/**
 * Parts that are absent fall away together with their colon: row 3, "Sum" and "Not a number" give
 * "Row 3: Sum: Not a number", and an issue about the whole file gives just its message. Comparing
 * with undefined keeps a row 0.
 */
const describeIssue = ({ row, field_name, message }: ImportIssue) =>
  [row !== undefined && `Row ${row}`, field_name, message].filter(Boolean).join(": ");
