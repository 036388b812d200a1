import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import type { ApiProxyResponse, RetryConfig } from "#protocol/host/http.ts";
import { norvane, readThroughRestart } from "#src/bridge/host.ts";
import { API_CONFIG, joinApiUrl } from "../apiConfig.ts";
import { ApiError, extractRetryAfterFromResponse } from "./error.ts";
import { type HeadersInput, mergeHeaders, removeHeader, requestHeaders } from "./headers.ts";
import { toMultipartEntries } from "./multipart.ts";
import { apiTexts, refusalText } from "./texts.ts";

/** One request and its answer, without any care for the token's age. */

export interface ApiRequestConfig {
  /** The path below the base. */
  url?: string;
  /** The API's without one. */
  baseUrl?: string | undefined;
  method?: string;
  headers?: HeadersInput;
  /** A form goes as multipart, anything else as JSON. */
  data?: unknown;
  /** How long the server may be silent, where that is longer than usual. */
  timeoutMs?: number | undefined;
}

export function requireHost(): void {
  if (!norvane()?.apiRequest) throw new Error(apiTexts.hostUnavailable());
}

export async function sendRequest(
  config: ApiRequestConfig,
  token: string | null,
  retryConfig?: RetryConfig,
): Promise<ApiProxyResponse> {
  const { url = "", baseUrl = API_CONFIG.baseURL, method = "GET", headers: own, data } = config;
  const headers = mergeHeaders(requestHeaders(own), token ? { Authorization: `Bearer ${token}` } : {});
  const { timeoutMs = API_CONFIG.timeout } = config;
  const request = { url: joinApiUrl(baseUrl, url), method, headers, retryConfig, timeoutMs };
  if (!(data instanceof FormData)) {
    const body = data == null ? undefined : JSON.stringify(data);
    const ask = () => norvane()!.apiRequest!({ ...request, body });
    return method === "GET" ? readThroughRestart(ask) : ask();
  }

  // the host sets the content type, because it chooses the boundary between the parts
  removeHeader(headers, "Content-Type");
  const multipartEntries = await toMultipartEntries(data, "application/octet-stream");
  return norvane()!.apiRequest!({ ...request, multipartEntries });
}

/** The data of the answer's envelope, or the body as it came; fails when the backend refused. */
export function readAnswer(response: ApiProxyResponse, url = ""): unknown {
  const body = readBody(response, url);
  const data = (body as Partial<ApiEnvelope> | null)?.data;
  return typeof body === "object" && body !== null && "success" in body && data != null ? data : body;
}

/** The answer's body as it came; fails when the backend refused. */
export function readBody(response: ApiProxyResponse, url = ""): unknown {
  const { status, data } = response;
  const envelope = (typeof data === "object" && data !== null ? data : {}) as Partial<ApiEnvelope>;
  if (status >= 400) {
    if (status >= 500) announceServerError(status, url);
    const retryAfter = status === 429 ? extractRetryAfterFromResponse(response) : undefined;
    // how long to wait stands in those of too many requests, and the answer's sentence knows it
    const reason = status === 429 ? envelope.message : refusalText(envelope);
    throw new ApiError(reason || `HTTP ${status}`, status, data, retryAfter);
  }
  if (envelope.success === false)
    throw new ApiError(refusalText(envelope) || apiTexts.requestFailed(), status, data);
  return data;
}

function announceServerError(status: number, url: string): void {
  const detail = { status, url: joinApiUrl(API_CONFIG.baseURL, url) };
  window.dispatchEvent(new CustomEvent("api:server-error", { detail }));
}
