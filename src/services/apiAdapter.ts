import type { ApiProxyRequest, ApiProxyResponse } from "#protocol/host/http.ts";
import { norvane } from "#src/bridge/host.ts";
import { ApiError, apiService, extractRetryAfterFromResponse } from "./api.ts";
import { mergeHeaders } from "./api/headers.ts";
import { apiTexts } from "./api/texts.ts";
import { API_CONFIG, joinApiUrl } from "./apiConfig.ts";
import { bridgedFetch } from "./bridgedFetch.ts";
import i18n from "./i18n.ts";
import { createLogger } from "./log.ts";
import { downloadBlob } from "./saveBlob.ts";
import { createTableCoreAdapter, setTableCoreFetch } from "./tableCorePorts.ts";

const log = createLogger("ApiAdapter");

export type AdapterRequest = Omit<ApiProxyRequest, "headers"> & { headers?: Record<string, string> };

/** The record of a request to a path of the API; a body goes as JSON. */
export function requestTo(
  path: string,
  { method = "GET", body }: { method?: string; body?: object | undefined } = {},
): AdapterRequest {
  return {
    url: joinApiUrl(API_CONFIG.baseURL, path),
    method,
    ...(body && { headers: { "Content-Type": "application/json" }, body: JSON.stringify(body) }),
  };
}

/**
 * The plain way to the backend: absolute addresses, the caller's own headers, and the answer as it came. Only
 * an expired session and "too many requests" are errors.
 */
export async function apiAdapterRequest(
  record: AdapterRequest,
): Promise<Pick<ApiProxyResponse, "status" | "data" | "headers">> {
  const { answer, isExpired } = await requestWithRenewal({ ...record, headers: record.headers ?? {} });
  const { status, data, headers } = answer;
  if (isExpired) throw new ApiError(apiTexts.sessionExpired(), 401, answer);
  if (status === 429)
    throw new ApiError(messageOf(data), status, data, extractRetryAfterFromResponse(answer));
  return { status, data, headers };
}

/** The stored access token; nothing when nobody is signed in or it can't be read. */
export async function getApiAccessToken(): Promise<string | null> {
  try {
    const answer = await norvane()?.auth?.getAccessToken?.();
    return (answer?.success && answer.token) || null;
  } catch (error) {
    log.error("Failed to get access token:", error);
    return null;
  }
}

/** Gives the tables' data layer its way to the backend, its texts and its downloads. */
export function initializeDesktopApiAdapter(): void {
  requireBridge();
  setTableCoreFetch(bridgedFetch);
  createTableCoreAdapter({
    baseApiUrl: API_CONFIG.baseURL,
    windowId: crypto.randomUUID(),
    getAccessToken: getApiAccessToken,
    request: async (record) => (await requestWithRenewal(record)).answer,
    i18n: { t: (key, options) => String(i18n.t(key, options)) },
    file: { downloadBlob },
  });
}

/** Renews an expired token once and sends the request once more; "expired" when there is no new token. */
async function requestWithRenewal(
  record: ApiProxyRequest,
): Promise<{ answer: ApiProxyResponse; isExpired: boolean }> {
  const answer = await request(record);
  if (answer.status !== 401) return { answer, isExpired: false };

  log.info("收到 401，尝试刷新 Token 后重试...");
  const token = await apiService.tryRefreshTokens();
  if (!token) return { answer, isExpired: true };
  const headers = mergeHeaders(record.headers, { Authorization: `Bearer ${token}` });
  return { answer: await request({ ...record, headers }), isExpired: false };
}

async function request(record: ApiProxyRequest): Promise<ApiProxyResponse> {
  try {
    return await requireBridge().apiRequest!(record);
  } catch (error) {
    log.error("API request failed:", error);
    throw error;
  }
}

function requireBridge() {
  const bridge = norvane();
  if (!bridge?.apiRequest)
    throw new Error(i18n.t("common:errors.rendererOnly", "此功能只能在 Norvane 桌面窗口中使用"));
  return bridge;
}

function messageOf(body: unknown): string {
  const { message } = (body ?? {}) as { message?: unknown };
  return message ? String(message) : "HTTP 429 Too Many Requests";
}
