/** What a failed renewal of the access token means for the session. */
type RefreshOutcome = "transient" | "rate-limited" | "network" | "rejected";

interface RefreshError {
  authErrorCode?: string;
  /** Whether trying again may help; absent when the host did not say. */
  isTransient?: boolean;
}

/**
 * What a failed renewal means. Only a clear refusal ends a session. Everything else keeps the credentials for the next
 * try: also a host that went away before it answered, which says nothing about them.
 */
export function refreshFailureOutcome(error: unknown): RefreshOutcome {
  const { isTransient, authErrorCode } = (error ?? {}) as RefreshError;
  if (isTransient === true) return "transient";
  if (authErrorCode === "RATE_LIMITED") return "rate-limited";
  return isTransient === false ? "rejected" : "network";
}

/** Whether somebody has ended the session from elsewhere: then it hasn't run out by itself. */
export const isRevoked = (error: unknown): boolean =>
  (error as RefreshError | null)?.authErrorCode === "SESSION_REVOKED";

export function describeRefreshFailure(outcome: RefreshOutcome, error: unknown): string {
  const code = (error as RefreshError | null)?.authErrorCode ?? "unknown";
  return {
    transient: `Token 刷新因暂时性错误失败（${code}），保留本地凭证`,
    "rate-limited": "Token 刷新因限流失败（RATE_LIMITED），保留本地凭证",
    network: "Token 刷新因网络错误失败，保留本地凭证，不触发登出",
    rejected: `Token 刷新因认证错误失败（${code}），清除凭证并登出`,
  }[outcome];
}

/** How browsers, Node and proxies word a connection that failed. */
const NETWORK_ERRORS = [
  "network error",
  "net::err_",
  "failed to fetch",
  "fetch failed",
  "request timeout",
  "timeout",
  "econnrefused",
  "econnreset",
  "enotfound",
  "etimedout",
  "enetunreach",
  "ehostunreach",
  "eai_again",
  "socket hang up",
  "abort",
];

export function isNetworkError(error: unknown): boolean {
  if (!error) return false;
  const { message } = error as { message?: unknown };
  const text = (typeof message === "string" ? message : String(error)).toLowerCase();
  return NETWORK_ERRORS.some((words) => text.includes(words));
}
