/*
 * Takes a query over HTTP, checks the form of its body and passes it to `runSql` together with the
 * person who asks.
 */
import { z } from "zod";
import { type SqlRequest, TABLE_QUERY } from "#protocol/api/table.ts";
import type { Backend } from "../../core/backend.ts";
import { answer, readBody } from "../../core/http.ts";
import { viewQuery } from "../query/routes.ts";
import { runSql } from "./runSql.ts";

/**
 * Checks form and size only. Whether the person may read the selected table or the view's is
 * settled in `copiesFor`, which leaves out what isn't listed for them.
 */
const request = z.object({
  organization_id: z.string(),
  sql: z.string().min(1).max(100_000),
  selection: z.object({ table_id: z.string(), record_ids: z.array(z.string()).max(10_000) }).optional(),
  view: z.object({ id: z.string(), query: viewQuery.optional() }).optional(),
  by_clock: z.boolean().optional(),
});

/** Queries in SQL, by which agents read and change tables. */
export function sqlRoutes(backend: Backend) {
  backend.api.post(TABLE_QUERY.SQL, async (c) => {
    const who = backend.sessions.actor(c.req);
    const found = await runSql(backend, who, (await readBody(c, request)) as SqlRequest);
    return answer<typeof TABLE_QUERY.SQL>(c, found);
  });
}
