/*
 * Registers three routes that serve the picker of a link field. Each goes through lookThrough
 * first, which admits the caller to the table in the path, insists on a link field and finds the
 * table at its other end, with the caller's role there. Both record routes then meet in
 * findRecords, which turns the request into one LinkableQuestion for the "tables" reader, while
 * the route for fields and views answers directly.
 */
import type { Context } from "hono";
import { z } from "zod";
import { LINK_FIELD } from "#protocol/api/table.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../../core/http.ts";
import { fieldRecord } from "../fields.ts";
import { passOn } from "../query/passOn.ts";
import { admitToTable, fieldsFor, roleFor } from "../rights.ts";
import { findTable } from "../schema.ts";
import { findField } from "./changeFields.ts";
import type { LinkableQuestion } from "./linkable.ts";
import { viewsFor } from "./viewRights.ts";

const PAGE_SIZE = 50;

/**
 * Without the parameter this is an empty list, since the filter drops the empty piece that
 * splitting "" leaves; "a,,b" gives "a" and "b".
 */
const list = z
  .string()
  .default("")
  .transform((text) => text.split(",").filter(Boolean));
/**
 * Numbers arrive as text, hence the coercion. only_selected stays text, because coercing "false"
 * to a boolean would give true.
 */
const query = z.object({
  search: z.string().trim().max(200).default(""),
  search_field_id: z.string().optional(),
  search_field_ids: list,
  page: z.coerce.number().int().min(1).default(1),
  page_size: z.coerce.number().int().min(1).max(200).default(PAGE_SIZE),
  exclude_record_id: z.string().optional(),
  selected_record_ids: list,
  only_selected: z.enum(["true", "false"]).optional(),
});

const MOST_NAMED = 20_000;
const named = z.object({ titles: z.array(z.string()).max(MOST_NAMED) });

/** What people choose from when they link records. */
export function linkRoutes(backend: Backend) {
  const { api, db, reader } = backend;

  api.get(route(LINK_FIELD.LINKABLE_RECORDS, "id", "field"), (c) => findRecords(c, readQuery(c, query)));

  api.post(route(LINK_FIELD.NAMED_RECORDS, "id", "field"), async (c) => {
    const { titles } = await readBody(c, named);
    // Parsing an empty object fills in the defaults, so there is no search and page is 1. The page
    // size is replaced after parsing, so the limit of 200 doesn't apply to it.
    return findRecords(c, { ...query.parse({}), page_size: MOST_NAMED }, titles);
  });

  async function findRecords(c: Context, request: z.infer<typeof query>, titles?: string[]) {
    const { field, other } = lookThrough(c);
    if (!other) return answer<typeof LINK_FIELD.LINKABLE_RECORDS>(c, { records: [], total: 0 });
    const wanted = [...request.search_field_ids, request.search_field_id];
    const chosen = Array.isArray(field.options.visibleFieldIds) ? field.options.visibleFieldIds : undefined;
    // Null in shown must stay null: findLinkable then keeps to records that are linked already. An
    // empty visibleFieldIds gives an empty list instead, which doesn't narrow the records.
    const question: LinkableQuestion = {
      table: other.table,
      field,
      shown: other.fields && (chosen ? other.fields.filter(({ id }) => chosen.includes(id)) : other.fields),
      search: request.search,
      ...(titles && { titles }),
      searched: other.fields?.filter(({ id }) => wanted.includes(id)) ?? [],
      excluded: request.exclude_record_id,
      selected: request.selected_record_ids,
      onlySelected: request.only_selected === "true",
      page: request.page,
      pageSize: request.page_size,
    };
    return passOn(c, await reader("tables").ask("linkable", question));
  }

  api.get(route(LINK_FIELD.LINKABLE_FIELDS, "id", "field"), (c) => {
    const { other } = lookThrough(c);
    return answer<typeof LINK_FIELD.LINKABLE_FIELDS>(c, {
      fields: other?.fields?.map(fieldRecord) ?? [],
      views: other?.role ? viewsFor(backend, { table: other.table, role: other.role }) : [],
    });
  });

  /** The link field of the path, and its other table with the fields that this person may see there. */
  function lookThrough(c: Context) {
    const admitted = admitToTable(backend, c, pathId(c, "id"), "viewer");
    const field = findField(backend, admitted, pathId(c, "field"));
    if (field.field_type !== "link") throw failure("NOT_FOUND");
    // A missing other table is no error: the routes answer with empty lists.
    const table = findTable(db, field.options.foreignTableId ?? "");
    if (!table) return { field, other: undefined };
    const role = roleFor(backend, admitted.who, table);
    return { field, other: { table, role, fields: role && fieldsFor(backend, { table, role }) } };
  }
}
