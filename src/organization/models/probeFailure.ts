/*
 * Turns a failed probe into one kind of failure and a text to show for it. describeProbeFailure
 * asks classifyProbeFailure for the kind and builds a translation key from it. The classifier goes
 * from the most exact evidence to the vaguest: the error code, then the HTTP status, then words in
 * the error text, with "generic" when all three say nothing.
 */
import type { TFunction } from "i18next";
import type { ProbeResult, ServiceErrorCode } from "#protocol/api/llm.ts";

/**
 * Each kind is also the last part of a translation key under probeErrors, so a new kind needs a
 * text there as well.
 */
export type ProbeErrorKind =
  | "timeout"
  | "network"
  | "quotaExceeded"
  | "unauthorized"
  | "forbidden"
  | "notFound"
  | "rateLimited"
  | "serverError"
  | "generic";

export type ProbeFailure = Pick<ProbeResult, "error" | "status_code" | "details"> & { error_code?: string };

/** Why a service didn't answer, and what itself said of it where that tells more. */
export function describeProbeFailure(
  failure: ProbeFailure,
  t: TFunction,
): { message: string; detail?: string } {
  const { kind, status } = classifyProbeFailure(failure);
  const message =
    kind === "serverError"
      ? t("organization:llm.providers.probeErrors.serverError", { status: status ?? "5xx" })
      : t(`organization:llm.providers.probeErrors.${kind}`);
  // The service's own words are left out when they are blank or would only repeat the message.
  const detail = failure.error?.trim();
  return detail && detail !== message ? { message, detail } : { message };
}

/** Why a service couldn't be reached: by the code where there is one, else by the status, else by the words. */
export function classifyProbeFailure(failure: ProbeFailure): { kind: ProbeErrorKind; status?: number } {
  const { error = "", error_code, status_code, details = {} } = failure;
  const text = error.trim();
  // The first number from 400 to 599 wins, so a status_code of 200 doesn't hide a 503 named in the
  // text. A status that details holds as a string is passed over.
  const status = [status_code, details["status_code"], extractStatusCode(text)].find(isErrorStatus);
  const known = status === undefined ? {} : { status };
  const code = String(error_code ?? details["error_code"] ?? "")
    .trim()
    .toUpperCase();
  const byCode = KIND_OF_CODE[code];
  // AUTH_FAILED together with 403 becomes "forbidden", otherwise "unauthorized". A code that the
  // table lacks falls through to the status.
  if (byCode) return { kind: code === "AUTH_FAILED" && status === 403 ? "forbidden" : byCode, ...known };
  // 502 gives "serverError"; 400 has no entry in the table, which leaves the decision to the
  // words.
  const byStatus = status === undefined ? undefined : status >= 500 ? "serverError" : KIND_OF_STATUS[status];
  return { kind: byStatus ?? classifyErrorText(text) ?? "generic", ...known };
}

const KIND_OF_CODE: Partial<Record<string, ProbeErrorKind>> = {
  AUTH_FAILED: "unauthorized",
  QUOTA_EXCEEDED: "quotaExceeded",
  RATE_LIMITED: "rateLimited",
  NOT_FOUND: "notFound",
  TIMEOUT: "timeout",
  NETWORK: "network",
  SERVER_ERROR: "serverError",
} satisfies Partial<Record<ServiceErrorCode, ProbeErrorKind>>;

const KIND_OF_STATUS: Partial<Record<number, ProbeErrorKind>> = {
  401: "unauthorized",
  402: "quotaExceeded",
  403: "forbidden",
  404: "notFound",
  408: "timeout",
  429: "rateLimited",
};

/** The status of an error that a text names, however it is written. */
export function extractStatusCode(text: string): number | undefined {
  // A pattern without a match gives NaN, which isErrorStatus rejects. "status: 200, then HTTP 503"
  // yields NaN, 200, 503, NaN, NaN, and so 503.
  const found = STATUS_IN_TEXT.map((pattern) => Number(pattern.exec(text)?.[1]));
  return found.find(isErrorStatus);
}

const STATUS_IN_TEXT = [
  /\berror\s*code\s*[:=]\s*(\d{3})\b/i,
  /\bstatus(?:_code)?\s*[:=]\s*(\d{3})\b/i,
  /\bhttp\s*[:=]?\s*(\d{3})\b/i,
  /\b(\d{3})\s+(?:unauthorized|forbidden|not\s*found|too\s*many\s*requests)\b/i,
  /^\s*(\d{3})\s*$/,
];

const isErrorStatus = (status: unknown): status is number =>
  typeof status === "number" && status >= 400 && status <= 599;

export function classifyErrorText(text: string): ProbeErrorKind | undefined {
  const lower = text.toLowerCase();
  return WORDS.find(([, words]) => words.some((word) => lower.includes(word)))?.[0];
}

/**
 * The order decides when a text fits several kinds: "Network unreachable: the request timed out"
 * is a timeout because that row comes first.
 */
const WORDS: [ProbeErrorKind, string[]][] = [
  ["timeout", ["timeout", "timed out", "超时"]],
  ["network", ["econnrefused", "enotfound", "connection refused", "network", "dns", "无法连接", "连接失败"]],
  ["quotaExceeded", ["insufficient_quota", "quota", "billing", "额度", "余额"]],
  ["unauthorized", ["invalid_api_key", "incorrect api key", "authentication", "unauthorized"]],
  ["forbidden", ["permission", "forbidden"]],
  ["notFound", ["not found", "does not exist", "不存在"]],
  ["rateLimited", ["rate limit", "too many requests", "限流"]],
];
