import { type ClientRequest, type IncomingMessage, request as requestPlain } from "node:http";
import { request as requestSecure } from "node:https";
import type { ServiceErrorCode } from "#protocol/api/llm.ts";
import { readRefusal, type ServiceRefusal } from "#machine/serviceRefusal.ts";
import { lookupPublic, requirePublicLiteral } from "#machine/publicLookup.ts";

export interface ServiceRequest {
  url: string;
  method: "GET" | "POST";
  headers: Record<string, string>;
  body?: string;
  signal?: AbortSignal;
  /** Whether the service may be on the person's own machine, where their own model servers answer too. */
  allowPrivate: boolean;
}

/** What a service said or did instead of what was asked of it. */
export class ServiceError extends Error {
  readonly code: ServiceErrorCode;
  readonly status: number | undefined;

  constructor(code: ServiceErrorCode, message: string, status?: number) {
    super(message);
    this.code = code;
    this.status = status;
  }
}

/**
 * Sends a request and answers as soon as the service does, whatever it says. Follows no redirects, which would carry
 * the key elsewhere, and waits as long as the sender does: some models think for minutes.
 */
export async function requestService(request: ServiceRequest): Promise<IncomingMessage> {
  const { url, method, headers, body, signal, allowPrivate } = request;
  if (!allowPrivate) requirePublicLiteral(url);
  const send = url.startsWith("https:") ? requestSecure : requestPlain;
  return new Promise((resolve, reject) => {
    let isAnswered = false;
    const outgoing = send(
      url,
      {
        method,
        // the caller passes the bytes on as they come, so they must not be packed
        headers: { ...headers, "accept-encoding": "identity" },
        ...(signal && { signal }),
        ...(!allowPrivate && { lookup: lookupPublic }),
      },
      (answer) => {
        isAnswered = true;
        resolve(answer);
      },
    );
    outgoing.on("error", (error) => {
      if (!isAnswered && wasClosedMeanwhile(outgoing, error)) resolve(requestService(request));
      else reject(error);
    });
    outgoing.end(body);
  });
}

/** A connection that was kept open can be closed by the service just when it is used again: nothing was read then. */
const wasClosedMeanwhile = ({ reusedSocket }: ClientRequest, error: Error) =>
  reusedSocket && "code" in error && error.code === "ECONNRESET";

const MAX_ANSWER = 16 * 1024 * 1024;

/** Sends a small request and reads its JSON answer; fails with a `ServiceError`. */
export async function askService<Answer>(request: ServiceRequest, timeoutMs: number): Promise<Answer> {
  const timeout = AbortSignal.timeout(timeoutMs);
  const signal = request.signal ? AbortSignal.any([timeout, request.signal]) : timeout;
  let status: number | undefined;
  let text = "";
  try {
    const answer = await requestService({ ...request, signal });
    status = answer.statusCode;
    answer.setEncoding("utf8");
    for await (const piece of answer) {
      text += piece;
      if (text.length > MAX_ANSWER) throw new ServiceError("UNKNOWN", "The answer is too long.", status);
    }
  } catch (error) {
    if (error instanceof ServiceError) throw error;
    if (timeout.aborted) throw new ServiceError("TIMEOUT", `No answer within ${timeoutMs / 1000} s.`);
    throw new ServiceError("NETWORK", error instanceof Error ? error.message : String(error));
  }
  if (status !== 200) throw errorOf(status ?? 0, text);
  try {
    return JSON.parse(text);
  } catch {
    throw new ServiceError("UNKNOWN", "The answer is not JSON.", status);
  }
}

function errorOf(status: number, text: string): ServiceError {
  const { kind, message } = readRefusal({ status, body: text });
  return new ServiceError(CODES[kind], message || `HTTP ${status}`, status);
}

const CODES: Record<ServiceRefusal["kind"], ServiceErrorCode> = {
  credit: "QUOTA_EXCEEDED",
  rate: "RATE_LIMITED",
  key: "AUTH_FAILED",
  gone: "NOT_FOUND",
  timeout: "TIMEOUT",
  service: "SERVER_ERROR",
  request: "UNKNOWN",
  tooLong: "UNKNOWN",
};
