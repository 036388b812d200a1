import type { Context } from "hono";
import type { TokenScope } from "#protocol/api/openApi.ts";
import type { Backend } from "../../core/backend.ts";
import { createLimiter } from "../../core/limiter.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { hashOfToken } from "../../core/secrets.ts";
import { bearerToken } from "../../core/session.ts";
import { isoTime, MINUTE } from "../../core/time.ts";
import { openApiFailure } from "./failures.ts";
import { type TokenRow, toToken } from "./schema.ts";
import { SCOPE_ROUTES } from "./scopes.ts";

export const TOKEN_START = "nvt_";

/**
 * Lets programs in that have a token: on the paths of its permissions, and nowhere else. What they may do there is what
 * the token's person may at that moment, within the workspaces and tables that the token names. Stands before the
 * routes themselves.
 */
export function admitTokens({ api, db, sessions, now }: Backend) {
  const limiters = new Map<number, ReturnType<typeof createLimiter>>();
  const find = (token: string) =>
    token.startsWith(TOKEN_START)
      ? db.get<TokenRow>`SELECT * FROM api_tokens WHERE hash = ${hashOfToken(token)}`
      : undefined;
  sessions.addTokens((token) => find(token) !== undefined);

  for (const [scope, routes] of Object.entries(SCOPE_ROUTES))
    for (const [method, path] of routes)
      api.on(method, path, async (c, next) => {
        const token = find(bearerToken(c.req));
        if (token) sessions.admit(c.req, use(token, scope as TokenScope));
        await next();
      });

  // what no permission names
  api.use("/kivdata/*", async (c: Context, next) => {
    if (find(bearerToken(c.req)) && !sessions.isAdmitted(c.req)) throw openApiFailure("NOT_FOR_TOKENS");
    await next();
  });

  function use(row: TokenRow, scope: TokenScope): Actor {
    const { id, scopes, rate_limit, is_active, expired_at, space_ids, table_ids } = toToken(row);
    const time = isoTime(now());
    if (!is_active || (expired_at !== null && expired_at <= time)) throw openApiFailure("TOKEN_INACTIVE");
    if (!scopes.includes(scope)) throw openApiFailure("SCOPE_MISSING", { values: { scope } });
    const limiter = limiters.get(rate_limit) ?? createLimiter(rate_limit, MINUTE, now);
    limiters.set(rate_limit, limiter);
    limiter.take(id);
    db.run`UPDATE api_tokens SET last_used_at = ${time}, use_count = use_count + 1 WHERE id = ${id}`;
    const isLimited = space_ids !== null || table_ids !== null;
    return {
      userId: row.user_id,
      ...(isLimited && { reach: { spaces: space_ids ?? [], tables: table_ids ?? [] } }),
    };
  }
}
