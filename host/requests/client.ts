import { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { Agent, buildConnector, type Dispatcher, errors, interceptors, request } from "undici";
import { errorCode, HostFailure, messageOf } from "../core/failure.ts";

export interface HttpRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  body?: Dispatcher.DispatchOptions["body"];
  signal?: AbortSignal;
  /** How long the server may be silent. */
  timeoutMs?: number;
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
/** What pages were saving when Norvane ended has so long; the launcher waits a little longer for the host. */
const FAREWELL_MS = 3_500;
const MAX_REDIRECTS = 5;
/**
 * The largest answer that is taken, also once it is unpacked. In base64 it still fits into one message to a page; more
 * would only fill the memory.
 */
export const MAX_ANSWER_BYTES = 256 * 1024 * 1024;

/** The host's one HTTP client, with connections that stay open between requests. */
export function createHttpClient(userAgent: string) {
  let agent = newAgent();

  return {
    async send({ url, headers, timeoutMs = SILENCE_TIMEOUT_MS, ...rest }: HttpRequest): Promise<HttpAnswer> {
      const perform = () =>
        request(url, {
          ...rest,
          method: rest.method as Dispatcher.HttpMethod,
          headers: { "user-agent": userAgent, "accept-encoding": "gzip, br", ...headers },
          headersTimeout: timeoutMs,
          bodyTimeout: timeoutMs,
          dispatcher: agent,
        });
      try {
        const answer = await perform().catch((error) => {
          if (!isOfUsedConnection(error) || rest.body instanceof Readable) throw error;
          return perform();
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

    /** Closes the client. Requests under way may still end. */
    async close() {
      await Promise.race([agent.close(), sleep(FAREWELL_MS, undefined, { ref: false })]);
      await agent.destroy();
    },
  };
}

/**
 * Whether a connection broke that had served before. The server has most likely closed it after a pause and never
 * seen the request: browsers, too, try once more then.
 */
function isOfUsedConnection(error: unknown): boolean {
  return brokenInUse.has(error as Error) || (error instanceof errors.SocketError && hasServed(error.socket));
}

const brokenInUse = new WeakSet<Error>();
const hasServed = (socket: { bytesRead?: number } | null) => (socket?.bytesRead ?? 0) > 0;
/** A connection carries one request at a time (HTTP/1.1), so that its end tells what became of that. */
const openConnection = buildConnector({ timeout: CONNECT_TIMEOUT_MS, allowH2: false });

function newAgent(): Dispatcher {
  const agent = new Agent({
    connect: (options, done) =>
      openConnection(options, (...[error, socket]) => {
        if (!socket) return done(error, null);
        // the error of a reset doesn't tell of which connection it is
        socket.prependListener("error", (reason) => void (hasServed(socket) && brokenInUse.add(reason)));
        done(null, socket);
      }),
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
