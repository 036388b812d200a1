import { setTimeout as sleep } from "node:timers/promises";
import { FOR_PAGE_HEADER } from "#protocol/api/notice.ts";
import type { ApiProxyRequest, ApiProxyResponse, HttpCallNotice, RetryConfig } from "#protocol/host/http.ts";
import { errorCode, messageOf } from "../core/failure.ts";
import { readBody, writeBody } from "./body.ts";
import { networkFailure, type SendRequest } from "./client.ts";

interface ApiRequestOptions {
  send: SendRequest;
  /** Headers that the host adds for this address. */
  headersFor: (url: string) => Record<string, string>;
  onCall: (notice: HttpCallNotice) => void;
}

const RETRYABLE_STATUSES = [408, 429, 500, 502, 503, 504];
const RETRY_DELAY_MS = 500;
/** A server may ask for more patience than a waiting person has. */
const MAX_RETRY_DELAY_MS = 30_000;

/** Carries the requests of the pages, with the retries that each asks for. */
export function createApiRequest({ send, headersFor, onCall }: ApiRequestOptions) {
  return async (request: ApiProxyRequest, pageGone: AbortSignal): Promise<ApiProxyResponse> => {
    const signal = isReading(request) ? pageGone : undefined;
    const retries = request.retryConfig?.maxRetries ?? 0;

    for (let attempt = 0; ; attempt++) {
      const outcome = await perform(request, signal).catch((error: unknown) => ({ error }));
      const isLast = attempt >= retries || signal?.aborted;
      if (isLast || !isWorthRetrying(outcome, request.retryConfig)) {
        if ("error" in outcome) throw outcome.error;
        return outcome;
      }
      await sleep(delayBefore(attempt, outcome, request.retryConfig), undefined, { signal });
    }
  };

  async function perform(request: ApiProxyRequest, signal?: AbortSignal): Promise<ApiProxyResponse> {
    const notice = { method: request.method, url: withoutQuery(request.url), startedAt: Date.now() };
    const finish = (outcome: { status: number } | { error: string }) =>
      onCall({ ...notice, ...outcome, duration_ms: Date.now() - notice.startedAt });
    try {
      const answer = await send({
        url: request.url,
        method: request.method.toUpperCase(),
        headers: { ...request.headers, ...forPage(headersFor(request.url)) },
        body: writeBody(request),
        timeoutMs: request.timeoutMs,
        signal,
      });
      const data = await readBody(answer, request.answerAs).catch((error) =>
        Promise.reject(networkFailure(error)),
      );
      finish({ status: answer.status });
      return { status: answer.status, statusText: answer.statusText, headers: answer.headers, data };
    } catch (error) {
      finish({ error: errorCode(error) ?? messageOf(error) });
      throw error;
    }
  }
}

/** The headers that a page gets to see; others than the backend are told nothing. */
const forPage = (headers: Record<string, string>) =>
  Object.keys(headers).length > 0 ? { ...headers, [FOR_PAGE_HEADER]: "1" } : headers;

/**
 * Whether a request only reads: that has no use without its page, while what changes something is carried to its end.
 */
const isReading = ({ method }: ApiProxyRequest) => /^(get|head)$/i.test(method);

type Outcome = ApiProxyResponse | { error: unknown };

function isWorthRetrying(outcome: Outcome, config: RetryConfig = {}): boolean {
  return "error" in outcome || (config.retryableStatuses ?? RETRYABLE_STATUSES).includes(outcome.status);
}

function delayBefore(attempt: number, outcome: Outcome, config: RetryConfig = {}): number {
  const backoff = (config.retryDelay ?? RETRY_DELAY_MS) * (config.retryBackoff ?? 1) ** attempt;
  const askedFor = "headers" in outcome ? Number(outcome.headers["retry-after"]) * 1000 : 0;
  return Math.min(Math.max(backoff, askedFor || 0), MAX_RETRY_DELAY_MS);
}

function withoutQuery(url: string): string {
  return url.replace(/[?#].*$/s, "");
}
