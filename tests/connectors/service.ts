import { createHash, randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

export type StandIn = Awaited<ReturnType<typeof startService>>;

interface Behaviour {
  /** Whether people sign in at the service; else it takes anybody. */
  signIn?: boolean;
  /** What everybody sends in the header "x-key". */
  key?: string;
  /** An address for signing in instead of the service's own. */
  authorizationServer?: string;
  /** "modern" knows no handshake, "sse" nothing but the transport of 2024. */
  age?: "modern" | "legacy" | "sse";
  /** Where the service sends everybody who asks it for something. */
  redirect?: string;
  /** How many further tools there are, which do nothing. */
  more?: number;
  /** Further tools, with what they answer. */
  answers?: Record<string, (input: unknown) => Promise<object[]>>;
  /** The tools for which the service wants more than it was asked for at first. */
  scopes?: Record<string, string>;
}

/** A service that gives agents tools over the web, with the place at which people sign in to it. */
export async function startService(behaviour: Behaviour = {}) {
  const { signIn = false, age = "legacy", scopes = {} } = behaviour;
  const requests = new Array<{
    path: string;
    method: string;
    headers: IncomingMessage["headers"];
    body: string;
  }>();
  const codes = new Map<string, URLSearchParams>();
  /** The tokens that were given out, with what each allows. */
  const tokens = new Map<string, string>();
  const renewals = new Map<string, string>();
  let stream: ServerResponse | undefined;

  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? "", origin());
    let body = "";
    for await (const chunk of request) body += chunk;
    requests.push({ path: url.pathname, method: request.method ?? "", headers: request.headers, body });
    const answer = (value: unknown, status = 200, headers = {}) =>
      response
        .writeHead(status, { "content-type": "application/json", ...headers })
        .end(value === undefined ? "" : JSON.stringify(value));

    if (url.pathname.startsWith("/.well-known/oauth-protected-resource"))
      return answer({
        resource: `${origin()}/mcp`,
        authorization_servers: [behaviour.authorizationServer ?? origin()],
      });
    if (url.pathname === "/.well-known/oauth-authorization-server")
      return answer({
        issuer: origin(),
        authorization_endpoint: `${origin()}/authorize`,
        token_endpoint: `${origin()}/token`,
        registration_endpoint: `${origin()}/register`,
        response_types_supported: ["code"],
        code_challenge_methods_supported: ["S256"],
        token_endpoint_auth_methods_supported: ["none"],
      });
    if (url.pathname === "/register") return answer({ ...JSON.parse(body), client_id: randomUUID() }, 201);
    if (url.pathname === "/authorize") {
      const code = randomUUID();
      codes.set(code, url.searchParams);
      const back = new URL(url.searchParams.get("redirect_uri")!);
      back.search = String(new URLSearchParams({ code, state: url.searchParams.get("state") ?? "" }));
      return response.writeHead(302, { location: back.href }).end();
    }
    if (url.pathname === "/token") return giveToken(new URLSearchParams(body), answer);
    if (url.pathname !== "/mcp" && url.pathname !== "/messages") return answer(undefined, 404);

    if (behaviour.redirect) return response.writeHead(307, { location: behaviour.redirect }).end();
    const token = request.headers.authorization?.replace("Bearer ", "") ?? "";
    const challenge = (more = "") => ({
      "www-authenticate": `Bearer ${more}resource_metadata="${origin()}/.well-known/oauth-protected-resource/mcp"`,
    });
    if (behaviour.key && request.headers["x-key"] !== behaviour.key) return answer(undefined, 401);
    if (signIn && !tokens.has(token)) return answer(undefined, 401, challenge());
    if (request.method === "GET" && age === "sse") {
      stream = response.writeHead(200, { "content-type": "text/event-stream" });
      return void stream.write("event: endpoint\ndata: /messages\n\n");
    }
    if (request.method !== "POST" || (age === "sse" && url.pathname === "/mcp"))
      return answer(undefined, 405);
    const { id, method, params = {} } = JSON.parse(body);
    const wanted = method === "tools/call" && scopes[params.name];
    if (wanted && !tokens.get(token)?.includes(wanted))
      return answer(undefined, 403, challenge(`error="insufficient_scope", scope="${wanted}", `));
    if (id === undefined) return answer(undefined, 202);
    const result = await resultOf(method, params);
    const message = {
      jsonrpc: "2.0",
      id,
      ...(result ? { result } : { error: { code: -32601, message: "Unknown" } }),
    };
    if (!stream) return answer(message, result || age === "legacy" ? 200 : 404);
    stream.write(`event: message\ndata: ${JSON.stringify(message)}\n\n`);
    return answer(undefined, 202);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));

  return {
    url: `${origin()}/mcp`,
    requests,
    /** Forgets who signed in, as a service may; who can renew their token does so. */
    expire: () => tokens.clear(),
    forget: () => {
      tokens.clear();
      renewals.clear();
    },
    close() {
      server.close();
      server.closeAllConnections();
    },
  };

  function origin() {
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  }

  function giveToken(given: URLSearchParams, answer: (value: unknown, status?: number) => unknown) {
    const asked = codes.get(given.get("code") ?? "");
    const proof = createHash("sha256")
      .update(given.get("code_verifier") ?? "")
      .digest("base64url");
    const renewed = renewals.get(given.get("refresh_token") ?? "");
    const isRight =
      asked?.get("code_challenge") === proof && asked.get("redirect_uri") === given.get("redirect_uri");
    if (!isRight && renewed === undefined) return answer({ error: "invalid_grant" }, 400);
    const scope = renewed ?? asked?.get("scope") ?? "";
    const [access_token, refresh_token] = [`at-${randomUUID()}`, `rt-${randomUUID()}`];
    tokens.set(access_token, scope);
    renewals.set(refresh_token, scope);
    return answer({ access_token, refresh_token, token_type: "Bearer", expires_in: 3600, scope });
  }

  async function resultOf(
    method: string,
    params: { name: string; arguments: object; protocolVersion?: string },
  ) {
    const complete = age === "modern" ? { resultType: "complete" } : {};
    if (method === "server/discover" && age === "modern")
      return {
        ...complete,
        supportedVersions: ["2026-07-28"],
        capabilities: { tools: {} },
        ttlMs: 0,
        cacheScope: "private",
      };
    if (method === "initialize" && age !== "modern")
      return {
        protocolVersion: params.protocolVersion,
        capabilities: { tools: {} },
        serverInfo: { name: "shop", version: "1" },
      };
    if (method === "tools/list")
      return {
        ...complete,
        ...(age === "modern" && { ttlMs: 0, cacheScope: "private" }),
        tools: [
          "list_orders",
          "refund",
          ...Object.keys(behaviour.answers ?? {}),
          ...Array.from({ length: behaviour.more ?? 0 }, (_, at) => `more_${at}`),
        ].map((name) => ({
          name,
          description: `Does ${name}`,
          inputSchema: { type: "object", properties: { order: { type: "string" } } },
          annotations: { readOnlyHint: name === "list_orders" },
        })),
      };
    if (method === "tools/call")
      return {
        ...complete,
        content: (await behaviour.answers?.[params.name]?.(params.arguments)) ?? [
          { type: "text", text: `${params.name} ${JSON.stringify(params.arguments)}` },
        ],
      };
    return undefined;
  }
}
