/**
 * Documents that several people edit at once. Each open document has a websocket of its own that speaks the
 * document library's protocol; beside it, both sides send short JSON messages.
 */
export const COLLAB_PATH = {
  docs: "/collaboration",
  table: "/table-collaboration",
  slide: "/slide-collaboration",
} as const;

export type CollabKind = keyof typeof COLLAB_PATH;

/**
 * The name under which a resource is edited together. It says whose it is, so that it ends with its organisation.
 * "table-people" is for a table too large to be a document: there people only see each other.
 */
export const sharedName = (
  organizationId: string,
  type: "doc" | "table" | "table-people" | "slide",
  id: string,
) => `org/${organizationId}/${type}/${id}`;

/** What such a name says; undefined for other names. */
export function readSharedName(name: string) {
  const [, organizationId, type, id] = /^org\/([^/]+)\/([^/]+)\/([^/]+)$/.exec(name) ?? [];
  return organizationId && type && id ? { organizationId, type, id } : undefined;
}

/** Query parameter: the language in which the server words what it tells the user. */
export const COLLAB_LANGUAGE = "language";

export const COLLAB_MESSAGE = {
  /** Sent to the server with a renewed `token`. */
  TOKEN_REFRESH: "token_refresh",
  /** The token runs out soon; the connection ends unless a renewed one comes in time. */
  TOKEN_REFRESH_REQUIRED: "token_refresh_required",
  SERVER_SHUTDOWN: "server_shutdown",
  /** Tells a person that they may only read from now on. */
  PERMISSION_DOWNGRADE: "permission_downgrade",
  /** Edits reach everybody, but the server can't store them. */
  STORE_FAILED: "store_failed",
  /** The server has stored everything again. */
  STORE_RECOVERED: "store_recovered",
  /** See `ForceCloseMessage`. As JSON it is also the reason why the server refuses to open a document. */
  FORCE_CLOSE: "force_close",
} as const;

export const CollabCloseCode = {
  DOCUMENT_NOT_FOUND: 4001,
  AUTH_FAILED: 4002,
  DOCUMENT_ARCHIVED: 4003,
  DOCUMENT_TOO_LARGE: 4004,
  PERMISSION_CHANGED: 4005,
  /** The content was replaced by an older version: what a page still holds must not flow back into it. */
  DOCUMENT_RESTORED: 4006,
  PERMISSION_DENIED: 4403,
} as const;

export type CollabCloseName = keyof typeof CollabCloseCode;
export type CollabCloseCode = (typeof CollabCloseCode)[CollabCloseName];

export const COLLAB_CLOSE_TEXTS: Record<CollabCloseName, { zh: string; en: string }> = {
  DOCUMENT_NOT_FOUND: { zh: "文档不存在或已被删除", en: "Document not found or has been deleted" },
  AUTH_FAILED: { zh: "认证失败，请重新登录", en: "Authentication failed, please sign in again" },
  DOCUMENT_ARCHIVED: { zh: "文档已归档，进入只读模式", en: "Document archived, read-only mode" },
  DOCUMENT_TOO_LARGE: {
    zh: "文档内容过大，已超过协作限制",
    en: "Document too large, collaboration limit exceeded",
  },
  PERMISSION_CHANGED: {
    zh: "文档权限已变更，请刷新页面",
    en: "Document permissions changed, please refresh",
  },
  DOCUMENT_RESTORED: {
    zh: "文档已恢复到历史版本，正在重新同步",
    en: "Document restored to a previous version, re-syncing",
  },
  PERMISSION_DENIED: {
    zh: "无权限访问该协作资源",
    en: "You do not have permission to access this collaborative resource",
  },
};

/** How the socket closes when its token ran out or was refused: a renewed one is welcome. */
export const COLLAB_TOKEN_REJECTED = 4401;

export interface ForceCloseMessage {
  type: typeof COLLAB_MESSAGE.FORCE_CLOSE;
  /** The close code's name in lower case, such as "document_restored". */
  reason: string;
  code: number;
  /** What the user is told. */
  message: string;
  /** ISO 8601. */
  timestamp: string;
  reconnect_delay_ms?: number;
}

export function forceCloseMessage(
  name: CollabCloseName,
  message: string,
  timestamp: string,
): ForceCloseMessage {
  const reason = name.toLowerCase();
  return { type: COLLAB_MESSAGE.FORCE_CLOSE, reason, code: CollabCloseCode[name], message, timestamp };
}
