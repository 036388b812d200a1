import { COLLAB_CLOSE_TEXTS, CollabCloseCode, type CollabCloseName } from "#protocol/collab.ts";
import { CollabStatus } from "./collabStatus.ts";

export { CollabCloseCode } from "#protocol/collab.ts";

/** What an editor does after its document's connection was closed. */
type CollabFallback = "auto_reconnect" | "readonly" | "legacy_sync" | "prompt_reload" | "none";

export interface CollabCloseCodeInfo {
  code: number;
  name: string;
  /** What the user reads, in Chinese. */
  userMessage: string;
  retryable: boolean;
  fallback: CollabFallback;
}

/** A restored document has no row: its page reconnects by itself, like after any other close. */
const FALLBACKS: Record<Exclude<CollabCloseName, "DOCUMENT_RESTORED">, CollabFallback> = {
  DOCUMENT_NOT_FOUND: "none",
  AUTH_FAILED: "prompt_reload",
  DOCUMENT_ARCHIVED: "readonly",
  DOCUMENT_TOO_LARGE: "legacy_sync",
  PERMISSION_CHANGED: "prompt_reload",
  PERMISSION_DENIED: "none",
};

const collabCloseCodes: readonly CollabCloseCodeInfo[] = [
  ...(Object.keys(FALLBACKS) as (keyof typeof FALLBACKS)[]).map((name) => ({
    code: CollabCloseCode[name],
    name,
    userMessage: COLLAB_CLOSE_TEXTS[name].zh,
    retryable: false,
    fallback: FALLBACKS[name],
  })),
  passing(1006, "ABNORMAL_CLOSURE", "网络连接异常，正在重连..."),
  passing(1001, "GOING_AWAY", "服务器正在重启，稍后自动重连..."),
  passing(1011, "INTERNAL_ERROR", "服务器内部错误，正在重连..."),
];

export function getCloseCodeInfo(code: number): CollabCloseCodeInfo {
  return collabCloseCodes.find((row) => row.code === code) ?? passing(code, "UNKNOWN", "连接断开");
}

/** The name of a code as in the `reason` of a forced close, such as "document_not_found". */
export function getCloseCodeName(code: number): string {
  return nameOf(code)?.toLowerCase() ?? "unknown";
}

export function getCloseCodeMessage(code: number): string {
  const name = nameOf(code);
  return name ? COLLAB_CLOSE_TEXTS[name].en : "Connection closed";
}

export function isCollabCloseCode(code: number): boolean {
  const { DOCUMENT_NOT_FOUND, DOCUMENT_RESTORED, PERMISSION_DENIED } = CollabCloseCode;
  return (code >= DOCUMENT_NOT_FOUND && code <= DOCUMENT_RESTORED) || code === PERMISSION_DENIED;
}

const DENIALS = [
  "permission denied",
  "forbidden",
  "need editor permission",
  "没有权限",
  "无权限",
  "权限不足",
];

export function isPermissionDeniedText(text: string | null | undefined): boolean {
  const lower = text?.toLowerCase() ?? "";
  return DENIALS.some((denial) => lower.includes(denial));
}

/** Whether an editor gives up live collaboration and saves its document the older way. */
export function shouldFallbackToLegacySync(
  status: CollabStatus,
  forceCloseCode?: number | null,
  forced = false,
): boolean {
  if (forced) return true;
  if (status !== CollabStatus.FORCE_CLOSED || !forceCloseCode) return false;
  return getCloseCodeInfo(forceCloseCode).fallback === "legacy_sync";
}

function nameOf(code: number): CollabCloseName | undefined {
  const names = Object.keys(CollabCloseCode) as CollabCloseName[];
  return names.find((name) => CollabCloseCode[name] === code);
}

function passing(code: number, name: string, userMessage: string): CollabCloseCodeInfo {
  return { code, name, userMessage, retryable: true, fallback: "auto_reconnect" };
}
