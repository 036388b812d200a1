import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { SERVICE_ANSWER_HEADER } from "#protocol/api/llm.ts";
import { AGENT_RUN_HEADER } from "#protocol/api/notice.ts";
import { type Endpoint, type Query, withQuery } from "#protocol/api/path.ts";
import { HostFailure } from "../core/failure.ts";
import type { HttpAnswer, HttpRequest, SendRequest } from "./client.ts";

interface OwnRequestOptions {
  send: SendRequest;
  apiBaseUrl: string;
  /** The headers that prove to the backend that it is this host. */
  headers: () => Record<string, string>;
  auth: {
    /** The token and the person of whoever is signed in. */
    credentials(): Promise<{ accessToken: string; user: { id: string } | null } | null>;
    refreshAccessToken(failed: string): Promise<{ accessToken: string }>;
  };
}

/** The backend has answered no. A window hears why; without an answer the failure is another `HostFailure`. */
export class BackendRefusal extends HostFailure {
  readonly status: number;

  constructor(status: number, code: string, message: string) {
    super(code, message);
    this.status = status;
  }
}

type CallOptions<Method extends string, Input> = {
  method: Method;
  signal?: AbortSignal;
  /** The agent that asks: what it changes bears its run, and can be taken back with it. */
  run?: { runId: string; session: { sessionId: string } };
  /** A file that is sent as it is, in the place of a body of JSON. */
  file?: Uint8Array;
} & (Method extends "GET" ? { query?: Input } : [Input] extends [undefined] ? object : { body: Input });

export type OwnRequests = ReturnType<typeof createOwnRequests>;

/**
 * What the host itself asks of the backend, in the name of one person: never with the token of somebody who has
 * signed in since. A token that has run out is renewed, and the request sent once more.
 */
export function createOwnRequests({ send, apiBaseUrl, headers, auth }: OwnRequestOptions) {
  return {
    /** The answer's data: `call(userId, CHAT.SESSION(id), { method: "GET" })`. */
    async call<Method extends string, Answer, Input>(
      userId: string,
      endpoint: Endpoint<Method, Answer, Input>,
      { method, signal, run, file, ...input }: CallOptions<NoInfer<Method>, NoInfer<Input>>,
    ): Promise<Answer> {
      const { query = {}, body } = input as { query?: Query; body?: unknown };
      const answer = await sendAs(userId, withQuery(endpoint, query), {
        method,
        headers: {
          "content-type": file ? "application/octet-stream" : "application/json",
          ...(run && { [AGENT_RUN_HEADER]: `${run.runId} ${run.session.sessionId}` }),
        },
        ...(file ? { body: file } : body !== undefined && { body: JSON.stringify(body) }),
        ...(signal && { signal }),
      });
      const text = await answer.body.text();
      const envelope = readEnvelope(text);
      if (answer.status < 300 && envelope?.success) return envelope.data as Answer;
      throw refusalIn(answer, text);
    },

    /** An answer that is a file. */
    async download(
      userId: string,
      path: string,
      { signal }: { signal?: AbortSignal } = {},
    ): Promise<Uint8Array> {
      const answer = await sendAs(userId, path, { method: "GET", headers: {}, ...(signal && { signal }) });
      if (answer.status >= 300) throw refusalIn(answer, await answer.body.text());
      return new Uint8Array(await answer.body.arrayBuffer());
    },

    /** The answer as it comes, for what is read while it arrives. */
    send: sendAs,
  };

  async function sendAs(
    userId: string,
    path: string,
    request: Omit<HttpRequest, "url">,
  ): Promise<HttpAnswer> {
    const token = await tokenOf(userId);
    const answer = await perform(token);
    // a model's service that refuses its key says nothing of ours
    if (answer.status !== 401 || answer.headers[SERVICE_ANSWER_HEADER]) return answer;
    await answer.body.dump();
    await auth.refreshAccessToken(token);
    return perform(await tokenOf(userId));

    function perform(accessToken: string) {
      return send({
        ...request,
        url: apiBaseUrl + path,
        headers: {
          ...request.headers,
          ...headers(),
          // unpacking would hold back what arrives piece by piece
          "accept-encoding": "identity",
          authorization: `Bearer ${accessToken}`,
        },
      });
    }
  }

  async function tokenOf(userId: string): Promise<string> {
    const credentials = await auth.credentials();
    if (!credentials || credentials.user?.id !== userId)
      throw new HostFailure("SIGNED_OUT", "This person is not signed in any more.");
    return credentials.accessToken;
  }
}

function refusalIn({ status }: HttpAnswer, text: string): BackendRefusal {
  const { code = `HTTP_${status}`, message = code } = readEnvelope(text) ?? {};
  return new BackendRefusal(status, code, message);
}

function readEnvelope(text: string): ApiEnvelope | null {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
