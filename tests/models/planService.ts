// A service at which people sign in with a plan of their own, and whose models then answer: it refuses what the real
// one refuses.
import { createHash, randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { exportJWK, generateKeyPair, SignJWT } from "jose";

const FORBIDDEN = [
  "temperature",
  "top_p",
  "max_output_tokens",
  "previous_response_id",
  "metadata",
  "user",
  "truncation",
];

export type PlanServer = Awaited<ReturnType<typeof startPlanService>>;

export async function startPlanService() {
  const { publicKey, privateKey } = await generateKeyPair("RS256");
  const jwk = { ...(await exportJWK(publicKey)), kid: "1", alg: "RS256" };
  const codes = new Map<string, URLSearchParams>();
  const state = {
    /** Whether people allow their plan. */
    allowsPlan: true,
    /** The only ones that count now. */
    access: "",
    refresh: "",
    renewals: 0,
    revoked: [] as string[],
    asked: [] as URLSearchParams[],
    /** Bodies of requests to models. */
    requests: [] as Record<string, unknown>[],
  };
  let url = "";

  const server = createServer((request, response) => void answer(request, response));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    state,
    settings: {
      NORVANE_CODEX_CLIENT_ID: "dynamic_agent_client",
      NORVANE_CODEX_ISSUER: url,
      NORVANE_CODEX_API_URL: `${url}/v1`,
    },
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const { pathname, searchParams } = new URL(request.url!, url);
    const body = Buffer.concat(await request.toArray()).toString();
    const send = (status: number, data: unknown) =>
      response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(data));
    const isSignedIn = request.headers.authorization === `Bearer ${state.access}`;

    if (pathname === "/.well-known/openid-configuration")
      return send(200, {
        issuer: url,
        authorization_endpoint: `${url}/authorize`,
        token_endpoint: `${url}/token`,
        jwks_uri: `${url}/keys`,
        revocation_endpoint: `${url}/revoke`,
      });
    if (pathname === "/keys") return send(200, { keys: [jwk] });
    if (pathname === "/authorize") {
      state.asked.push(searchParams);
      const code = randomUUID();
      codes.set(code, searchParams);
      const back = new URL(searchParams.get("redirect_uri")!);
      back.search = `${new URLSearchParams({ code, state: searchParams.get("state")!, client_id: "issued-1" })}`;
      return response.writeHead(302, { location: back.href }).end();
    }
    if (pathname === "/token") return send(...(await giveTokens(new URLSearchParams(body))));
    if (pathname === "/revoke") {
      state.revoked.push(new URLSearchParams(body).get("token")!);
      return send(200, {});
    }
    if (!isSignedIn) return send(401, { error: { message: "The token has ended.", code: "token_expired" } });
    if (pathname === "/v1/models")
      return send(200, {
        models: [
          { slug: "gpt-plan", display_name: "GPT Plan", visibility: "list" },
          { slug: "gpt-hidden", display_name: "Hidden", visibility: "hide" },
        ],
      });
    if (pathname !== "/v1/responses") return send(404, {});
    const asked = JSON.parse(body);
    state.requests.push(asked);
    const wrong = FORBIDDEN.find((name) => name in asked);
    const hasSystem = asked.input.some(({ role }: { role?: string }) => role === "system");
    if (wrong || hasSystem || !asked.stream || asked.store !== false || asked.tools?.[0]?.type === "function")
      return send(400, {
        error: { message: `Unsupported parameter: ${wrong ?? "form"}`, code: "unsupported" },
      });
    response.writeHead(200, { "content-type": "text/event-stream" });
    for (const event of answerInPieces()) response.write(`data: ${JSON.stringify(event)}\n\n`);
    response.end();
  }

  async function giveTokens(fields: URLSearchParams): Promise<[number, object]> {
    const clientId = fields.get("client_id")!;
    if (clientId !== "issued-1") return [400, { error: "invalid_client" }];
    const isRenewal = fields.get("grant_type") === "refresh_token";
    const asked = codes.get(fields.get("code") ?? "");
    const challenge = createHash("sha256")
      .update(fields.get("code_verifier") ?? "")
      .digest("base64url");
    if (
      isRenewal ? fields.get("refresh_token") !== state.refresh : asked?.get("code_challenge") !== challenge
    )
      return [400, { error: "invalid_grant" }];
    if (isRenewal) state.renewals += 1;
    state.access = `access-${randomUUID()}`;
    state.refresh = `refresh-${randomUUID()}`;
    const id_token = await new SignJWT({ nonce: asked?.get("nonce") })
      .setProtectedHeader({ alg: "RS256", kid: "1" })
      .setIssuer(url)
      .setAudience(clientId)
      .setSubject("person")
      .setExpirationTime("5 min")
      .sign(privateKey);
    const scope = state.allowsPlan ? "openid chatgpt.tokens.use.direct" : "openid";
    const { access: access_token, refresh: refresh_token } = state;
    return [200, { access_token, refresh_token, id_token, expires_in: 3600, scope }];
  }
}

function answerInPieces(): object[] {
  const item = { type: "message", id: "m1", role: "assistant", status: "in_progress", content: [] };
  const response = { id: "r1", created_at: 1, model: "gpt-plan", output: [] };
  return [
    { type: "response.created", response },
    { type: "response.output_item.added", output_index: 0, item },
    {
      type: "response.output_text.delta",
      item_id: "m1",
      output_index: 0,
      content_index: 0,
      delta: "From your plan.",
    },
    { type: "response.output_item.done", output_index: 0, item: { ...item, status: "completed" } },
    {
      type: "response.completed",
      response: { ...response, usage: { input_tokens: 10, output_tokens: 4 }, incomplete_details: null },
    },
  ];
}
