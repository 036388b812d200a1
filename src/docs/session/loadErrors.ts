import type { TFunction } from "i18next";
import { messageOf } from "#src/bridge/values.ts";
import { ApiError } from "#src/services/api.ts";

type LoadErrorKind = "unauthorized" | "permission_denied" | "not_found" | "other";

const KINDS: Readonly<Record<number, LoadErrorKind>> = {
  401: "unauthorized",
  403: "permission_denied",
  404: "not_found",
};

const kindOf = (error: unknown): LoadErrorKind =>
  (error instanceof ApiError && KINDS[error.status]) || "other";

/** Why a document doesn't open, in words. */
export function formatLoadError(error: unknown, translate: TFunction): string {
  switch (kindOf(error)) {
    case "unauthorized":
      return translate("kivdoc:loadUnauthorized", "登录已过期，请重新登录后再打开文档");
    case "permission_denied":
      return translate("kivdoc:loadPermissionDenied", "无权访问该文档，请联系文档所有者申请权限");
    case "not_found":
      return translate("kivdoc:loadNotFound", "文档不存在或已被删除");
    case "other":
      return messageOf(error) || translate("kivdoc:loadFailed", "加载文档失败");
  }
}
