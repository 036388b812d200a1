import { z } from "zod";
import { VIEW } from "#protocol/api/table.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { pathId, readBody, route } from "../../core/http.ts";
import { findView } from "../catalog/viewRows.ts";
import { admitReader } from "../rights.ts";
import { passOn } from "./passOn.ts";
import type { ViewQuestion } from "./viewRecords.ts";

const text = z.string().max(1000);
const listOrText = z.union([text, z.array(text).max(TABLE_LIMITS.fields)]);
const order = z.object({ field_id: text, direction: z.enum(["asc", "desc"]).catch("asc") });

/** What a view is asked with; unknown members are dropped. */
export const viewQuery = z.object({
  page: z.number().optional(),
  page_size: z.number().optional(),
  date_range: text.optional(),
  fields: listOrText.optional(),
  since_version: z.number().optional(),
  only_delta: z.boolean().optional(),
  filters: z
    .array(
      z.object({
        id: text.default(""),
        field_id: text,
        operator: text.default(""),
        value: z.unknown(),
        enabled: z.boolean().optional(),
      }),
    )
    .max(TABLE_LIMITS.rules)
    .optional(),
  filter_logic: z.enum(["and", "or"]).optional().catch(undefined),
  groups: z.array(order).max(TABLE_LIMITS.sorts).optional(),
  sorts: z.array(order).max(TABLE_LIMITS.sorts).optional(),
  search: text.optional(),
  search_field_ids: listOrText.optional(),
  search_hide_not_match_rows: z.boolean().optional(),
  per_group_limit: z.number().optional(),
  group_offsets: z.record(z.string(), z.number()).optional().catch(undefined),
  field_key_type: z.enum(["id", "name"]).optional(),
  skip_groups: z.array(z.string()).max(10_000).optional(),
  around: text.optional(),
});

export function queryRoutes(backend: Backend) {
  const { api, db, reader } = backend;
  reader("tables").serve(import.meta.resolve("./jobs.ts"));

  api.post(route(VIEW.RECORDS, "id"), async (c) => {
    const view = findView(db, pathId(c, "id"));
    if (!view) throw failure("NOT_FOUND");
    const { table, role } = admitReader(backend, c, view.table_id);
    const query = await readBody(c, viewQuery);
    const question = { tableId: table.id, view, role, query } as ViewQuestion;
    return passOn(c, await reader("tables").ask("viewRecords", question));
  });
}
