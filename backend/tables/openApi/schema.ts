/*
 * Holds the SQL table of API tokens and turns its rows into the records that routes send and the
 * token check reads.
 */
import type { ApiTokenRecord, TokenScope } from "#protocol/api/openApi.ts";

export const OPEN_API_MIGRATIONS = [
  `CREATE TABLE api_tokens (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    hash TEXT NOT NULL UNIQUE,
    prefix TEXT NOT NULL,
    name TEXT NOT NULL,
    description TEXT NOT NULL,
    space_id TEXT,
    scopes TEXT NOT NULL,
    space_ids TEXT,
    table_ids TEXT,
    rate_limit INTEGER NOT NULL,
    expired_at TEXT,
    last_used_at TEXT,
    use_count INTEGER NOT NULL DEFAULT 0,
    is_active INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX api_tokens_by_user ON api_tokens (user_id);`,
];

export interface TokenRow {
  id: string;
  user_id: string;
  /** A mark of the whole token, which stands nowhere. */
  hash: string;
  prefix: string;
  name: string;
  description: string;
  /**
   * Files the token under a workspace for listing; the limits are the two lists below.
   */
  space_id: string | null;
  /** JSON lists. */
  scopes: string;
  /**
   * Null sets no limit. If only one of the two lists is given, the other counts as empty: with
   * just table_ids, no workspace is open as a whole.
   */
  space_ids: string | null;
  table_ids: string | null;
  rate_limit: number;
  /**
   * Compared as text with the present time; null never expires.
   */
  expired_at: string | null;
  last_used_at: string | null;
  use_count: number;
  is_active: number;
  created_at: string;
}

/**
 * Null must stay null, since an empty list would mean a limit.
 */
const listOf = (json: string | null) => (json === null ? null : (JSON.parse(json) as string[]));

/**
 * Leaves out hash and user_id, so neither reaches an answer.
 */
export const toToken = (row: TokenRow): ApiTokenRecord => ({
  id: row.id,
  name: row.name,
  description: row.description,
  token_prefix: row.prefix,
  space_id: row.space_id,
  scopes: JSON.parse(row.scopes) as TokenScope[],
  space_ids: listOf(row.space_ids),
  table_ids: listOf(row.table_ids),
  rate_limit: row.rate_limit,
  expired_at: row.expired_at,
  last_used_at: row.last_used_at,
  use_count: row.use_count,
  is_active: row.is_active === 1,
  created_at: row.created_at,
});
