/*
 * Gives each refusal around API tokens its HTTP status and its text in Chinese and English, for
 * the token check and the routes to throw by code.
 */
import type { OpenApiErrorCode } from "#protocol/api/openApi.ts";
import { failuresOf } from "../../core/failure.ts";

/**
 * A 401 concerns the token itself, a 403 what it was used for. The thrower passes the value for
 * {scope}.
 */
export const openApiFailure = failuresOf<OpenApiErrorCode>({
  SCOPE_MISSING: {
    status: 403,
    zh: "此 Token 没有所需权限：{scope}",
    en: "This token doesn’t have the permission {scope}.",
  },
  TOKEN_INACTIVE: {
    status: 401,
    zh: "此 Token 已停用或已过期",
    en: "This token has expired or was turned off.",
  },
  OUT_OF_REACH: {
    status: 403,
    zh: "此 Token 只能用于为它选定的工作空间和表格",
    en: "This token works only in the workspaces and tables chosen for it.",
  },
  NOT_FOR_TOKENS: {
    status: 403,
    zh: "API Token 不能执行此操作",
    en: "API tokens can’t do this.",
  },
  DB_CONNECTION_UNAVAILABLE: {
    status: 501,
    zh: "本机数据库不支持直接连接，请使用 API Token 访问数据",
    en: "The database on this computer takes no direct connections. Use an API token instead.",
  },
});
