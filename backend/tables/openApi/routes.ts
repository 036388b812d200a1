import type { Context } from "hono";
import { z } from "zod";
import {
  API_TOKEN,
  OPEN_API_INFO,
  TOKEN_SCOPES,
  type TokenScope,
  type TokenScopeGroup,
} from "#protocol/api/openApi.ts";
import { newId } from "#protocol/ids.ts";
import { sqlNames } from "#protocol/tables/sqlNames.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../../core/http.ts";
import { hashOfToken, randomToken } from "../../core/secrets.ts";
import { isoTime } from "../../core/time.ts";
import { title } from "../../core/titles.ts";
import { ownsWorkspace } from "../../workspaces/rights.ts";
import { listTables } from "../catalog/tableInfo.ts";
import { TOKEN_START } from "./admitTokens.ts";
import { openApiFailure } from "./failures.ts";
import { type TokenRow, toToken } from "./schema.ts";

const TOKEN_LENGTH = 40;
const SHOWN_LENGTH = 8;
const DEFAULT_RATE = 600;

const ids = z.array(z.string()).min(1).max(200).nullable();
const settings = {
  name: title,
  description: z.string().max(500),
  scopes: z.array(z.enum(Object.values(TOKEN_SCOPES).flat() as [TokenScope, ...TokenScope[]])).min(1),
  space_ids: ids,
  table_ids: ids,
  rate_limit: z.number().int().min(1).max(6000),
  expired_at: z.iso
    .datetime({ offset: true })
    .transform((time) => new Date(time).toISOString())
    .nullable(),
};
const requests = {
  list: z.object({ space_id: z.string().optional() }),
  create: z.object({
    ...settings,
    description: settings.description.default(""),
    space_id: z.string().nullable().default(null),
    space_ids: ids.default(null),
    table_ids: ids.default(null),
    rate_limit: settings.rate_limit.default(DEFAULT_RATE),
    expired_at: settings.expired_at.default(null),
  }),
  update: z.object({ ...settings, is_active: z.boolean() }).partial(),
};

/** The tokens of each person, whom programs then stand for. */
export function openApiRoutes(backend: Backend) {
  const { api, db, sessions, now } = backend;

  api.get(API_TOKEN.LIST, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { space_id = null } = readQuery(c, requests.list);
    const rows = db.all<TokenRow>`SELECT * FROM api_tokens
      WHERE user_id = ${userId} AND space_id IS coalesce(${space_id}, space_id) ORDER BY id DESC`;
    return answer<typeof API_TOKEN.LIST>(c, rows.map(toToken));
  });

  api.post(API_TOKEN.CREATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.create);
    const { space_id, table_ids } = request;
    const space_ids = request.space_ids ?? (space_id && !table_ids ? [space_id] : null);
    if (space_id && !ownsWorkspace(backend, userId, space_id)) throw failure("NOT_FOUND");
    const [id, plain_token] = [newId(now()), makeToken()];
    db.run`INSERT INTO api_tokens (id, user_id, hash, prefix, name, description, space_id, scopes, space_ids, table_ids,
        rate_limit, expired_at, created_at)
      VALUES (${id}, ${userId}, ${hashOfToken(plain_token)}, ${shownOf(plain_token)}, ${request.name},
        ${request.description}, ${space_id}, ${JSON.stringify(request.scopes)}, ${jsonOf(space_ids)},
        ${jsonOf(table_ids)}, ${request.rate_limit}, ${request.expired_at}, ${isoTime(now())})`;
    return answer<typeof API_TOKEN.CREATE>(c, { token: toToken(find(userId, id)), plain_token });
  });

  api.patch(route(API_TOKEN.UPDATE, "id"), async (c) => {
    const request = await readBody(c, requests.update);
    const row = ownToken(c);
    const next = { ...toToken(row), ...request };
    db.run`UPDATE api_tokens SET name = ${next.name}, description = ${next.description},
        scopes = ${JSON.stringify(next.scopes)}, space_ids = ${jsonOf(next.space_ids)},
        table_ids = ${jsonOf(next.table_ids)}, rate_limit = ${next.rate_limit}, expired_at = ${next.expired_at},
        is_active = ${Number(next.is_active)}
      WHERE id = ${row.id}`;
    return answer<typeof API_TOKEN.UPDATE>(c, toToken(find(row.user_id, row.id)));
  });

  api.delete(route(API_TOKEN.DELETE, "id"), (c) => {
    db.run`DELETE FROM api_tokens WHERE id = ${ownToken(c).id}`;
    return answer<typeof API_TOKEN.DELETE>(c);
  });

  api.post(route(API_TOKEN.REGENERATE, "id"), (c) => {
    const { id, user_id } = ownToken(c);
    const plain_token = makeToken();
    db.run`UPDATE api_tokens SET hash = ${hashOfToken(plain_token)}, prefix = ${shownOf(plain_token)} WHERE id = ${id}`;
    return answer<typeof API_TOKEN.REGENERATE>(c, { token: toToken(find(user_id, id)), plain_token });
  });

  api.get(API_TOKEN.AVAILABLE_SCOPES, (c) => {
    sessions.signedIn(c.req);
    const groups = Object.entries(TOKEN_SCOPES).map(([group, scopes]) => ({ group, scopes }));
    return answer<typeof API_TOKEN.AVAILABLE_SCOPES>(c, groups as TokenScopeGroup[]);
  });

  api.get(route(OPEN_API_INFO.SPACE_DB_INFO, "space"), (c) => {
    const who = sessions.actor(c.req);
    const spaceId = ownSpace(c);
    const space = db.get<{
      organization_id: string;
    }>`SELECT organization_id FROM workspaces WHERE id = ${spaceId}`!;
    const all = listTables(backend, who, { organizationId: space.organization_id });
    const names = sqlNames(all);
    const tables = all
      .filter(({ space_id }) => space_id === spaceId)
      .map(({ id, row_count: record_count, field_count }) => ({
        id,
        name: names.get(id)!,
        record_count,
        field_count,
      }));
    return answer<typeof OPEN_API_INFO.SPACE_DB_INFO>(c, { space_id: spaceId, tables });
  });

  const connection = route(OPEN_API_INFO.DB_CONNECTION, "space");
  api.get(connection, (c) => {
    ownSpace(c);
    return answer<typeof OPEN_API_INFO.DB_CONNECTION>(c, { available: false });
  });
  // the database is a file of this computer: it has no users, and nobody answers for it
  for (const [method, path] of [
    ["POST", connection],
    ["DELETE", connection],
    ["POST", route(OPEN_API_INFO.DB_CONNECTION_RESET, "space")],
  ] as const)
    api.on(method, path, (c) => {
      ownSpace(c);
      throw openApiFailure("DB_CONNECTION_UNAVAILABLE");
    });

  function ownSpace(c: Context): string {
    const { userId } = sessions.signedIn(c.req);
    const spaceId = pathId(c, "space");
    if (!ownsWorkspace(backend, userId, spaceId)) throw failure("NOT_FOUND");
    return spaceId;
  }

  const ownToken = (c: Context) => find(sessions.signedIn(c.req).userId, pathId(c, "id"));

  function find(userId: string, id: string): TokenRow {
    const row = db.get<TokenRow>`SELECT * FROM api_tokens WHERE id = ${id} AND user_id = ${userId}`;
    if (!row) throw failure("NOT_FOUND");
    return row;
  }
}

const makeToken = () => TOKEN_START + randomToken().slice(0, TOKEN_LENGTH);
const shownOf = (token: string) => token.slice(0, SHOWN_LENGTH);
const jsonOf = (list: readonly string[] | null) => list && JSON.stringify(list);
