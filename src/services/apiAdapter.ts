import type { ApiProxyRequest, ApiProxyResponse } from "#protocol/host/http.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "./api.ts";
import { mergeHeaders } from "./api/headers.ts";
import { API_CONFIG } from "./apiConfig.ts";
import { bridgedFetch } from "./bridgedFetch.ts";
import i18n from "./i18n.ts";
import { createLogger } from "./log.ts";
import { downloadBlob } from "./saveBlob.ts";
import { createTableCoreAdapter, setTableCoreFetch } from "./tableCorePorts.ts";

const log = createLogger("ApiAdapter");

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
    request: requestWithRenewal,
    i18n: { t: (key, options) => String(i18n.t(key, options)) },
    file: { downloadBlob },
  });
}

/** Renews an expired token once and sends the request once more; without a new token the refusal is the answer. */
async function requestWithRenewal(record: ApiProxyRequest): Promise<ApiProxyResponse> {
  const answer = await request(record);
  if (answer.status !== 401) return answer;

  log.info("收到 401，尝试刷新 Token 后重试...");
  const token = await apiService.tryRefreshTokens();
  if (!token) return answer;
  const headers = mergeHeaders(record.headers, { Authorization: `Bearer ${token}` });
  return request({ ...record, headers });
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
