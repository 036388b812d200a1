import { AUTH, type AccountUser, type UpdateProfileRequest } from "#protocol/api/auth.ts";
import type { Endpoint } from "#protocol/api/path.ts";
import type { LogoutReason, RefreshFailureDetail, StoredUser } from "#protocol/host/auth.ts";
import type { ApiProxyResponse, RetryConfig } from "#protocol/host/http.ts";
import { norvane, readThroughRestart } from "#src/bridge/host.ts";
import { asApiError, type CallArguments, configOf, dataOf } from "./api/call.ts";
import { ApiError, isCodedError } from "./api/error.ts";
import { type ApiRequestConfig, readAnswer, readBody, requireHost, sendRequest } from "./api/exchange.ts";
import { type HeadersInput, normalizeHeaders } from "./api/headers.ts";
import {
  describeRefreshFailure,
  isNetworkError,
  isRevoked,
  refreshFailureOutcome,
} from "./api/refreshFailure.ts";
import { apiTexts } from "./api/texts.ts";
import { latestOnly } from "./flow.ts";
import { createLogger } from "./log.ts";

export {
  ApiError,
  type CodedError,
  extractRetryAfterFromResponse,
  formatErrorWithTraceId,
  isCodedError,
  isPermissionError,
} from "./api/error.ts";

export type { ApiRequestConfig } from "./api/exchange.ts";

export type { LogoutReason };

export interface RenewedSession {
  accessToken: string;
  refreshToken: string;
  user: StoredUser | null;
}

const log = createLogger("API");

let onTokenRefreshed: ((session: RenewedSession) => void) | undefined;
let onForcedLogout: ((reason: LogoutReason) => void | Promise<void>) | undefined;

/** Names who hears of every renewal of the access token. */
export function setTokenRefreshedHandler(handler: typeof onTokenRefreshed): void {
  onTokenRefreshed = handler;
}

/** Signs the window out when its credentials are worth nothing any more. */
export function setForcedLogoutHandler(handler: typeof onForcedLogout): void {
  onForcedLogout = handler;
}

export function requestForcedLogout(reason: LogoutReason): void {
  void onForcedLogout?.(reason);
}

/** A token that lasts no longer than this is renewed before it is used. */
const RENEW_BEFORE_EXPIRY_MINUTES = 5;
/** How long a token must still last not to be asked about again: a starting window makes dozens of requests. */
const TRUST_TOKEN_MS = 30_000;

/** Requests that work without a session; a 401 of theirs means wrong credentials, not an old token. */
const SIGN_IN_PATHS: readonly string[] = [
  AUTH.LOGIN,
  AUTH.LOGIN_WITH_CODE,
  AUTH.SEND_CODE,
  AUTH.REGISTER,
  AUTH.FORGOT_PASSWORD,
  AUTH.RESET_PASSWORD,
  AUTH.REFRESH,
];

/** The pages' requests to the backend, carried by the host, with the access token kept fresh. */
export class ApiService {
  authToken: string | null = null;
  /** When the user signed in, by the page's own clock: whatever it shows of this account was loaded later. */
  signedInAt = 0;
  /** The renewal under way; everybody who needs a new token waits for this one. */
  refreshPromise: Promise<RenewedSession | null> | null = null;
  /** Each lasts until the sign-out: a token that was asked for before it is dropped when it arrives. */
  readonly #sessions = latestOnly();
  /**
   * Whether the user has signed out: until the next sign-in the host may still hold the old token, which must not come
   * back.
   */
  #signedOut = false;
  #trusted: { token: string; until: number } | null = null;

  static isNetworkError = isNetworkError;

  get isRefreshing(): boolean {
    return this.refreshPromise !== null;
  }

  /**
   * The way to every endpoint: `call(DEVICE.LIST)`, `call(DEVICE.REGISTER, { body })`,
   * `call(DEVICE.DELETE(id), { method: "DELETE" })`. Whatever goes wrong is an `ApiError`.
   */
  async call<Method extends string, Answer, Input>(
    endpoint: Endpoint<Method, Answer, Input>,
    ...[request]: CallArguments<NoInfer<Method>, NoInfer<Input>>
  ): Promise<Answer> {
    const config = configOf(endpoint, request);
    try {
      requireHost();
      return dataOf(readBody(await this.#perform(config), config.url)) as Answer;
    } catch (error) {
      throw asApiError(reported(error, config));
    }
  }

  /** The answer's data; fails with `ApiError` when the backend refuses. */
  request<Result = unknown>(config: ApiRequestConfig, retryConfig?: RetryConfig): Promise<Result> {
    return this.requestViaProxy<Result>(config, retryConfig);
  }

  async requestViaProxy<Result = unknown>(
    config: ApiRequestConfig,
    retryConfig?: RetryConfig,
    isResend = false,
  ): Promise<Result> {
    requireHost();
    try {
      return readAnswer(await this.#perform(config, retryConfig, isResend), config.url) as Result;
    } catch (error) {
      throw reported(error, config);
    }
  }

  async #perform(
    config: ApiRequestConfig,
    retryConfig?: RetryConfig,
    isResend = false,
  ): Promise<ApiProxyResponse> {
    const renewable = !isResend && !shouldBypassAuth(config.url);
    if (renewable) await this.#freshenToken();

    const token = this.authToken;
    const response = await sendRequest(config, token, retryConfig);
    if (response.status === 401 && renewable) {
      log.debug("收到 401，尝试刷新 Token 后重试...");
      if (await this.#renewForResend(token)) return this.#perform(config, retryConfig, true);
    }
    return response;
  }

  async #freshenToken(): Promise<void> {
    try {
      await this.ensureAccessToken();
    } catch (error) {
      log.warn("ensureAccessToken failed, using cached token:", error);
    }
  }

  async #renewForResend(failedToken: string | null): Promise<string | null> {
    try {
      return await this.refreshAccessTokenWithLock(failedToken);
    } catch (error) {
      log.error("Token 刷新失败，无法重试请求", error);
      throw error;
    }
  }

  /** The access token, renewed first when it is about to expire; nothing when nobody is signed in. */
  async ensureAccessToken(): Promise<string | null> {
    const auth = norvane()?.auth;
    if (!auth || this.#signedOut) return this.authToken;
    if (!this.authToken) await this.#loadStoredToken();
    if (!this.authToken) return null;
    return (await this.#isAccessTokenExpiringSoon(this.authToken))
      ? this.refreshAccessTokenWithLock()
      : this.authToken;
  }

  async #isAccessTokenExpiringSoon(token: string): Promise<boolean> {
    if (this.#trusted?.token === token && Date.now() < this.#trusted.until) return false;
    const answer = await readThroughRestart(async () =>
      norvane()?.auth?.isTokenExpiringSoon?.(RENEW_BEFORE_EXPIRY_MINUTES),
    );
    if (answer?.success && answer.isExpiring) return true;
    if (answer?.success) this.#trusted = { token, until: Date.now() + TRUST_TOKEN_MS };
    return false;
  }

  async #loadStoredToken(): Promise<void> {
    const isSameSession = this.#sessions.watch();
    try {
      const stored = await readThroughRestart(async () => norvane()?.auth?.getAccessToken?.());
      if (isSameSession()) this.authToken = stored?.token ?? null;
    } catch (error) {
      log.error("获取存储的访问令牌失败:", error);
    }
  }

  /** Renews the token, once at a time. Answers nothing when the session ended while it ran. */
  async refreshAccessTokenWithLock(failedToken = this.authToken): Promise<string | null> {
    return (await this.#renew(failedToken))?.accessToken ?? null;
  }

  #renew(failedToken: string | null): Promise<RenewedSession | null> {
    if (this.refreshPromise) return this.refreshPromise;
    const renewal = this.#renewOnce(failedToken).finally(() => {
      if (this.refreshPromise === renewal) this.refreshPromise = null;
    });
    this.refreshPromise = renewal;
    return renewal;
  }

  async #renewOnce(failedToken: string | null): Promise<RenewedSession | null> {
    if (this.#signedOut) return null;
    const isSameSession = this.#sessions.watch();
    try {
      const accessToken = await refreshInHost(failedToken);
      const stored = await norvane()
        ?.auth?.get?.()
        .catch(() => undefined);
      if (!isSameSession()) return null;

      this.setAuthToken(accessToken);
      const session = {
        accessToken,
        refreshToken: stored?.refreshToken ?? "",
        user: stored?.userInfo ?? null,
      };
      announce(session);
      return session;
    } catch (error) {
      if (!isSameSession()) return null;
      await this.handleRefreshFailure(error);
      throw error;
    }
  }

  /** Signs out only when the credentials were refused, not when the way to the backend failed. */
  async handleRefreshFailure(error: unknown): Promise<void> {
    const outcome = refreshFailureOutcome(error);
    const message = describeRefreshFailure(outcome, error);
    if (outcome !== "rejected") return log.warn(message);

    log.error(message);
    const reason = isRevoked(error) ? "session_revoked" : "token_refresh_failed";
    try {
      await norvane()?.auth?.clear?.(undefined, reason);
    } catch (failure) {
      log.error("刷新失败后清理认证信息出错:", failure);
    }
    this.clearAuth();
    requestForcedLogout(reason);
  }

  /** The new access token; nothing when there is none. Never fails. */
  async tryRefreshTokens(): Promise<string | null> {
    try {
      return await this.refreshAccessTokenWithLock();
    } catch {
      return null;
    }
  }

  async refreshToken(): Promise<{ access_token: string; refresh_token: string; user: StoredUser | null }> {
    const session = await this.#renew(this.authToken);
    if (!session) throw new Error(apiTexts.refreshFailed());
    return { access_token: session.accessToken, refresh_token: session.refreshToken, user: session.user };
  }

  setAuthToken(token: string | null): void {
    if (!token) return this.clearAuth();
    if (!this.authToken) this.signedInAt = performance.now();
    this.authToken = token;
    this.#signedOut = false;
  }

  clearAuth(): void {
    this.authToken = null;
    this.refreshPromise = null;
    this.#signedOut = true;
    this.#sessions.cancel();
  }

  normalizeHeaders(headers: HeadersInput | null | undefined): Record<string, string> {
    return normalizeHeaders(headers);
  }

  getProfile(): Promise<AccountUser> {
    return this.call(AUTH.PROFILE);
  }

  updateProfile(fields: UpdateProfileRequest): Promise<AccountUser> {
    return this.call(AUTH.UPDATE_PROFILE, { method: "PATCH", body: fields });
  }

  /**
   * Ends the session on the backend. It takes the token as it was when the sign-out began and never renews it:
   * by now the window may have forgotten it, or somebody else may have signed in.
   */
  async logout(token: string | null = this.authToken): Promise<void> {
    if (!token) return;
    requireHost();
    const config = { url: AUTH.LOGOUT, method: "POST" };
    try {
      readAnswer(await sendRequest(config, token), config.url);
    } catch (error) {
      throw reported(error, config);
    }
  }
}

export const apiService = new ApiService();
export default apiService;

/** A listener that fails says nothing about the credentials. */
function announce(session: RenewedSession): void {
  try {
    onTokenRefreshed?.(session);
  } catch (error) {
    log.error("the renewed token could not be handed on:", error);
  }
}

function shouldBypassAuth(url = ""): boolean {
  return SIGN_IN_PATHS.includes(url.replace(/[?#].*$/, "").replace(/^\/api(?=\/)/, ""));
}

/** Asks the host for a new access token; a refusal keeps its reason and whether trying again may help. */
async function refreshInHost(failedToken: string | null): Promise<string> {
  const auth = norvane()?.auth;
  if (!auth?.refreshAccessToken)
    throw Object.assign(new Error(apiTexts.hostUnavailable()), { isTransient: false });
  try {
    return (await auth.refreshAccessToken(failedToken)).accessToken;
  } catch (error) {
    if (!isCodedError(error)) throw error;
    const { errorCode, isTransient } = (error.detail ?? {}) as Partial<RefreshFailureDetail>;
    throw Object.assign(new Error(error.message || apiTexts.refreshFailed(), { cause: error }), {
      authErrorCode: errorCode ?? error.code,
      isTransient,
    });
  }
}

/** Logs a failure once and gives the error that callers see. */
function reported(error: unknown, { url, method = "GET" }: ApiRequestConfig): Error {
  const given = error instanceof Error || isCodedError(error) ? error.message : "";
  const message = given || apiTexts.networkError();
  log.error("Request failed:", { url, method, error: message });
  if (error instanceof ApiError) return error;
  const plain = new Error(message, { cause: error });
  if (!isCodedError(error)) return plain;
  const { reason } = (error.detail ?? {}) as { reason?: unknown };
  return Object.assign(plain, { code: error.code, reason });
}
