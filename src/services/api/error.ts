import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { text } from "#src/bridge/values.ts";
import i18n from "../i18n.ts";

/** A request that the backend refused, or that never reached it. */
export class ApiError extends Error {
  override name = "ApiError";
  /** What the reason is called, such as "ALREADY_MEMBER"; empty when it has no name. */
  readonly code: string;
  /** The status of the answer; 0 when there was none. */
  readonly status: number;
  /** The answer's body, as the backend sent it. */
  readonly data: unknown;
  readonly response: { status: number; data: unknown };
  /** Seconds to wait before another try, where the backend says so. */
  declare readonly retryAfter?: number;

  constructor(message: string, status: number, data?: unknown, retryAfter?: number) {
    super(message);
    this.code = codeIn(data);
    this.status = status;
    this.data = data;
    this.response = { status, data };
    if (Number.isFinite(retryAfter) && retryAfter! >= 1) this.retryAfter = retryAfter;
  }
}

function codeIn(body: unknown): string {
  const { code, error_code } = (body ?? {}) as Partial<ApiEnvelope>;
  return (text(code) ?? text(error_code) ?? "").trim().toUpperCase();
}

/** An error that names its reason in a code, as the host's failures do. */
export interface CodedError {
  code: string;
  message: string;
  trace_id?: string;
  detail?: unknown;
}

export function isCodedError(value: unknown): value is CodedError {
  const fields = value as Partial<CodedError> | null | undefined;
  return typeof value === "object" && typeof fields?.code === "string" && typeof fields.message === "string";
}

/** The seconds to wait that an error or an answer names, wherever it does. */
export function extractRetryAfterFromResponse(source: unknown): number | undefined {
  if (typeof source !== "object" || source === null) return undefined;
  const { retryAfter, data, headers } = source as Record<string, Record<string, unknown> | undefined>;
  if (typeof retryAfter === "number" && retryAfter >= 1) return Math.trunc(retryAfter);

  const inBody = data?.retry_after_seconds;
  if (Number.isInteger(inBody) && (inBody as number) >= 1) return inBody as number;

  // an HTTP date is no number and gives nothing
  const inHeader = Number.parseInt(String(headers?.["retry-after"] ?? headers?.["Retry-After"]), 10);
  return inHeader >= 1 ? inHeader : undefined;
}

/** The text to show for an error, with the end of its trace id, by which support finds it in the logs. */
export function formatErrorWithTraceId(
  error: unknown,
  fallback: string = i18n.t("common:errors.actionFailed", "操作失败"),
): string {
  const text = typeof error === "string" ? error : messageOf(error);
  return text === undefined ? fallback : withTrace(text || fallback, error);
}

/** Names the host's call that failed, if it was one: its log tells the rest. */
export function withTrace(text: string, error: unknown): string {
  const trace = isCodedError(error) ? error.trace_id : undefined;
  return text + (trace ? ` (req: ${trace.slice(-6)})` : "");
}

function messageOf(error: unknown): string | undefined {
  return error instanceof Error || isCodedError(error) ? error.message : undefined;
}

/** Whether the system or the agent's sandbox refused access. */
export function isPermissionError(error: unknown): boolean {
  const text = permissionText(error);
  return PERMISSION_PATTERNS.some((pattern) => pattern.test(text));
}

const PERMISSION_PATTERNS = [
  /\b(?:EACCES|EPERM|FS_PERMISSION_DENIED)\b|permission denied|operation not permitted|\baccess denied\b/i,
  /\boutside (?:your )?workspace\b|super permissions|kivfolder\/kivcode|blocked by security policy/i,
];

function permissionText(error: unknown): string {
  if (typeof error === "string") return error;
  if (error instanceof Error) return error.message;
  if (typeof error !== "object" || error === null) return "";
  const { code, error: text, message } = error as Record<string, unknown>;
  return [code, text, message].filter((part) => typeof part === "string" && part).join(" ");
}
