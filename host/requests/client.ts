import { Agent, type Dispatcher, interceptors, request } from "undici";
import { errorCode, HostFailure, messageOf } from "../core/failure.ts";

export interface HttpRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  body?: Dispatcher.DispatchOptions["body"];
  signal?: AbortSignal;
}

export interface HttpAnswer {
  status: number;
  statusText: string;
  headers: Record<string, string | string[]>;
  body: Dispatcher.ResponseData["body"];
}

export type SendRequest = (request: HttpRequest) => Promise<HttpAnswer>;

const CONNECT_TIMEOUT_MS = 10_000;
/** How long a server may think before its first byte, and pause between two. */
const SILENCE_TIMEOUT_MS = 120_000;
const MAX_REDIRECTS = 5;
/** Also once it is unpacked. In base64 it still fits into one message to a page; more would only fill the memory. */
export const MAX_ANSWER_BYTES = 256 * 1024 * 1024;

/** The host's one HTTP client, with connections that stay open between requests. */
export function createHttpClient(userAgent: string) {
  let agent = newAgent();

  return {
    async send({ url, headers, ...rest }: HttpRequest): Promise<HttpAnswer> {
      try {
        const answer = await request(url, {
          ...rest,
          method: rest.method as Dispatcher.HttpMethod,
          headers: { "user-agent": userAgent, "accept-encoding": "gzip, br", ...headers },
          dispatcher: agent,
        });
        return {
          status: answer.statusCode,
          statusText: answer.statusText,
          headers: answer.headers as HttpAnswer["headers"],
          body: answer.body,
        };
      } catch (error) {
        throw networkFailure(error);
      }
    },

    /** New requests open new connections; those under way end on the old ones. */
    dropConnections() {
      const former = agent;
      agent = newAgent();
      former.close().catch((error) => console.warn("[host] old connections:", messageOf(error)));
    },

    close: () => agent.destroy(),
  };
}

function newAgent(): Dispatcher {
  const agent = new Agent({
    connect: { timeout: CONNECT_TIMEOUT_MS },
    headersTimeout: SILENCE_TIMEOUT_MS,
    bodyTimeout: SILENCE_TIMEOUT_MS,
    maxResponseSize: MAX_ANSWER_BYTES,
  });
  return agent.compose(interceptors.redirect({ maxRedirections: MAX_REDIRECTS }));
}

/** The pages tell network trouble by words such as "timeout" and "ECONNREFUSED" in the message. */
export function networkFailure(error: unknown): HostFailure {
  const reason = errorCode(error) ?? "NETWORK_ERROR";
  const detail = /TIMEOUT/.test(reason) ? "request timeout" : messageOf(error) || reason;
  return new HostFailure("NETWORK_ERROR", `Network error: ${detail} (${reason})`, { reason });
}
