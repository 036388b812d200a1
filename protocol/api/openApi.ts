import { get, patch, post, remove } from "./path.ts";

/** Tokens with which other programs work on a person's tables, by the paths below "/kivdata". */
export const API_TOKEN = {
  LIST: get<ApiTokenRecord[], { space_id?: string }>`/open-api/tokens`,
  CREATE: post<IssuedTokenRecord, CreateApiTokenRequest>`/open-api/tokens`,
  UPDATE: (tokenId: string) => patch<ApiTokenRecord, UpdateApiTokenRequest>`/open-api/tokens/${tokenId}`,
  DELETE: (tokenId: string) => remove`/open-api/tokens/${tokenId}`,
  /** The old one ends at once. */
  REGENERATE: (tokenId: string) => post<IssuedTokenRecord>`/open-api/tokens/${tokenId}/regenerate`,
  AVAILABLE_SCOPES: get<TokenScopeGroup[]>`/open-api/scopes`,
} as const;

export const OPEN_API_INFO = {
  SPACE_DB_INFO: (spaceId: string) => get<SpaceDatabaseInfo>`/open-api/spaces/${spaceId}/db-info`,
  /**
   * The space's database for other programs. This backend's has neither users nor a port: making one is refused as
   * DB_CONNECTION_UNAVAILABLE.
   */
  DB_CONNECTION: (spaceId: string) => get<{ available: false }>`/open-api/spaces/${spaceId}/db-connection`,
  CREATE_DB_CONNECTION: (spaceId: string) => post`/open-api/spaces/${spaceId}/db-connection`,
  DELETE_DB_CONNECTION: (spaceId: string) => remove`/open-api/spaces/${spaceId}/db-connection`,
  DB_CONNECTION_RESET: (spaceId: string) => post`/open-api/spaces/${spaceId}/db-connection/reset`,
} as const;

/** What a token may do, in the groups in which people choose; `settings:apiToken.scopeLabels` and the name say it. */
export const TOKEN_SCOPES = {
  table: ["tableRead", "tableCreate", "tableUpdate", "tableDelete"],
  record: ["recordRead", "recordCreate", "recordUpdate", "recordDelete"],
  field: ["fieldRead", "fieldCreate", "fieldUpdate", "fieldDelete"],
  viewAggregation: ["viewRead", "viewCreate", "viewUpdate", "viewDelete", "aggregationRead"],
  dataTransfer: ["storageRead", "storageWrite", "importWrite", "exportRead"],
  sql: ["sqlQuery"],
} as const;
export type TokenScope = (typeof TOKEN_SCOPES)[keyof typeof TOKEN_SCOPES][number];

const ALL_SCOPES: readonly TokenScope[] = Object.values(TOKEN_SCOPES).flat();

export const SCOPE_PRESETS: Readonly<Record<"readonly" | "readwrite" | "full", readonly TokenScope[]>> = {
  readonly: [
    "tableRead",
    "fieldRead",
    "recordRead",
    "viewRead",
    "aggregationRead",
    "storageRead",
    "sqlQuery",
  ],
  readwrite: ALL_SCOPES.filter((scope) => !/^(tableDelete|(field|view)(Create|Update|Delete))$/.test(scope)),
  full: ALL_SCOPES,
};

export interface TokenScopeGroup {
  group: keyof typeof TOKEN_SCOPES;
  scopes: readonly TokenScope[];
}

export interface ApiTokenRecord {
  id: string;
  name: string;
  description: string;
  /** How the token begins. Nobody can read the rest again. */
  token_prefix: string;
  /** The workspace for which the token was made. */
  space_id: string | null;
  scopes: TokenScope[];
  /** Works only there; null for all places of its person. With tables, too, it works on both. */
  space_ids: string[] | null;
  table_ids: string[] | null;
  /** Requests a minute. */
  rate_limit: number;
  expired_at: string | null;
  last_used_at: string | null;
  use_count: number;
  is_active: boolean;
  created_at: string;
}

export interface IssuedTokenRecord {
  token: ApiTokenRecord;
  /** The whole token, shown this once. */
  plain_token: string;
}

export interface CreateApiTokenRequest {
  name: string;
  description?: string;
  scopes: readonly TokenScope[];
  /** The workspace to which the token is limited, unless `space_ids` or `table_ids` say otherwise. */
  space_id?: string | null;
  space_ids?: readonly string[] | null;
  table_ids?: readonly string[] | null;
  rate_limit?: number;
  /** When the token ends; without it, never. */
  expired_at?: string | null;
}

export type UpdateApiTokenRequest = Partial<Omit<CreateApiTokenRequest, "space_id">> & {
  is_active?: boolean;
};

export interface SpaceDatabaseInfo {
  space_id: string;
  /** The tables by the names under which queries find them. */
  tables: { id: string; name: string; record_count: number; field_count: number }[];
}

/** Why a request is refused, beside what all may be refused with. */
export type OpenApiErrorCode =
  | "DB_CONNECTION_UNAVAILABLE"
  | "NOT_FOR_TOKENS"
  | "OUT_OF_REACH"
  | "SCOPE_MISSING"
  | "TOKEN_INACTIVE";
