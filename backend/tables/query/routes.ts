/*
 * Registers the HTTP routes that read, search, summarise and update a table's records. A reading
 * route admits the caller, checks the input against a schema and hands a plain question to the
 * "tables" reader, whose answer is mostly passed on as it comes. The update by filter runs here
 * directly, with the whole backend at hand. All reader jobs go through one helper, which also
 * turns the error of a vanished table into NOT_FOUND.
 */
import type { Context } from "hono";
import { z } from "zod";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import {
  RECORD,
  type SearchTotal,
  TABLE_QUERY,
  type UpdateByFilterRequest,
  VIEW,
  type ViewRecordsQuery,
} from "#protocol/api/table.ts";
import type { Language } from "#protocol/language.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { PLACING_SETTINGS } from "#protocol/tables/model.ts";
import { STATISTIC_FUNCTIONS } from "#protocol/tables/statistics.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, languageOf, localized, pathId, readBody, readQuery, route } from "../../core/http.ts";
import { findView, viewsOf } from "../catalog/viewRows.ts";
import { inEitherSpelling } from "../keyType.ts";
import { admitReader, admitToTable } from "../rights.ts";
import { FILE_CONTEXT, findTable } from "../schema.ts";
import type { SearchQuestion } from "./findCells.ts";
import { passOn } from "./passOn.ts";
import type { ListQuestion } from "./recordList.ts";
import type { StatisticsQuestion } from "./statistics.ts";
import { updateByFilter } from "./updateByFilter.ts";
import type { ViewRecordsQuestion } from "./viewRecords.ts";

const text = z.string().max(TABLE_LIMITS.search);
const listOrText = z.union([text, z.array(text).max(TABLE_LIMITS.fields)]);
/**
 * A missing or unknown direction becomes "asc" instead of failing the whole request.
 */
const order = z.object({ field_id: text, direction: z.enum(["asc", "desc"]).catch("asc") });

/**
 * The value passes unchecked, so whatever applies a rule must cope with any type in it. A rule
 * without an operator arrives with an empty one.
 */
const rules = z
  .array(
    z.object({
      id: text.default(""),
      field_id: text,
      operator: text.default(""),
      value: z.unknown(),
      enabled: z.boolean().optional(),
    }),
  )
  .max(TABLE_LIMITS.rules);

/** What a view is asked with; unknown members are dropped. */
export const viewQuery = z.object({
  page: z.number().optional(),
  page_size: z.number().optional(),
  date_range: text.optional(),
  fields: listOrText.optional(),
  since_version: z.number().optional(),
  only_delta: z.boolean().optional(),
  filters: rules.optional(),
  filter_logic: z.enum(["and", "or"]).optional().catch(undefined),
  groups: z.array(order).max(TABLE_LIMITS.sorts).optional(),
  sorts: z.array(order).max(TABLE_LIMITS.sorts).optional(),
  config: z.object(Object.fromEntries(PLACING_SETTINGS.map((name) => [name, text.optional()]))).optional(),
  search: text.optional(),
  search_field_ids: listOrText.optional(),
  search_hide_not_match_rows: z.boolean().optional(),
  per_group_limit: z.number().optional(),
  group_offsets: z.record(z.string(), z.number()).optional().catch(undefined),
  field_key_type: z.enum(["id", "name"]).optional(),
  skip_groups: z.array(z.string()).max(10_000).optional(),
  around: text.optional(),
});

/**
 * Query strings hold text, so "2" is turned into 2. Text that is no number fails the check, but an
 * empty one coerces to 0, which for since_version counts as a given version.
 */
const pageNumber = z.coerce.number().optional();
/**
 * The update is stricter than the reading requests: it needs at least one rule, and an unknown
 * filter_logic is an error. Falling back quietly there would change which records get written.
 */
const requests = {
  updateByFilter: z.object({
    filters: rules.min(1),
    filter_logic: z.enum(["and", "or"]).optional(),
    data: z.record(z.string(), z.unknown()),
    confirm_token: text.optional(),
    is_trial: z.boolean().optional(),
  }),
  list: z.object({
    page: pageNumber,
    page_size: pageNumber,
    search: text.optional(),
    sort_by: text.optional(),
    sort_order: z.enum(["asc", "desc"]).optional().catch(undefined),
    fields: z.string().optional(),
    field_key_type: z.enum(["id", "name"]).optional(),
    since_version: pageNumber,
  }),
  statistics: z.object({
    query: viewQuery.default({}),
    columns: z
      .array(z.object({ field_id: text, func: z.enum(STATISTIC_FUNCTIONS) }))
      .max(TABLE_LIMITS.fields),
    by_group: z.boolean().optional(),
  }),
  search: z.object({
    search: text,
    field_id: text.nullish(),
    hide_not_match_row: z.boolean().optional(),
    view_id: text.nullish(),
    query: viewQuery.default({}),
    skip: z.number().int().min(0).default(0),
    take: z.number().int().min(0).max(TABLE_LIMITS.page).default(100),
  }),
};

export function queryRoutes(backend: Backend) {
  const { api, db, reader, storage } = backend;
  // Names the module with the jobs that ask calls by name below.
  reader("tables").serve(import.meta.resolve("./jobs.ts"));

  // The id in this path is a view's, not a table's; askView finds the table. The label for
  // ungrouped records travels with the question in the caller's language, as the job has no
  // request to take it from.
  api.post(route(VIEW.RECORDS, "id"), async (c) => {
    const question: ViewRecordsQuestion = {
      ...askView(c, pathId(c, "id")),
      query: (await readBody(c, inEitherSpelling(viewQuery))) as ViewRecordsQuery,
      ungrouped: localized(c, UNGROUPED_TEXT),
    };
    return passOn(c, await ask("viewRecords", question));
  });

  api.post(route(VIEW.STATISTICS, "id"), async (c) => {
    // askView runs first, so a missing view or a lack of rights ends the request before its body
    // is read. The schema's members are query, columns and by_group, none of which shares a name
    // with what askView gives.
    const question = { ...askView(c, pathId(c, "id")), ...(await readBody(c, requests.statistics)) };
    return passOn(c, await ask("viewStatistics", question as StatisticsQuestion));
  });

  api.get(route(RECORD.LIST, "id"), async (c) => {
    const { table, role } = admitReader(backend, c, pathId(c, "id"));
    const files = storage.addressesOf(FILE_CONTEXT, table.id);
    const question = {
      tableId: table.id,
      role,
      files,
      query: readQuery(c, inEitherSpelling(requests.list)),
    } as ListQuestion;
    return passOn(c, await ask("recordList", question));
  });

  // Needs the role of an editor, where the other routes admit readers.
  api.post(route(TABLE_QUERY.UPDATE_BY_FILTER, "id"), async (c) => {
    const admitted = admitToTable(backend, c, pathId(c, "id"), "editor");
    const request = (await readBody(c, requests.updateByFilter)) as UpdateByFilterRequest;
    const done = await updateByFilter(backend, admitted, request, languageOf(c));
    return answer<typeof TABLE_QUERY.UPDATE_BY_FILTER>(c, done);
  });

  api.post(route(RECORD.SEARCH, "id"), async (c) => passOn(c, await ask("findCells", await readSearch(c))));

  api.post(route(RECORD.SEARCH_COUNT, "id"), async (c) => {
    // The same job as a search, but with take set to 0 after the spread, so that the count follows
    // the same rules as the search without asking for any cells.
    const found = await ask("findCells", { ...(await readSearch(c)), take: 0 });
    // The reader answers with the bytes of a finished JSON envelope, so the count has to be
    // unpacked from it. The total is the first entry of data.
    const { data } = JSON.parse(new TextDecoder().decode(found)) as ApiEnvelope<[SearchTotal]>;
    return answer<typeof RECORD.SEARCH_COUNT>(c, { count: data![0].total_count });
  });

  // The table is looked up again only after a failure, so a successful question pays nothing for
  // it. If the table still exists, the original error goes on unchanged.
  async function ask<Question extends { tableId: string }>(
    job: string,
    question: Question,
  ): Promise<Uint8Array> {
    try {
      return await reader("tables").ask(job, question);
    } catch (error) {
      // deleted for good while the question was on its way
      throw findTable(db, question.tableId) ? error : failure("NOT_FOUND");
    }
  }

  // Rights hang on the table, so the view has to be found first and its table_id is what
  // admitReader checks. The role and file addresses are settled here and go along with the
  // question.
  function askView(c: Context, viewId: string) {
    const view = findView(db, viewId);
    if (!view) throw failure("NOT_FOUND");
    const { table, role } = admitReader(backend, c, view.table_id);
    return { tableId: table.id, view, role, files: storage.addressesOf(FILE_CONTEXT, table.id) };
  }

  /** Reads a search. Without a view, the first one says in which row something was found. */
  async function readSearch(c: Context): Promise<SearchQuestion> {
    const { table, role } = admitReader(backend, c, pathId(c, "id"));
    const request = await readBody(c, requests.search);
    const views = viewsOf(db, table.id);
    // Looked up only among this table's views, so the id of another table's view ends in NOT_FOUND
    // even if the caller may read that one. A null or empty view_id takes the first view.
    const view = request.view_id ? views.find(({ id }) => id === request.view_id) : views[0];
    if (!view) throw failure("NOT_FOUND");
    const { search, skip, take, field_id, hide_not_match_row } = request;
    // The outer members win over those in the nested query. A hide_not_match_row of false beats a
    // true inside, because ?? falls back only on null or undefined. Without a field_id, the
    // search_field_ids of the nested query stay in force.
    const query = {
      ...request.query,
      search,
      search_hide_not_match_rows: hide_not_match_row ?? request.query.search_hide_not_match_rows,
      ...(field_id && { search_field_ids: [field_id] }),
    } as ViewRecordsQuery;
    return { tableId: table.id, role, view, query, search, skip, take };
  }
}

/**
 * Typed by Language, so a language added there doesn't compile until it has a text here.
 */
const UNGROUPED_TEXT: Record<Language, string> = {
  "zh-CN": "未分组",
  "zh-TW": "未分組",
  en: "Ungrouped",
  ja: "グループなし",
  ko: "그룹 없음",
  de: "Ohne Gruppe",
  fr: "Sans groupe",
  es: "Sin grupo",
};
