import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { type Endpoint, type Query, withQuery } from "#protocol/api/path.ts";
import { ApiError, isCodedError } from "./error.ts";
import type { ApiRequestConfig } from "./exchange.ts";
import { isNetworkError } from "./refreshFailure.ts";
import { apiTexts } from "./texts.ts";

/** What an endpoint takes: a GET its query, any other method its body. */
type Taken<Method, Input> = [Input] extends [undefined]
  ? { query?: undefined; body?: undefined }
  : Method extends "GET"
    ? { query?: Input; body?: undefined }
    : { query?: undefined; body: Input };

/** What must be said of a request: GET without a body and POST with one go without saying. */
type Named<Method, Input> = Method extends "GET"
  ? { method?: Method }
  : Method extends "POST"
    ? [Input] extends [undefined]
      ? { method: Method }
      : { method?: Method }
    : { method: Method };

type CallRequest<Method, Input> = Named<Method, Input> &
  Taken<Method, Input> & {
    /** The address of services that live apart from the rest. */
    baseUrl?: string;
    /** How long the server may be silent, where that is longer than usual. */
    timeoutMs?: number;
    headers?: Readonly<Record<string, string>>;
  };

/** What a call is given; the request may be left out when it would say nothing. */
export type CallArguments<Method, Input> =
  object extends CallRequest<Method, Input> ? [CallRequest<Method, Input>?] : [CallRequest<Method, Input>];

interface AnyRequest {
  method?: string;
  query?: unknown;
  body?: unknown;
  baseUrl?: string;
  timeoutMs?: number;
  headers?: Readonly<Record<string, string>>;
}

export function configOf(
  endpoint: Endpoint<string, unknown, unknown>,
  { method, query, body, baseUrl, timeoutMs, headers }: AnyRequest = {},
): ApiRequestConfig {
  return {
    url: withQuery(endpoint, (query ?? {}) as Query),
    method: method ?? (body === undefined ? "GET" : "POST"),
    data: body,
    baseUrl,
    timeoutMs,
    ...(headers && { headers }),
  };
}

/** The data of an answer that succeeded. */
export const dataOf = (body: unknown): unknown => (body as ApiEnvelope | null)?.data ?? null;

/** The one kind of error that callers meet. */
export function asApiError(error: unknown): ApiError {
  if (error instanceof ApiError) return error;
  const message =
    (!isNetworkError(error) && (error as Partial<Error> | null)?.message) || apiTexts.networkError();
  const failure = new ApiError(message, 0, isCodedError(error) ? { code: error.code } : undefined);
  return Object.assign(failure, { cause: error });
}
