import type { Context } from "hono";
import { z } from "zod";
import { TABLE } from "#protocol/api/table.ts";
import { languageFrom } from "#protocol/language.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, languageOf, pathId, readBody, readQuery, route } from "../../core/http.ts";
import { isoTime } from "../../core/time.ts";
import { oneLine } from "../../core/titles.ts";
import { admitReader, admitToTable, fieldsFor, requireReach } from "../rights.ts";
import { findTable } from "../schema.ts";
import { createTable } from "./createTable.ts";
import { infoFor, listTables } from "./tableInfo.ts";

const settings = {
  name: z.string().transform(oneLine).pipe(z.string().min(1).max(100)),
  icon: z.string().max(200),
  description: z.string().max(500),
};
const requests = {
  list: z.object({ organization_id: z.string().optional(), current_space_id: z.string().optional() }),
  create: z.object({
    organization_id: z.string(),
    space_id: z.string().nullish(),
    collection_id: z.string().nullish(),
    name: settings.name,
    icon: settings.icon.optional(),
    description: settings.description.optional(),
    use_default_fields: z.boolean().optional(),
  }),
  update: z.object(settings).partial(),
};

export function tableRoutes(backend: Backend) {
  const { api, db, resources, sessions, now } = backend;

  api.get(TABLE.LIST, (c) => {
    const who = sessions.actor(c.req);
    const { organization_id, current_space_id: currentSpaceId } = readQuery(c, requests.list);
    // programs with a token know of no organization
    const organizations = organization_id ? [organization_id] : sessions.organizationsOf(who.userId);
    const tables = organizations.flatMap((organizationId) =>
      listTables(backend, who, { organizationId, currentSpaceId }),
    );
    return answer<typeof TABLE.LIST>(c, { tables });
  });

  api.get(route(TABLE.LIST_BY_SPACE, "space"), (c) => {
    const who = sessions.actor(c.req);
    const spaceId = pathId(c, "space");
    const space = db.get<{
      organization_id: string;
    }>`SELECT organization_id FROM spaces WHERE id = ${spaceId}`;
    if (!space) throw failure("NOT_FOUND");
    const place = { organizationId: space.organization_id, spaceId };
    return answer<typeof TABLE.LIST_BY_SPACE>(c, { tables: listTables(backend, who, place) });
  });

  api.post(TABLE.CREATE, (c) => create(c));
  api.post(route(TABLE.CREATE_IN_SPACE, "space"), (c) => create(c, pathId(c, "space")));

  api.get(route(TABLE.DETAIL, "id"), (c) =>
    answer<typeof TABLE.DETAIL>(c, infoFor(backend, admitReader(backend, c, pathId(c, "id")))),
  );

  api.patch(route(TABLE.UPDATE, "id"), async (c) => {
    const { name = null, icon = null, description = null } = await readBody(c, requests.update);
    const admitted = admitToTable(backend, c, pathId(c, "id"), "editor");
    const { who, table } = admitted;
    db.transaction(() => {
      db.run`UPDATE tables SET name = coalesce(${name}, name), icon = coalesce(${icon}, icon),
        description = coalesce(${description}, description), updated_at = ${isoTime(now())} WHERE id = ${table.id}`;
      resources.changed("kivdata", table.id, { by: who.userId, change: "updated", run: who.run });
    });
    return answer<typeof TABLE.UPDATE>(c, infoFor(backend, { ...admitted, table: findTable(db, table.id)! }));
  });

  for (const [method, address, work] of [
    ["delete", TABLE.DELETE, "trash"],
    ["post", TABLE.ARCHIVE, "archive"],
    ["post", TABLE.RESTORE, "restore"],
  ] as const)
    api[method](route(address, "id"), (c) => {
      const { who, table } = admitToTable(backend, c, pathId(c, "id"), "manager");
      resources[work](who, "kivdata", table.id);
      return answer<typeof address>(c);
    });

  api.get(route(TABLE.STATS, "id"), (c) => {
    const admitted = admitReader(backend, c, pathId(c, "id"));
    const { id, record_count } = admitted.table;
    const { views } = db.get<{
      views: number;
    }>`SELECT count(*) AS views FROM table_views WHERE table_id = ${id}`!;
    return answer<typeof TABLE.STATS>(c, {
      record_count,
      field_count: fieldsFor(backend, admitted).length,
      view_count: views,
    });
  });

  async function create(c: Context, spaceId?: string) {
    const request = await readBody(c, requests.create);
    const who = sessions.actor(c.req);
    // a token for one workspace means that one
    const [only, ...others] = who.reach?.spaces ?? [];
    const space_id = spaceId ?? request.space_id ?? (others.length === 0 ? only : undefined) ?? null;
    requireReach(who, { id: "", space_id });
    const table = createTable(backend, who, { ...request, space_id }, languageFrom(languageOf(c)));
    return answer<typeof TABLE.CREATE>(c, infoFor(backend, { who, table, role: "manager" }));
  }
}
